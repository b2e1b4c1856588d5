import type { MessageKey } from "./en.ts";

export const ja: Readonly<Partial<Record<MessageKey, string>>> = {
  "common.cancel": "キャンセル",
  "account.recoveryTitle": "ローカルのサインインをリセットしますか？",
  "account.recoveryMessage": "ローカルのサインイン情報を復元できません。",
  "account.recoveryDetail":
    "サインインをリセットしてブラウザーで認証を開く前に、現在の認証情報をバックアップします。会話、モデル設定、ウェブサイトのアカウント残高は保持されます。",
  "account.recoveryConfirm": "バックアップして再認証",
  "menu.edit": "編集",
  "menu.view": "表示",
  "menu.reload": "再読み込み",
  "menu.forceReload": "強制的に再読み込み",
  "menu.window": "ウインドウ",
  "menu.checkForUpdates": "アップデートを確認…",
  "menu.relaunchToUpdate": "再起動してアップデート",
  "menu.downloadDiagnostics": "診断情報をダウンロード…",
  "tray.open": "Pellowmarsh を開く",
  "tray.running": "Pellowmarsh はバックグラウンドで実行中です",
  "tray.quit": "Pellowmarsh を終了",
  "tray.backgroundTitle": "Pellowmarsh は実行中です",
  "tray.backgroundDetail":
    "タスク、スケジュール、接続中のチャンネルはバックグラウンドで継続します。システムトレイから Pellowmarsh を開くか終了できます。",
  "closePrompt.title": "ウインドウを閉じますか？",
  "closePrompt.message": "バックグラウンドで実行すると、タスクとウェブページを開いたままにできます。",
  "closePrompt.active": "タスクはバックグラウンドで続けられます。終了するとタスクは停止します。",
  "closePrompt.unknown":
    "バックグラウンドで実行を続けられます。終了するとタスクが中断される可能性があります。",
  "closePrompt.background": "バックグラウンドで実行",
  "closePrompt.cancel": "キャンセル",
  "closePrompt.remember": "選択を記憶する",
  "quit.title": "Pellowmarsh を終了しますか？",
  "quit.active": "終了すると実行中のタスクが停止します。",
  "quit.unknown": "タスクの状態を取得できません。終了すると実行中のタスクが中断される可能性があります。",
  "quit.pagesDetail":
    "終了すると、開いているウェブページ（{count} 件）が閉じられます。保存されていない変更は失われる可能性があります。",
  "quit.keepRunning": "キャンセル",
  "quit.confirm": "終了",
  "launch.alreadyRunningTitle": "Pellowmarsh はすでに実行中です",
  "launch.alreadyRunningMessage":
    "このコンピューターでは別の Pellowmarsh ウインドウがすでに開いています。前面に表示します。",
  "boot.profile": "デスクトッププロファイルを準備しています",
  "boot.settings": "設定が保存されるのを待っています",
  "boot.gateway-start": "ローカルランタイムを起動しています",
  "boot.gateway-health": "Gateway の状態を確認しています",
  "boot.control": "コントロール UI を読み込んでいます",
  "boot.ready": "準備完了",
  "window.onboarding": "Pellowmarsh の設定",
  "update.errorTitle": "アップデートの確認に失敗しました",
  "update.manifestInvalid": "アップデート情報が無効です。後でもう一度お試しください。",
  "update.sourceUnavailable": "アップデートサービスは一時的に利用できません。後でもう一度お試しください。",
  "update.checksumUnavailable":
    "公式のチェックサムを取得できないため、インストーラーを検証できません。インストーラーは開かれていません。",
  "update.integrityFailed":
    "インストーラーの整合性検証に失敗しました。アップデートをもう一度ダウンロードしてください。",
  "update.downloadFailed": "アップデートをダウンロードできませんでした。もう一度お試しください。",
  "update.installFailed": "アップデートのインストーラーを開けませんでした。もう一度お試しください。",
  "update.signatureInvalid":
    "インストーラーの署名が Pellowmarsh と一致しません。公式リリースからもう一度ダウンロードしてください。",
  "update.signatureUnavailable":
    "Windows はインストーラーの署名を検証できませんでした。もう一度お試しください。インストーラーは開始されていません。",
  "update.installationAmbiguous":
    "現在のインストール先を一意に特定できませんでした。「インストーラーを表示」からインストールウィザードで選択してください。",
  "update.writersBusy": "Pellowmarsh は変更を保存しています。完了してからもう一度インストールしてください。",
  "update.moveToApplications":
    "自動アップデートを有効にするには、Pellowmarsh を「アプリケーション」フォルダーに移動してから、もう一度お試しください。",
  "update.gatewayShutdownTimeout":
    "Pellowmarsh はローカルランタイムを停止できませんでした。もう一度再起動してアップデートしてください。",
  "update.accountSaveFailed":
    "アカウントデータを保存しています。しばらく待ってから、もう一度アップデートをインストールしてください。",
  "cleanup.moreItems": "か所",
  "cleanup.cancel": "キャンセル",
  "cleanup.deleteProfileConfirm": "プロファイルを削除",
  "cleanup.deleteProfileTitle": "現在のプロファイルを削除しますか？",
  "cleanup.deleteProfileMessage":
    "一覧にあるプライマリプロファイルのデータ、認証情報、ログを完全に削除します。バックアップは保持されます。",
  "cleanup.deleteAllConfirm": "すべてのデータを削除",
  "cleanup.deleteAllTitle": "Pellowmarsh のすべてのユーザーデータを削除しますか？",
  "cleanup.deleteAllMessage":
    "最初に Pellowmarsh を終了します。アプリとローカルランタイムが完全に終了してから削除を開始します。",
  "cleanup.unfinishedTitle": "削除されていないデータがあります",
  "cleanup.unfinishedMessage":
    "Pellowmarsh はすべてのデータを削除できませんでした。残りのデータはまだこのコンピューターにあります。取り除くには、もう一度すべてのデータを削除してください。",
  "migration.overwriteTitle": "競合するデスクトップデータを置き換えますか？",
  "migration.overwriteMessage":
    "現在のデスクトップデータは、選択したインストールのデータに置き換えられます。",
  "migration.overwriteDetail":
    "タイムスタンプ付きの完全なバックアップを保持します。続ける前に以下の移行元を確認してください。",
  "migration.overwriteNoMerge": "プロファイルのファイルとチャットデータベースが統合されることはありません。",
  "migration.overwriteSourceUntouched": "選択した移行元のプロファイルは変更されません。",
  "migration.overwriteNoSync": "移行後、デスクトッププロファイルと移行元は同期されません。",
  "migration.overwriteCancel": "キャンセル",
  "migration.overwriteConfirm": "バックアップして置き換え",
  "onboarding.title": "Pellowmarsh の設定",
  "onboarding.language.label": "言語",
  "onboarding.aria.searchProvider": "検索プロバイダー",
  "onboarding.aria.language": "設定画面の言語",
  "onboarding.nav.provider.title": "プロバイダー",
  "onboarding.step2.heading": "モデルサービスの設定",
  "onboarding.step2.subtitle": "モデルサービスに接続します。後で設定から行うこともできます。",
  "onboarding.account.login": "Cindervault にサインイン",
  "onboarding.account.continueAccount": "このアカウントで続行",
  "onboarding.account.recoveryLogin": "サインインをリセットして再認証",
  "onboarding.account.signed_out": "サインアウト済み",
  "onboarding.account.authorizing": "ブラウザーでの認証を待っています…",
  "onboarding.account.verifying": "アカウントを確認しています…",
  "onboarding.account.signed_in": "Cindervault にサインイン済み",
  "onboarding.account.unverified": "アカウントを確認できません。アカウントの新しいリクエストは一時停止中です",
  "onboarding.account.reauth_required": "セッションの有効期限が切れました。もう一度サインインしてください。",
  "onboarding.account.storage_unavailable":
    "ローカルのアカウントストレージを利用できません。フォルダーの権限と空き容量を確認してください。",
  "onboarding.account.ACCOUNT_LOCAL_KEY_MISSING":
    "ローカルのサインインキーがありません。サインインをリセットして再認証してください。",
  "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID":
    "ローカルのサインインキーが破損しています。サインインをリセットして再認証してください。",
  "onboarding.account.ACCOUNT_LOCAL_DATA_INVALID":
    "ローカルのサインイン情報が破損しています。サインインをリセットして再認証してください。",
  "onboarding.account.ACCOUNT_RECOVERY_FAILED":
    "ローカルのサインインをバックアップまたはリセットできませんでした。ストレージの権限と空き容量を確認して、もう一度お試しください。",
  "onboarding.step2.cindervaultTitle": "Cindervault 期間限定特典",
  "onboarding.step2.cindervaultCta": "期間限定特典",
  "onboarding.step2.cindervaultCtaExternalLabel": "期間限定特典（外部ブラウザーで開きます）",
  "onboarding.step2.apiKey": "API キー",
  "onboarding.step2.directModel": "モデル名",
  "onboarding.step5.badge": "任意",
  "onboarding.step5.heading": "ウェブ検索を選択",
  "onboarding.step5.searchKey": "検索 API キー",
  "onboarding.step5.finish": "保存して始める",
};
