/*
 * Spanish texts under the keys of the English table, which decides what may be translated. The
 * table is plain data without any logic: choosing the language and falling back to English is the
 * work of DesktopLocale. One set of texts serves every region, since a system tag such as es-MX is
 * reduced to es and the gateway's es-419 is matched by its first two letters. Wording should
 * therefore be understood in Spain and in Latin America alike.
 */
import type { MessageKey } from "./en.ts";

/**
 * The same keys are absent as in German: the quit texts from quit.exiting to
 * quit.manualRecoveryDetail, the mock update pair and the telemetry notice. So the question before
 * quitting appears in Spanish, and a text such as quit.saving in English. A new English key causes
 * no compile error here and has to be added by hand. {count} is a placeholder that
 * DesktopLocale.text returns unfilled, so it must stay spelled as in English, though it may move
 * within the sentence. The texts address the user formally, as in Abra or Espere; new ones should
 * do the same.
 */
export const es: Readonly<Partial<Record<MessageKey, string>>> = {
  "common.cancel": "Cancelar",
  "account.recoveryTitle": "¿Restablecer el inicio de sesión local?",
  "account.recoveryMessage": "No se puede recuperar la información local de inicio de sesión.",
  "account.recoveryDetail":
    "Se hará una copia de las credenciales actuales antes de restablecer el inicio de sesión y abrir el navegador para autorizarlo. Se conservarán sus conversaciones, la configuración del modelo y el saldo de su cuenta.",
  "account.recoveryConfirm": "Hacer una copia y autorizar de nuevo",
  "menu.edit": "Edición",
  "menu.view": "Visualización",
  "menu.reload": "Recargar",
  "menu.forceReload": "Forzar recarga",
  "menu.window": "Ventana",
  "menu.checkForUpdates": "Buscar actualizaciones…",
  "menu.relaunchToUpdate": "Reiniciar para actualizar",
  "menu.downloadDiagnostics": "Descargar diagnósticos…",
  "tray.open": "Abrir Pellowmarsh",
  "tray.running": "Pellowmarsh se está ejecutando en segundo plano",
  "tray.quit": "Salir de Pellowmarsh",
  "tray.backgroundTitle": "Pellowmarsh sigue en ejecución",
  "tray.backgroundDetail":
    "Las tareas, las programaciones y los canales conectados siguen activos en segundo plano. Abra Pellowmarsh o salga de él desde la bandeja del sistema.",
  "closePrompt.title": "¿Cerrar la ventana?",
  "closePrompt.message": "En segundo plano, las tareas continúan y las páginas web siguen abiertas.",
  "closePrompt.active":
    "Deje que las tareas continúen en segundo plano o salga de Pellowmarsh para detenerlas.",
  "closePrompt.unknown":
    "Pellowmarsh puede seguir en segundo plano. Si sale, es posible que se interrumpan tareas.",
  "closePrompt.background": "Seguir en segundo plano",
  "closePrompt.cancel": "Cancelar",
  "closePrompt.remember": "Recordar mi elección",
  "quit.title": "¿Salir de Pellowmarsh?",
  "quit.active": "Al salir se detendrán las tareas en curso.",
  "quit.unknown":
    "El estado de las tareas no está disponible. Si sale, es posible que se interrumpan tareas en curso.",
  "quit.pagesDetail":
    "Al salir se cerrarán las páginas web abiertas ({count}). Es posible que se pierdan los cambios sin guardar.",
  "quit.keepRunning": "Cancelar",
  "quit.confirm": "Salir",
  "launch.alreadyRunningTitle": "Pellowmarsh ya está en ejecución",
  "launch.alreadyRunningMessage":
    "Ya hay otra ventana de Pellowmarsh abierta en este equipo. Se mostrará en primer plano.",
  "boot.profile": "Preparando el perfil de escritorio",
  "boot.settings": "Esperando a que se guarden los ajustes",
  "boot.gateway-start": "Iniciando el entorno local",
  "boot.gateway-health": "Comprobando el estado del Gateway",
  "boot.control": "Cargando la interfaz de control",
  "boot.ready": "Listo",
  "window.onboarding": "Configurar Pellowmarsh",
  "update.errorTitle": "Error al buscar actualizaciones",
  "update.manifestInvalid": "La información de actualización no es válida. Inténtelo de nuevo más tarde.",
  "update.sourceUnavailable":
    "El servicio de actualización no está disponible temporalmente. Inténtelo de nuevo más tarde.",
  "update.checksumUnavailable":
    "No se puede verificar el instalador porque la suma de comprobación oficial no está disponible. No se ha abierto ningún instalador.",
  "update.integrityFailed":
    "El instalador no superó la verificación de integridad. Descargue de nuevo la actualización.",
  "update.downloadFailed": "No se pudo descargar la actualización. Inténtelo de nuevo.",
  "update.installFailed": "No se pudo abrir el instalador de la actualización. Inténtelo de nuevo.",
  "update.signatureInvalid":
    "La firma del instalador no coincide con Pellowmarsh. Descárguelo de nuevo desde la versión oficial.",
  "update.signatureUnavailable":
    "Windows no pudo verificar la firma del instalador. Inténtelo de nuevo; no se inició ningún instalador.",
  "update.installationAmbiguous":
    "No se pudo identificar con certeza la instalación actual. Use «Mostrar instalador» para seleccionarla en el asistente.",
  "update.writersBusy":
    "Pellowmarsh aún está guardando cambios. Espere a que termine y vuelva a intentar la instalación.",
  "update.moveToApplications":
    "Mueva Pellowmarsh a la carpeta Aplicaciones para activar las actualizaciones automáticas e inténtelo de nuevo.",
  "update.gatewayShutdownTimeout":
    "Pellowmarsh no pudo detener el entorno local. Vuelva a intentar el reinicio para actualizar.",
  "update.accountSaveFailed":
    "Los datos de la cuenta aún se están guardando. Espere un momento y vuelva a intentar instalar la actualización.",
  "cleanup.moreItems": "ubicaciones más",
  "cleanup.cancel": "Cancelar",
  "cleanup.deleteProfileConfirm": "Eliminar perfil",
  "cleanup.deleteProfileTitle": "¿Eliminar el perfil actual?",
  "cleanup.deleteProfileMessage":
    "Se eliminarán de forma permanente los datos del perfil principal, las credenciales y los registros indicados. Las copias de seguridad se conservan.",
  "cleanup.deleteAllConfirm": "Eliminar todos los datos",
  "cleanup.deleteAllTitle": "¿Eliminar todos los datos de usuario de Pellowmarsh?",
  "cleanup.deleteAllMessage":
    "Pellowmarsh se cerrará primero. La eliminación comienza solo cuando la aplicación y el entorno local hayan terminado por completo.",
  "cleanup.unfinishedTitle": "No se eliminó todo",
  "cleanup.unfinishedMessage":
    "Pellowmarsh no pudo eliminar todos sus datos. Lo que queda sigue en este equipo. Para quitarlo, vuelva a eliminar todos los datos.",
  "migration.overwriteTitle": "¿Reemplazar los datos de escritorio en conflicto?",
  "migration.overwriteMessage": "La instalación seleccionada reemplazará los datos de escritorio actuales.",
  "migration.overwriteDetail":
    "Se conservará una copia de seguridad completa con marca de tiempo. Confirme el origen indicado abajo antes de continuar.",
  "migration.overwriteNoMerge": "Los archivos de perfil y las bases de datos de chat nunca se combinan.",
  "migration.overwriteSourceUntouched": "El perfil de origen seleccionado no se modifica.",
  "migration.overwriteNoSync":
    "El perfil de escritorio y el origen no se sincronizarán tras la transferencia.",
  "migration.overwriteCancel": "Cancelar",
  "migration.overwriteConfirm": "Hacer una copia y reemplazar",
  "onboarding.title": "Configurar Pellowmarsh",
  "onboarding.language.label": "Idioma",
  "onboarding.aria.searchProvider": "Proveedor de búsqueda",
  "onboarding.aria.language": "Idioma de la configuración",
  "onboarding.nav.provider.title": "Proveedor",
  "onboarding.step2.heading": "Configuración del servicio de modelos",
  "onboarding.step2.subtitle": "Conecte un servicio de modelos o termine más tarde en Ajustes.",
  "onboarding.account.login": "Iniciar sesión en Cindervault",
  "onboarding.account.continueAccount": "Continuar con esta cuenta",
  "onboarding.account.recoveryLogin": "Restablecer el inicio de sesión y autorizar de nuevo",
  "onboarding.account.signed_out": "Sesión cerrada",
  "onboarding.account.authorizing": "Esperando la autorización en el navegador…",
  "onboarding.account.verifying": "Verificando la cuenta…",
  "onboarding.account.signed_in": "Sesión iniciada en Cindervault",
  "onboarding.account.unverified": "No se puede verificar la cuenta; sus nuevas solicitudes están en pausa",
  "onboarding.account.reauth_required": "La sesión ha caducado. Inicie sesión de nuevo.",
  "onboarding.account.storage_unavailable":
    "El almacenamiento local de la cuenta no está disponible. Compruebe los permisos de la carpeta y el espacio en disco.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_MISSING":
    "Falta la clave local de inicio de sesión. Restablezca el inicio de sesión y autorice de nuevo.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID":
    "La clave local de inicio de sesión está dañada. Restablezca el inicio de sesión y autorice de nuevo.",
  "onboarding.account.ACCOUNT_LOCAL_DATA_INVALID":
    "La información local de inicio de sesión está dañada. Restablezca el inicio de sesión y autorice de nuevo.",
  "onboarding.account.ACCOUNT_RECOVERY_FAILED":
    "No se pudo hacer una copia del inicio de sesión local o restablecerlo. Compruebe los permisos de almacenamiento y el espacio en disco e inténtelo de nuevo.",
  "onboarding.step2.cindervaultTitle": "Oferta de Cindervault por tiempo limitado",
  "onboarding.step2.cindervaultCta": "Oferta por tiempo limitado",
  "onboarding.step2.cindervaultCtaExternalLabel":
    "Oferta por tiempo limitado (se abre en el navegador externo)",
  "onboarding.step2.apiKey": "Clave de API",
  "onboarding.step2.directModel": "Nombre del modelo",
  "onboarding.step5.badge": "Opcional",
  "onboarding.step5.heading": "Elegir la búsqueda web",
  "onboarding.step5.searchKey": "Clave de API de búsqueda",
  "onboarding.step5.finish": "Guardar y empezar",
};
