/** The page speaks for itself: it must be readable when little else works. */

const en = {
  "starting.title": "Pellowmarsh is starting",
  "starting.slow":
    "This takes longer than usual. The first start after an update can need a few minutes; you can simply wait.",
  "phase.profile": "Preparing your profile",
  "phase.gateway-start": "Starting the local runtime",
  "phase.gateway-health": "Waiting until it answers",
  "phase.control": "Opening Pellowmarsh",
  "ready.title": "Pellowmarsh is ready",
  "ready.message": "Everything is running. Continue to open it.",
  "failed.title": "Pellowmarsh could not start",
  "failed.message":
    "Your data is safe. Continue to try again; if that does not help, start the runtime anew or look into the log.",
  "slow.title": "The start takes unusually long",
  "slow.message":
    "The runtime is still working, perhaps on a large profile. Continue to wait for it. “Start anew” ends it and begins again.",
  "inUse.title": "Your profile is still in use",
  "inUse.message":
    "Another program, or an earlier run of Pellowmarsh, has not let go of your data yet. Wait a moment and continue. If it stays like this, quit other programs that use the profile, or restart the computer. Do not delete any lock files.",
  "missing.title": "A part of Pellowmarsh is missing",
  "missing.message": "The installation is incomplete. Install Pellowmarsh again; your data stays as it is.",
  "moved.title": "Move Pellowmarsh to Applications",
  "moved.message":
    "macOS runs Pellowmarsh from a temporary place. Quit it, drag it into the Applications folder, and open it from there.",
  "keychain.title": "Your keychain is locked",
  "keychain.message": "Pellowmarsh keeps your keys there. Unlock the keychain, then continue.",
  "recovery.title": "Your profile needs your help",
  "recovery.message":
    "Pellowmarsh found something in your profile that it must not decide alone. Nothing was deleted.",
  "recovery.interrupted": "An earlier change was interrupted. Pellowmarsh can finish it or take it back.",
  "recovery.workspace": "Choose the folder in which you want to go on working.",
  "recovery.help": "Copy the diagnostics and send them to support, or look at the folder yourself.",
  "action.resume": "Continue",
  "action.retry": "Start anew",
  "action.keychain": "Open Keychain Access",
  "action.recoverTransaction": "Repair the profile",
  "action.useWorkspace": "Use {path}",
  "action.chooseWorkspace": "Choose another folder…",
  "action.revealData": "Show the folder",
  "action.copyDiagnostics": "Copy diagnostics",
  "action.showLog": "Show the log",
  "action.quit": "Quit",
  "answer.copied": "Copied. You can paste it into a message.",
  details: "Details",
};

export type TextKey = keyof typeof en;
type Texts = Readonly<Record<TextKey, string>>;

const de: Texts = {
  "starting.title": "Pellowmarsh startet",
  "starting.slow":
    "Das dauert länger als sonst. Der erste Start nach einem Update kann einige Minuten brauchen; du kannst einfach warten.",
  "phase.profile": "Dein Profil wird vorbereitet",
  "phase.gateway-start": "Die lokale Laufzeit startet",
  "phase.gateway-health": "Warten, bis sie antwortet",
  "phase.control": "Pellowmarsh wird geöffnet",
  "ready.title": "Pellowmarsh ist bereit",
  "ready.message": "Alles läuft. Mit „Weiter“ öffnest du es.",
  "failed.title": "Pellowmarsh konnte nicht starten",
  "failed.message":
    "Deine Daten sind sicher. Versuche es mit „Weiter“ noch einmal; hilft das nicht, starte die Laufzeit neu oder sieh ins Protokoll.",
  "slow.title": "Der Start dauert ungewöhnlich lange",
  "slow.message":
    "Die Laufzeit arbeitet noch, vielleicht an einem großen Profil. Mit „Weiter“ wartest du auf sie. „Neu starten“ beendet sie und beginnt von vorn.",
  "inUse.title": "Dein Profil ist noch in Benutzung",
  "inUse.message":
    "Ein anderes Programm oder ein früherer Lauf von Pellowmarsh hat deine Daten noch nicht freigegeben. Warte einen Moment und wähle „Weiter“. Bleibt es dabei, beende andere Programme, die das Profil benutzen, oder starte den Computer neu. Lösche keine Sperrdateien.",
  "missing.title": "Ein Teil von Pellowmarsh fehlt",
  "missing.message":
    "Die Installation ist unvollständig. Installiere Pellowmarsh noch einmal; deine Daten bleiben erhalten.",
  "moved.title": "Verschiebe Pellowmarsh in den Ordner „Programme“",
  "moved.message":
    "macOS führt Pellowmarsh an einem vorübergehenden Ort aus. Beende es, ziehe es in den Ordner „Programme“ und öffne es dort.",
  "keychain.title": "Dein Schlüsselbund ist gesperrt",
  "keychain.message": "Dort bewahrt Pellowmarsh deine Schlüssel auf. Entsperre ihn und wähle dann „Weiter“.",
  "recovery.title": "Dein Profil braucht deine Hilfe",
  "recovery.message":
    "Pellowmarsh hat in deinem Profil etwas gefunden, das es nicht allein entscheiden darf. Nichts wurde gelöscht.",
  "recovery.interrupted":
    "Eine frühere Änderung wurde unterbrochen. Pellowmarsh kann sie abschließen oder zurücknehmen.",
  "recovery.workspace": "Wähle den Ordner, in dem du weiterarbeiten möchtest.",
  "recovery.help": "Kopiere die Diagnose und sende sie dem Support, oder sieh dir den Ordner selbst an.",
  "action.resume": "Weiter",
  "action.retry": "Neu starten",
  "action.keychain": "Schlüsselbundverwaltung öffnen",
  "action.recoverTransaction": "Profil reparieren",
  "action.useWorkspace": "{path} verwenden",
  "action.chooseWorkspace": "Anderen Ordner wählen…",
  "action.revealData": "Ordner zeigen",
  "action.copyDiagnostics": "Diagnose kopieren",
  "action.showLog": "Protokoll zeigen",
  "action.quit": "Beenden",
  "answer.copied": "Kopiert. Du kannst es in eine Nachricht einfügen.",
  details: "Einzelheiten",
};

const fr: Texts = {
  "starting.title": "Pellowmarsh démarre",
  "starting.slow":
    "Cela prend plus de temps que d’habitude. Le premier démarrage après une mise à jour peut durer quelques minutes ; vous pouvez simplement attendre.",
  "phase.profile": "Préparation de votre profil",
  "phase.gateway-start": "Démarrage du moteur local",
  "phase.gateway-health": "Attente de sa réponse",
  "phase.control": "Ouverture de Pellowmarsh",
  "ready.title": "Pellowmarsh est prêt",
  "ready.message": "Tout fonctionne. Continuez pour l’ouvrir.",
  "failed.title": "Pellowmarsh n’a pas pu démarrer",
  "failed.message":
    "Vos données sont intactes. Continuez pour réessayer ; si cela ne suffit pas, relancez le moteur ou consultez le journal.",
  "slow.title": "Le démarrage est anormalement long",
  "slow.message":
    "Le moteur travaille encore, peut-être sur un profil volumineux. Continuez pour l’attendre. « Relancer » l’arrête et recommence.",
  "inUse.title": "Votre profil est encore utilisé",
  "inUse.message":
    "Un autre programme, ou une session précédente de Pellowmarsh, n’a pas encore libéré vos données. Attendez un instant, puis continuez. Si rien ne change, quittez les autres programmes qui utilisent le profil ou redémarrez l’ordinateur. Ne supprimez aucun fichier de verrouillage.",
  "missing.title": "Il manque une partie de Pellowmarsh",
  "missing.message": "L’installation est incomplète. Réinstallez Pellowmarsh ; vos données sont conservées.",
  "moved.title": "Placez Pellowmarsh dans Applications",
  "moved.message":
    "macOS exécute Pellowmarsh depuis un emplacement temporaire. Quittez-le, glissez-le dans le dossier Applications, puis ouvrez-le depuis là.",
  "keychain.title": "Votre trousseau est verrouillé",
  "keychain.message": "Pellowmarsh y conserve vos clés. Déverrouillez le trousseau, puis continuez.",
  "recovery.title": "Votre profil a besoin de vous",
  "recovery.message":
    "Pellowmarsh a trouvé dans votre profil quelque chose qu’il ne doit pas décider seul. Rien n’a été supprimé.",
  "recovery.interrupted":
    "Une modification précédente a été interrompue. Pellowmarsh peut la terminer ou l’annuler.",
  "recovery.workspace": "Choisissez le dossier dans lequel vous voulez continuer à travailler.",
  "recovery.help": "Copiez le diagnostic et envoyez-le à l’assistance, ou examinez le dossier vous-même.",
  "action.resume": "Continuer",
  "action.retry": "Relancer",
  "action.keychain": "Ouvrir Trousseaux d’accès",
  "action.recoverTransaction": "Réparer le profil",
  "action.useWorkspace": "Utiliser {path}",
  "action.chooseWorkspace": "Choisir un autre dossier…",
  "action.revealData": "Afficher le dossier",
  "action.copyDiagnostics": "Copier le diagnostic",
  "action.showLog": "Afficher le journal",
  "action.quit": "Quitter",
  "answer.copied": "Copié. Vous pouvez le coller dans un message.",
  details: "Détails",
};

const es: Texts = {
  "starting.title": "Pellowmarsh se está iniciando",
  "starting.slow":
    "Tarda más de lo habitual. El primer inicio después de una actualización puede necesitar unos minutos; puedes simplemente esperar.",
  "phase.profile": "Preparando tu perfil",
  "phase.gateway-start": "Iniciando el entorno local",
  "phase.gateway-health": "Esperando su respuesta",
  "phase.control": "Abriendo Pellowmarsh",
  "ready.title": "Pellowmarsh está listo",
  "ready.message": "Todo funciona. Continúa para abrirlo.",
  "failed.title": "Pellowmarsh no se pudo iniciar",
  "failed.message":
    "Tus datos están a salvo. Continúa para intentarlo de nuevo; si no ayuda, reinicia el entorno o consulta el registro.",
  "slow.title": "El inicio tarda demasiado",
  "slow.message":
    "El entorno sigue trabajando, quizá en un perfil grande. Continúa para esperarlo. «Reiniciar» lo detiene y empieza de nuevo.",
  "inUse.title": "Tu perfil sigue en uso",
  "inUse.message":
    "Otro programa, o una ejecución anterior de Pellowmarsh, aún no ha liberado tus datos. Espera un momento y continúa. Si no cambia, cierra otros programas que usen el perfil o reinicia el ordenador. No elimines ningún archivo de bloqueo.",
  "missing.title": "Falta una parte de Pellowmarsh",
  "missing.message": "La instalación está incompleta. Vuelve a instalar Pellowmarsh; tus datos se conservan.",
  "moved.title": "Mueve Pellowmarsh a Aplicaciones",
  "moved.message":
    "macOS ejecuta Pellowmarsh desde un lugar temporal. Ciérralo, arrástralo a la carpeta Aplicaciones y ábrelo desde allí.",
  "keychain.title": "Tu llavero está bloqueado",
  "keychain.message": "Pellowmarsh guarda allí tus claves. Desbloquea el llavero y continúa.",
  "recovery.title": "Tu perfil necesita tu ayuda",
  "recovery.message":
    "Pellowmarsh ha encontrado en tu perfil algo que no debe decidir por sí solo. No se ha eliminado nada.",
  "recovery.interrupted": "Un cambio anterior se interrumpió. Pellowmarsh puede terminarlo o deshacerlo.",
  "recovery.workspace": "Elige la carpeta en la que quieres seguir trabajando.",
  "recovery.help": "Copia el diagnóstico y envíalo al soporte, o mira la carpeta tú mismo.",
  "action.resume": "Continuar",
  "action.retry": "Reiniciar",
  "action.keychain": "Abrir Acceso a Llaveros",
  "action.recoverTransaction": "Reparar el perfil",
  "action.useWorkspace": "Usar {path}",
  "action.chooseWorkspace": "Elegir otra carpeta…",
  "action.revealData": "Mostrar la carpeta",
  "action.copyDiagnostics": "Copiar diagnóstico",
  "action.showLog": "Mostrar el registro",
  "action.quit": "Salir",
  "answer.copied": "Copiado. Puedes pegarlo en un mensaje.",
  details: "Detalles",
};

const ja: Texts = {
  "starting.title": "Pellowmarsh を起動しています",
  "starting.slow":
    "いつもより時間がかかっています。アップデート後の最初の起動には数分かかることがあります。そのままお待ちください。",
  "phase.profile": "プロファイルを準備しています",
  "phase.gateway-start": "ローカルランタイムを起動しています",
  "phase.gateway-health": "応答を待っています",
  "phase.control": "Pellowmarsh を開いています",
  "ready.title": "Pellowmarsh の準備ができました",
  "ready.message": "すべて動作しています。「続ける」で開きます。",
  "failed.title": "Pellowmarsh を起動できませんでした",
  "failed.message":
    "データは安全です。「続ける」でもう一度お試しください。解決しない場合は、ランタイムを起動し直すか、ログをご確認ください。",
  "slow.title": "起動に時間がかかりすぎています",
  "slow.message":
    "ランタイムはまだ処理中です。プロファイルが大きい可能性があります。「続ける」で待ちます。「起動し直す」は終了して最初からやり直します。",
  "inUse.title": "プロファイルはまだ使用中です",
  "inUse.message":
    "別のプログラム、または前回の Pellowmarsh がまだデータを使用しています。少し待ってから「続ける」を選んでください。変わらない場合は、プロファイルを使用している他のプログラムを終了するか、コンピューターを再起動してください。ロックファイルは削除しないでください。",
  "missing.title": "Pellowmarsh の一部が見つかりません",
  "missing.message":
    "インストールが不完全です。Pellowmarsh をもう一度インストールしてください。データはそのまま残ります。",
  "moved.title": "Pellowmarsh を「アプリケーション」に移動してください",
  "moved.message":
    "macOS が一時的な場所から Pellowmarsh を実行しています。終了して「アプリケーション」フォルダにドラッグし、そこから開いてください。",
  "keychain.title": "キーチェーンがロックされています",
  "keychain.message": "Pellowmarsh はキーをそこに保管しています。ロックを解除してから続けてください。",
  "recovery.title": "プロファイルの確認が必要です",
  "recovery.message":
    "プロファイルに、Pellowmarsh だけでは判断できない点が見つかりました。何も削除されていません。",
  "recovery.interrupted": "以前の変更が中断されました。Pellowmarsh が完了するか、元に戻します。",
  "recovery.workspace": "作業を続けるフォルダを選んでください。",
  "recovery.help": "診断情報をコピーしてサポートに送るか、フォルダをご自身で確認してください。",
  "action.resume": "続ける",
  "action.retry": "起動し直す",
  "action.keychain": "キーチェーンアクセスを開く",
  "action.recoverTransaction": "プロファイルを修復",
  "action.useWorkspace": "{path} を使う",
  "action.chooseWorkspace": "別のフォルダを選ぶ…",
  "action.revealData": "フォルダを表示",
  "action.copyDiagnostics": "診断情報をコピー",
  "action.showLog": "ログを表示",
  "action.quit": "終了",
  "answer.copied": "コピーしました。メッセージに貼り付けられます。",
  details: "詳細",
};

const zhHans: Texts = {
  "starting.title": "Pellowmarsh 正在启动",
  "starting.slow": "所需时间比平时长。更新后的首次启动可能需要几分钟，您只需等待。",
  "phase.profile": "正在准备您的配置文件",
  "phase.gateway-start": "正在启动本地运行时",
  "phase.gateway-health": "正在等待其响应",
  "phase.control": "正在打开 Pellowmarsh",
  "ready.title": "Pellowmarsh 已就绪",
  "ready.message": "一切正常运行。点击“继续”即可打开。",
  "failed.title": "Pellowmarsh 无法启动",
  "failed.message": "您的数据是安全的。点击“继续”重试；如果没有帮助，请重新启动运行时或查看日志。",
  "slow.title": "启动时间异常地长",
  "slow.message": "运行时仍在工作，可能是配置文件较大。点击“继续”等待它。“重新启动”会结束它并从头开始。",
  "inUse.title": "您的配置文件仍在使用中",
  "inUse.message":
    "另一个程序或之前运行的 Pellowmarsh 尚未释放您的数据。请稍等片刻，然后点击“继续”。如果仍然如此，请退出使用该配置文件的其他程序，或重新启动电脑。请勿删除任何锁定文件。",
  "missing.title": "Pellowmarsh 缺少一部分文件",
  "missing.message": "安装不完整。请重新安装 Pellowmarsh，您的数据会保留。",
  "moved.title": "请将 Pellowmarsh 移到“应用程序”",
  "moved.message": "macOS 正从临时位置运行 Pellowmarsh。请退出它，将其拖入“应用程序”文件夹，再从那里打开。",
  "keychain.title": "您的钥匙串已锁定",
  "keychain.message": "Pellowmarsh 将您的密钥保存在那里。请解锁钥匙串，然后继续。",
  "recovery.title": "您的配置文件需要您的帮助",
  "recovery.message": "Pellowmarsh 在您的配置文件中发现了不能自行决定的问题。没有删除任何内容。",
  "recovery.interrupted": "之前的一次更改被中断。Pellowmarsh 可以完成或撤销它。",
  "recovery.workspace": "请选择您要继续工作的文件夹。",
  "recovery.help": "请复制诊断信息并发送给支持人员，或自行查看该文件夹。",
  "action.resume": "继续",
  "action.retry": "重新启动",
  "action.keychain": "打开“钥匙串访问”",
  "action.recoverTransaction": "修复配置文件",
  "action.useWorkspace": "使用 {path}",
  "action.chooseWorkspace": "选择其他文件夹…",
  "action.revealData": "显示文件夹",
  "action.copyDiagnostics": "复制诊断信息",
  "action.showLog": "显示日志",
  "action.quit": "退出",
  "answer.copied": "已复制。您可以将其粘贴到消息中。",
  details: "详细信息",
};

const LANGUAGES: Readonly<Record<string, Texts>> = { en, de, fr, es, ja, "zh-Hans": zhHans };

export function textsFor(locale: string): Texts {
  return LANGUAGES[locale] ?? en;
}
