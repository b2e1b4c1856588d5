/** The page speaks for itself: it must be readable when little else works. */

const en = {
  "starting.title": "Pellowmarsh is starting",
  "starting.slow":
    "This is taking longer than usual. The first start after an update can take a few minutes. You can just wait.",
  "phase.profile": "Preparing your profile",
  "phase.gateway-start": "Starting the local runtime",
  "phase.gateway-health": "Waiting for it to respond",
  "phase.control": "Opening Pellowmarsh",
  "ready.title": "Pellowmarsh is ready",
  "ready.message": "Everything is running. Choose “Continue” to open it.",
  "failed.title": "Pellowmarsh could not start",
  "failed.message":
    "Your data is safe. Choose “Continue” to try again. If that doesn’t help, start over or check the log.",
  "slow.title": "Starting is taking unusually long",
  "slow.message":
    "The runtime is still working, perhaps on a large profile. Choose “Continue” to keep waiting. “Start over” stops it and begins again.",
  "inUse.title": "Your profile is still in use",
  "inUse.message":
    "Another program, or an earlier run of Pellowmarsh, is still using your data. Wait a moment, then choose “Continue”. If nothing changes, quit other programs that use the profile, or restart your computer. Don’t delete any lock files.",
  "timedOut.title": "Your profile needs more time",
  "timedOut.message":
    "Pellowmarsh did not get through your profile in time. The disk may be busy, or the profile very large. Your data is safe. Wait a moment, then choose “Continue”.",
  "diskFull.title": "Your disk is full",
  "diskFull.message":
    "Pellowmarsh needs some room to open your profile. Your data is safe. Delete files that you don’t need any more, then choose “Continue”.",
  "missing.title": "A part of Pellowmarsh is missing",
  "missing.message":
    "The installation is incomplete. Quit Pellowmarsh and install it again. Your data stays as it is.",
  "moved.title": "Move Pellowmarsh to Applications",
  "moved.message":
    "macOS is running Pellowmarsh from a temporary location. Quit it, drag it to the Applications folder, and open it from there.",
  "keychain.title": "Your keychain is locked",
  "keychain.message":
    "Pellowmarsh keeps your keys there. Unlock the keychain, then choose “Restart Pellowmarsh”.",
  "settings.title": "Your saved settings can’t be used",
  "settings.message":
    "The saved model service or its keys are damaged, or contradict each other. If “Continue” doesn’t help, choose “Reset setup” and set them up again.",
  "reset.title": "Reset setup?",
  "reset.message":
    "This deletes your model service with its keys, and all other settings of your agent. They can’t be brought back.",
  "reset.rest": "Your conversations, your files and your account stay.",
  "recovery.title": "Your profile needs your help",
  "recovery.message":
    "Pellowmarsh found something in your profile that it can’t decide on its own. Nothing was deleted.",
  "recovery.interrupted": "An earlier change was interrupted. Pellowmarsh can finish it or undo it.",
  "recovery.workspace": "Choose the folder you want to keep working in.",
  "recovery.help": "Copy the diagnostics and send them to support, or look at the folder yourself.",
  "newer.title": "This profile comes from a newer Pellowmarsh",
  "newer.message":
    "This version can’t open it without damage. Quit Pellowmarsh, install the latest version, and open it again. Your data stays as it is.",
  "saving.title": "Your profile is still being saved",
  "saving.message":
    "An earlier change is being finished in the background. Wait a moment, then choose “Continue”.",
  "action.resume": "Continue",
  "action.retry": "Start over",
  "action.keychain": "Open Keychain Access",
  "action.restartApp": "Restart Pellowmarsh",
  "action.recoverTransaction": "Repair the profile",
  "action.useWorkspace": "Use {path}",
  "action.chooseWorkspace": "Choose another folder…",
  "action.revealData": "Show the folder",
  "action.copyDiagnostics": "Copy diagnostics",
  "action.showLog": "Show the log",
  "action.askReset": "Reset setup",
  "action.reset": "Reset setup",
  "action.keep": "Cancel",
  "action.download": "Get the latest version",
  "action.quit": "Quit",
  "answer.copied": "Copied. You can paste it into a message.",
  "answer.notReset": "The setup was not reset: {reason}",
  "answer.failed": "That didn’t help yet. The details are below.",
  details: "Details",
};

export type TextKey = keyof typeof en;
type Texts = Readonly<Record<TextKey, string>>;

const de: Texts = {
  "starting.title": "Pellowmarsh wird gestartet",
  "starting.slow":
    "Das dauert länger als sonst. Nach einem Update kann der erste Start einige Minuten dauern. Sie können einfach warten.",
  "phase.profile": "Ihr Profil wird vorbereitet",
  "phase.gateway-start": "Lokale Laufzeitumgebung wird gestartet",
  "phase.gateway-health": "Warten auf Antwort",
  "phase.control": "Pellowmarsh wird geöffnet",
  "ready.title": "Pellowmarsh ist bereit",
  "ready.message": "Alles läuft. Wählen Sie „Weiter“, um Pellowmarsh zu öffnen.",
  "failed.title": "Pellowmarsh konnte nicht gestartet werden",
  "failed.message":
    "Ihre Daten sind sicher. Wählen Sie „Weiter“, um es noch einmal zu versuchen. Hilft das nicht, wählen Sie „Neu beginnen“, oder sehen Sie im Protokoll nach.",
  "slow.title": "Der Start dauert ungewöhnlich lange",
  "slow.message":
    "Die Laufzeitumgebung arbeitet noch, vielleicht an einem großen Profil. Wählen Sie „Weiter“, um länger zu warten. „Neu beginnen“ beendet sie und fängt von vorn an.",
  "inUse.title": "Ihr Profil wird noch verwendet",
  "inUse.message":
    "Ein anderes Programm oder eine frühere Sitzung von Pellowmarsh verwendet Ihre Daten noch. Warten Sie einen Moment, und wählen Sie dann „Weiter“. Ändert sich nichts, beenden Sie andere Programme, die das Profil verwenden, oder starten Sie den Computer neu. Löschen Sie keine Sperrdateien.",
  "timedOut.title": "Ihr Profil braucht mehr Zeit",
  "timedOut.message":
    "Pellowmarsh ist mit Ihrem Profil nicht rechtzeitig fertig geworden. Vielleicht ist der Datenträger ausgelastet oder das Profil sehr groß. Ihre Daten sind sicher. Warten Sie einen Moment, und wählen Sie dann „Weiter“.",
  "diskFull.title": "Ihr Datenträger ist voll",
  "diskFull.message":
    "Pellowmarsh braucht etwas Platz, um Ihr Profil zu öffnen. Ihre Daten sind sicher. Löschen Sie Dateien, die Sie nicht mehr brauchen, und wählen Sie dann „Weiter“.",
  "missing.title": "Ein Teil von Pellowmarsh fehlt",
  "missing.message":
    "Die Installation ist unvollständig. Beenden Sie Pellowmarsh, und installieren Sie es erneut. Ihre Daten bleiben erhalten.",
  "moved.title": "Bewegen Sie Pellowmarsh in den Ordner „Programme“",
  "moved.message":
    "macOS führt Pellowmarsh an einem temporären Speicherort aus. Beenden Sie es, ziehen Sie es in den Ordner „Programme“, und öffnen Sie es dort.",
  "keychain.title": "Ihr Schlüsselbund ist gesperrt",
  "keychain.message":
    "Pellowmarsh bewahrt dort Ihre Schlüssel auf. Entsperren Sie den Schlüsselbund, und wählen Sie dann „Pellowmarsh neu starten“.",
  "settings.title": "Ihre gespeicherten Einstellungen sind unbrauchbar",
  "settings.message":
    "Der gespeicherte Modelldienst oder seine Schlüssel sind beschädigt oder widersprechen einander. Hilft „Weiter“ nicht, wählen Sie „Einrichtung zurücksetzen“, und richten Sie alles neu ein.",
  "reset.title": "Einrichtung zurücksetzen?",
  "reset.message":
    "Gelöscht werden Ihr Modelldienst mit seinen Schlüsseln und alle anderen Einstellungen Ihres Agenten. Sie lassen sich nicht wiederherstellen.",
  "reset.rest": "Ihre Unterhaltungen, Ihre Dateien und Ihr Konto bleiben.",
  "recovery.title": "Ihr Profil braucht Ihre Hilfe",
  "recovery.message":
    "Pellowmarsh hat in Ihrem Profil etwas gefunden, das es nicht allein entscheiden kann. Es wurde nichts gelöscht.",
  "recovery.interrupted":
    "Eine frühere Änderung wurde unterbrochen. Pellowmarsh kann sie abschließen oder rückgängig machen.",
  "recovery.workspace": "Wählen Sie den Ordner, in dem Sie weiterarbeiten möchten.",
  "recovery.help":
    "Kopieren Sie die Diagnosedaten, und senden Sie sie an den Support, oder sehen Sie sich den Ordner selbst an.",
  "newer.title": "Dieses Profil stammt aus einem neueren Pellowmarsh",
  "newer.message":
    "Diese Version kann es nicht öffnen, ohne es zu beschädigen. Beenden Sie Pellowmarsh, installieren Sie die neueste Version, und öffnen Sie es erneut. Ihre Daten bleiben erhalten.",
  "saving.title": "Ihr Profil wird noch gespeichert",
  "saving.message":
    "Eine frühere Änderung wird im Hintergrund abgeschlossen. Warten Sie einen Moment, und wählen Sie dann „Weiter“.",
  "action.resume": "Weiter",
  "action.retry": "Neu beginnen",
  "action.keychain": "Schlüsselbundverwaltung öffnen",
  "action.restartApp": "Pellowmarsh neu starten",
  "action.recoverTransaction": "Profil reparieren",
  "action.useWorkspace": "{path} verwenden",
  "action.chooseWorkspace": "Anderen Ordner wählen…",
  "action.revealData": "Ordner anzeigen",
  "action.copyDiagnostics": "Diagnosedaten kopieren",
  "action.showLog": "Protokoll anzeigen",
  "action.askReset": "Einrichtung zurücksetzen",
  "action.reset": "Einrichtung zurücksetzen",
  "action.keep": "Abbrechen",
  "action.download": "Neueste Version holen",
  "action.quit": "Beenden",
  "answer.copied": "Kopiert. Sie können den Text in eine Nachricht einfügen.",
  "answer.notReset": "Die Einrichtung wurde nicht zurückgesetzt: {reason}",
  "answer.failed": "Das hat noch nicht geholfen. Die Einzelheiten stehen unten.",
  details: "Details",
};

/** The spaces before ? and ; and inside « » are no-break spaces. */
const fr: Texts = {
  "starting.title": "Pellowmarsh démarre",
  "starting.slow":
    "Cela prend plus de temps que d’habitude. Après une mise à jour, le premier démarrage peut durer quelques minutes ; il suffit d’attendre.",
  "phase.profile": "Préparation de votre profil",
  "phase.gateway-start": "Démarrage de l’environnement local",
  "phase.gateway-health": "En attente de sa réponse",
  "phase.control": "Ouverture de Pellowmarsh",
  "ready.title": "Pellowmarsh est prêt",
  "ready.message": "Tout fonctionne. Choisissez « Continuer » pour l’ouvrir.",
  "failed.title": "Pellowmarsh n’a pas pu démarrer",
  "failed.message":
    "Vos données sont intactes. Choisissez « Continuer » pour réessayer. Si cela ne suffit pas, choisissez « Relancer » ou consultez le journal.",
  "slow.title": "Le démarrage est anormalement long",
  "slow.message":
    "L’environnement local travaille encore, peut-être sur un profil volumineux. Choisissez « Continuer » pour patienter. « Relancer » l’arrête et recommence depuis le début.",
  "inUse.title": "Votre profil est encore utilisé",
  "inUse.message":
    "Un autre programme, ou une session précédente de Pellowmarsh, utilise encore vos données. Attendez un instant, puis choisissez « Continuer ». Si rien ne change, quittez les autres programmes qui utilisent le profil ou redémarrez l’ordinateur. Ne supprimez aucun fichier de verrouillage.",
  "timedOut.title": "Votre profil demande plus de temps",
  "timedOut.message":
    "Pellowmarsh n’a pas fini d’examiner votre profil à temps. Le disque est peut-être très sollicité, ou le profil très volumineux. Vos données sont intactes. Patientez un instant, puis choisissez « Continuer ».",
  "diskFull.title": "Votre disque est plein",
  "diskFull.message":
    "Pellowmarsh a besoin d’un peu de place pour ouvrir votre profil. Vos données sont intactes. Supprimez des fichiers dont vous n’avez plus besoin, puis choisissez « Continuer ».",
  "missing.title": "Il manque une partie de Pellowmarsh",
  "missing.message":
    "L’installation est incomplète. Quittez Pellowmarsh et réinstallez-le. Vos données seront conservées.",
  "moved.title": "Placez Pellowmarsh dans Applications",
  "moved.message":
    "macOS exécute Pellowmarsh depuis un emplacement temporaire. Quittez-le, faites-le glisser dans le dossier Applications, puis ouvrez-le depuis ce dossier.",
  "keychain.title": "Votre trousseau est verrouillé",
  "keychain.message":
    "Pellowmarsh y conserve vos clés. Déverrouillez le trousseau, puis choisissez « Redémarrer Pellowmarsh ».",
  "settings.title": "Vos réglages enregistrés sont inutilisables",
  "settings.message":
    "Le service de modèles enregistré ou ses clés sont endommagés, ou se contredisent. Si « Continuer » ne suffit pas, choisissez « Réinitialiser la configuration » et configurez-les de nouveau.",
  "reset.title": "Réinitialiser la configuration ?",
  "reset.message":
    "Votre service de modèles avec ses clés et tous les autres réglages de votre agent seront supprimés. Ils ne pourront pas être restaurés.",
  "reset.rest": "Vos conversations, vos fichiers et votre compte sont conservés.",
  "recovery.title": "Votre profil a besoin de votre aide",
  "recovery.message":
    "Pellowmarsh a trouvé dans votre profil quelque chose qu’il ne peut pas décider seul. Rien n’a été supprimé.",
  "recovery.interrupted":
    "Une modification précédente a été interrompue. Pellowmarsh peut la terminer ou l’annuler.",
  "recovery.workspace": "Choisissez le dossier dans lequel vous voulez continuer à travailler.",
  "recovery.help": "Copiez le diagnostic et envoyez-le à l’assistance, ou examinez le dossier vous-même.",
  "newer.title": "Ce profil vient d’une version plus récente de Pellowmarsh",
  "newer.message":
    "Cette version ne peut pas l’ouvrir sans l’endommager. Quittez Pellowmarsh, installez la dernière version, puis ouvrez-la. Vos données restent intactes.",
  "saving.title": "Votre profil est encore en cours d’enregistrement",
  "saving.message":
    "Une modification précédente se termine en arrière-plan. Patientez un instant, puis choisissez « Continuer ».",
  "action.resume": "Continuer",
  "action.retry": "Relancer",
  "action.keychain": "Ouvrir Trousseaux d’accès",
  "action.restartApp": "Redémarrer Pellowmarsh",
  "action.recoverTransaction": "Réparer le profil",
  "action.useWorkspace": "Utiliser {path}",
  "action.chooseWorkspace": "Choisir un autre dossier…",
  "action.revealData": "Afficher le dossier",
  "action.copyDiagnostics": "Copier le diagnostic",
  "action.showLog": "Afficher le journal",
  "action.askReset": "Réinitialiser la configuration",
  "action.reset": "Réinitialiser la configuration",
  "action.keep": "Annuler",
  "action.download": "Obtenir la dernière version",
  "action.quit": "Quitter",
  "answer.copied": "Copié. Vous pouvez le coller dans un message.",
  "answer.notReset": "La configuration n’a pas été réinitialisée : {reason}",
  "answer.failed": "Cela n’a pas encore suffi. Les détails sont ci-dessous.",
  details: "Détails",
};

const es: Texts = {
  "starting.title": "Pellowmarsh se está iniciando",
  "starting.slow":
    "Está tardando más de lo habitual. Después de una actualización, el primer inicio puede tardar unos minutos. Solo tiene que esperar.",
  "phase.profile": "Preparando su perfil",
  "phase.gateway-start": "Iniciando el entorno local",
  "phase.gateway-health": "Esperando respuesta",
  "phase.control": "Abriendo Pellowmarsh",
  "ready.title": "Pellowmarsh está listo",
  "ready.message": "Todo está en marcha. Elija «Continuar» para abrirlo.",
  "failed.title": "No se pudo iniciar Pellowmarsh",
  "failed.message":
    "Sus datos están a salvo. Elija «Continuar» para volver a intentarlo. Si no funciona, elija «Empezar de nuevo» o consulte el registro.",
  "slow.title": "El inicio está tardando demasiado",
  "slow.message":
    "El entorno local sigue trabajando, quizá en un perfil grande. Elija «Continuar» para seguir esperando. «Empezar de nuevo» lo detiene y lo inicia desde cero.",
  "inUse.title": "Su perfil sigue en uso",
  "inUse.message":
    "Otro programa o una sesión anterior de Pellowmarsh sigue usando sus datos. Espere un momento y elija «Continuar». Si no cambia nada, cierre los demás programas que usen el perfil o reinicie el equipo. No elimine ningún archivo de bloqueo.",
  "timedOut.title": "Su perfil necesita más tiempo",
  "timedOut.message":
    "Pellowmarsh no terminó de revisar su perfil a tiempo. Puede que el disco esté ocupado o que el perfil sea muy grande. Sus datos están a salvo. Espere un momento y elija «Continuar».",
  "diskFull.title": "Su disco está lleno",
  "diskFull.message":
    "Pellowmarsh necesita algo de espacio para abrir su perfil. Sus datos están a salvo. Elimine archivos que ya no necesite y elija «Continuar».",
  "missing.title": "Falta una parte de Pellowmarsh",
  "missing.message":
    "La instalación está incompleta. Salga de Pellowmarsh y vuelva a instalarlo. Sus datos se conservarán.",
  "moved.title": "Mueva Pellowmarsh a Aplicaciones",
  "moved.message":
    "macOS está ejecutando Pellowmarsh desde una ubicación temporal. Ciérrelo, arrástrelo a la carpeta Aplicaciones y ábralo desde allí.",
  "keychain.title": "Su llavero está bloqueado",
  "keychain.message":
    "Pellowmarsh guarda allí sus claves. Desbloquee el llavero y elija «Reiniciar Pellowmarsh».",
  "settings.title": "No se pueden usar sus ajustes guardados",
  "settings.message":
    "El servicio de modelos guardado o sus claves están dañados o se contradicen. Si «Continuar» no ayuda, elija «Restablecer la configuración» y vuelva a configurarlos.",
  "reset.title": "¿Restablecer la configuración?",
  "reset.message":
    "Se eliminarán su servicio de modelos con sus claves y todos los demás ajustes de su agente. No se pueden recuperar.",
  "reset.rest": "Sus conversaciones, sus archivos y su cuenta se conservan.",
  "recovery.title": "Su perfil necesita su ayuda",
  "recovery.message":
    "Pellowmarsh ha encontrado en su perfil algo que no puede decidir por sí solo. No se ha eliminado nada.",
  "recovery.interrupted": "Se interrumpió un cambio anterior. Pellowmarsh puede completarlo o deshacerlo.",
  "recovery.workspace": "Elija la carpeta en la que quiere seguir trabajando.",
  "recovery.help": "Copie los diagnósticos y envíelos al servicio de soporte, o examine la carpeta.",
  "newer.title": "Este perfil es de una versión más reciente de Pellowmarsh",
  "newer.message":
    "Esta versión no puede abrirlo sin dañarlo. Salga de Pellowmarsh, instale la última versión y ábrala. Sus datos se conservan.",
  "saving.title": "Su perfil aún se está guardando",
  "saving.message":
    "Un cambio anterior está terminando en segundo plano. Espere un momento y elija «Continuar».",
  "action.resume": "Continuar",
  "action.retry": "Empezar de nuevo",
  "action.keychain": "Abrir Acceso a Llaveros",
  "action.restartApp": "Reiniciar Pellowmarsh",
  "action.recoverTransaction": "Reparar el perfil",
  "action.useWorkspace": "Usar {path}",
  "action.chooseWorkspace": "Elegir otra carpeta…",
  "action.revealData": "Mostrar la carpeta",
  "action.copyDiagnostics": "Copiar los diagnósticos",
  "action.showLog": "Mostrar el registro",
  "action.askReset": "Restablecer la configuración",
  "action.reset": "Restablecer la configuración",
  "action.keep": "Cancelar",
  "action.download": "Obtener la última versión",
  "action.quit": "Salir",
  "answer.copied": "Copiado. Puede pegarlo en un mensaje.",
  "answer.notReset": "La configuración no se ha restablecido: {reason}",
  "answer.failed": "Todavía no ha funcionado. Los detalles están abajo.",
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
  "ready.message": "すべて動作しています。「続ける」を選ぶと開きます。",
  "failed.title": "Pellowmarsh を起動できませんでした",
  "failed.message":
    "データは安全です。「続ける」でもう一度お試しください。解決しない場合は、ランタイムを起動し直すか、ログをご確認ください。",
  "slow.title": "起動にかなり時間がかかっています",
  "slow.message":
    "ランタイムはまだ処理中です。プロファイルが大きい可能性があります。このまま待つには「続ける」を、いったん終了して最初からやり直すには「起動し直す」を選んでください。",
  "inUse.title": "プロファイルはまだ使用中です",
  "inUse.message":
    "別のプログラム、または前回の Pellowmarsh がまだデータを使用しています。少し待ってから「続ける」を選んでください。変わらない場合は、プロファイルを使用している他のプログラムを終了するか、コンピューターを再起動してください。ロックファイルは削除しないでください。",
  "timedOut.title": "プロファイルの確認に時間がかかっています",
  "timedOut.message":
    "プロファイルの確認が時間内に終わりませんでした。ディスクの負荷が高いか、プロファイルが非常に大きい可能性があります。データは安全です。しばらく待ってから「続ける」を選んでください。",
  "diskFull.title": "ディスクの空き容量がありません",
  "diskFull.message":
    "プロファイルを開くには、ディスクに少し空きが必要です。データは安全です。不要なファイルを削除してから「続ける」を選んでください。",
  "missing.title": "Pellowmarsh の一部が見つかりません",
  "missing.message":
    "インストールが不完全です。Pellowmarsh を終了して、もう一度インストールしてください。データはそのまま残ります。",
  "moved.title": "Pellowmarsh を「アプリケーション」に移動してください",
  "moved.message":
    "macOS が一時的な場所から Pellowmarsh を実行しています。終了して「アプリケーション」フォルダーにドラッグし、そこから開いてください。",
  "keychain.title": "キーチェーンがロックされています",
  "keychain.message":
    "Pellowmarsh はキーをキーチェーンに保管しています。ロックを解除してから「Pellowmarsh を再起動」を選んでください。",
  "settings.title": "保存された設定を使用できません",
  "settings.message":
    "保存されたモデルサービスまたはそのキーが壊れているか、互いに矛盾しています。「続ける」で解決しない場合は、「セットアップをリセット」を選んで、もう一度設定してください。",
  "reset.title": "セットアップをリセットしますか？",
  "reset.message":
    "モデルサービスとそのキー、およびエージェントのその他の設定がすべて削除されます。元に戻すことはできません。",
  "reset.rest": "会話、ファイル、アカウントはそのまま残ります。",
  "recovery.title": "プロファイルの確認が必要です",
  "recovery.message":
    "プロファイルに、Pellowmarsh だけでは判断できない点が見つかりました。何も削除されていません。",
  "recovery.interrupted":
    "以前の変更が中断されています。Pellowmarsh で変更を完了するか、元に戻すことができます。",
  "recovery.workspace": "作業を続けるフォルダーを選んでください。",
  "recovery.help": "診断情報をコピーしてサポートに送るか、フォルダーをご自身で確認してください。",
  "newer.title": "このプロファイルは新しいバージョンの Pellowmarsh のものです",
  "newer.message":
    "このバージョンで開くとプロファイルが壊れるおそれがあります。Pellowmarsh を終了し、最新バージョンをインストールしてから、もう一度開いてください。データはそのまま残ります。",
  "saving.title": "プロファイルを保存しています",
  "saving.message":
    "以前の変更をバックグラウンドで完了しています。しばらく待ってから「続ける」を選んでください。",
  "action.resume": "続ける",
  "action.retry": "起動し直す",
  "action.keychain": "キーチェーンアクセスを開く",
  "action.restartApp": "Pellowmarsh を再起動",
  "action.recoverTransaction": "プロファイルを修復",
  "action.useWorkspace": "{path} を使う",
  "action.chooseWorkspace": "別のフォルダーを選ぶ…",
  "action.revealData": "フォルダーを表示",
  "action.copyDiagnostics": "診断情報をコピー",
  "action.showLog": "ログを表示",
  "action.askReset": "セットアップをリセット",
  "action.reset": "セットアップをリセット",
  "action.keep": "キャンセル",
  "action.download": "最新バージョンを入手",
  "action.quit": "終了",
  "answer.copied": "コピーしました。メッセージに貼り付けられます。",
  "answer.notReset": "セットアップをリセットできませんでした: {reason}",
  "answer.failed": "まだ解決していません。詳細は下にあります。",
  details: "詳細",
};

const zhHans: Texts = {
  "starting.title": "Pellowmarsh 正在启动",
  "starting.slow": "这次启动比平时慢。更新后首次启动可能需要几分钟，请耐心等待。",
  "phase.profile": "正在准备您的个人资料",
  "phase.gateway-start": "正在启动本地运行时",
  "phase.gateway-health": "正在等待其响应",
  "phase.control": "正在打开 Pellowmarsh",
  "ready.title": "Pellowmarsh 已就绪",
  "ready.message": "一切正常运行。点击“继续”即可打开。",
  "failed.title": "Pellowmarsh 无法启动",
  "failed.message": "您的数据是安全的。点击“继续”重试。如果问题仍然存在，请点击“重新开始”或查看日志。",
  "slow.title": "启动时间过长",
  "slow.message":
    "运行时仍在工作，可能是因为个人资料的数据量较大。点击“继续”可继续等待；点击“重新开始”会结束它，然后从头启动。",
  "inUse.title": "您的个人资料仍在使用中",
  "inUse.message":
    "另一个程序或之前运行的 Pellowmarsh 尚未释放您的数据。请稍等片刻，然后点击“继续”。如果仍然如此，请退出正在使用这些个人资料的其他程序，或重新启动电脑。请勿删除任何锁定文件。",
  "timedOut.title": "检查您的个人资料需要更多时间",
  "timedOut.message":
    "Pellowmarsh 未能及时检查完您的个人资料。磁盘可能繁忙，或者个人资料的数据量非常大。您的数据是安全的。请稍候，然后点击“继续”。",
  "diskFull.title": "磁盘已满",
  "diskFull.message":
    "Pellowmarsh 需要一些可用空间才能打开您的个人资料。您的数据是安全的。请删除不再需要的文件，然后点击“继续”。",
  "missing.title": "Pellowmarsh 缺少部分文件",
  "missing.message": "安装不完整。请退出 Pellowmarsh 并重新安装。您的数据会保留。",
  "moved.title": "请将 Pellowmarsh 移到“应用程序”",
  "moved.message":
    "macOS 正从临时位置运行 Pellowmarsh。请退出 Pellowmarsh，将其拖入“应用程序”文件夹，再从那里打开。",
  "keychain.title": "您的钥匙串已锁定",
  "keychain.message": "Pellowmarsh 将您的密钥保存在钥匙串中。请解锁钥匙串，然后点击“重新启动 Pellowmarsh”。",
  "settings.title": "无法使用已保存的设置",
  "settings.message":
    "已保存的模型服务或其密钥已损坏，或相互矛盾。如果点击“继续”没有帮助，请点击“重置设置”，然后重新设置。",
  "reset.title": "要重置设置吗？",
  "reset.message": "这将删除您的模型服务及其密钥，以及智能体的所有其他设置，且无法恢复。",
  "reset.rest": "您的对话、文件和账户会保留。",
  "recovery.title": "您的个人资料需要您来处理",
  "recovery.message": "Pellowmarsh 在您的个人资料中发现了无法自行决定的问题。没有删除任何内容。",
  "recovery.interrupted": "之前的一次更改被中断。Pellowmarsh 可以完成或撤销它。",
  "recovery.workspace": "请选择您要继续工作的文件夹。",
  "recovery.help": "请复制诊断信息并发送给支持人员，或自行查看该文件夹。",
  "newer.title": "这些个人资料来自较新版本的 Pellowmarsh",
  "newer.message":
    "当前版本无法在不损坏它的情况下打开。请退出 Pellowmarsh，安装最新版本，然后重新打开。您的数据会保持不变。",
  "saving.title": "您的个人资料仍在保存中",
  "saving.message": "先前的更改正在后台完成。请稍候，然后选择“继续”。",
  "action.resume": "继续",
  "action.retry": "重新开始",
  "action.keychain": "打开“钥匙串访问”",
  "action.restartApp": "重新启动 Pellowmarsh",
  "action.recoverTransaction": "修复个人资料",
  "action.useWorkspace": "使用 {path}",
  "action.chooseWorkspace": "选择其他文件夹…",
  "action.revealData": "显示文件夹",
  "action.copyDiagnostics": "复制诊断信息",
  "action.showLog": "显示日志",
  "action.askReset": "重置设置",
  "action.reset": "重置设置",
  "action.keep": "取消",
  "action.download": "获取最新版本",
  "action.quit": "退出",
  "answer.copied": "已复制。您可以将其粘贴到消息中。",
  "answer.notReset": "未能重置设置：{reason}",
  "answer.failed": "问题仍未解决。详细信息见下方。",
  details: "详细信息",
};

const LANGUAGES: Readonly<Record<string, Texts>> = { en, de, fr, es, ja, "zh-Hans": zhHans };

export function textsFor(locale: string): Texts {
  return LANGUAGES[locale] ?? en;
}
