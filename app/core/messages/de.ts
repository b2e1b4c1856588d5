/*
 * German texts for the main process and the onboarding, looked up by the same keys as the English
 * ones. DesktopLocale.text asks this table first while the current language is de, and goes to the
 * English table for a key that is absent here. There is no regional variant: de-DE and de_CH both
 * end at these texts, because only the language part of the tag is used. The import brings in a
 * type alone, so loading this table doesn't load the English one.
 */
import type { MessageKey } from "./en.ts";

/**
 * Partial lets a key be absent, but a key that English doesn't have fails to compile. Absent now
 * are the quit progress and failure texts from quit.exiting to quit.manualRecoveryDetail, the two
 * mock update texts and the telemetry notice. The locale test relies on quit.failed being absent,
 * so translating it means changing that test. Leave an untranslated key out instead of giving it
 * an empty text, which would be shown as it is. Keep {count} in quit.pagesDetail unchanged.
 * update.gatewayShutdownTimeout quotes the text of menu.relaunchToUpdate, so change the two
 * together.
 */
export const de: Readonly<Partial<Record<MessageKey, string>>> = {
  "common.cancel": "Abbrechen",
  "account.recoveryTitle": "Lokale Anmeldung zurücksetzen?",
  "account.recoveryMessage": "Die lokalen Anmeldedaten können nicht wiederhergestellt werden.",
  "account.recoveryDetail":
    "Die aktuellen Anmeldedaten werden gesichert, bevor die Anmeldung zurückgesetzt und der Browser zur Autorisierung geöffnet wird. Ihre Unterhaltungen, Modelleinstellungen und das Guthaben Ihres Website-Kontos bleiben erhalten.",
  "account.recoveryConfirm": "Sichern und erneut autorisieren",
  "menu.edit": "Bearbeiten",
  "menu.view": "Darstellung",
  "menu.reload": "Neu laden",
  "menu.forceReload": "Neu laden erzwingen",
  "menu.window": "Fenster",
  "menu.checkForUpdates": "Nach Updates suchen…",
  "menu.relaunchToUpdate": "Neu starten und aktualisieren",
  "menu.downloadDiagnostics": "Diagnosedaten herunterladen…",
  "tray.open": "Pellowmarsh öffnen",
  "tray.running": "Pellowmarsh läuft im Hintergrund",
  "tray.quit": "Pellowmarsh beenden",
  "tray.backgroundTitle": "Pellowmarsh läuft weiter",
  "tray.backgroundDetail":
    "Aufgaben, Zeitpläne und verbundene Kanäle laufen im Hintergrund weiter. Öffnen oder beenden Sie Pellowmarsh über den Infobereich.",
  "closePrompt.title": "Fenster schließen?",
  "closePrompt.message":
    "Wenn Pellowmarsh im Hintergrund weiterläuft, bleiben Aufgaben und Webseiten geöffnet.",
  "closePrompt.active": "Die Aufgaben können im Hintergrund weiterlaufen. Beim Beenden werden sie gestoppt.",
  "closePrompt.unknown":
    "Pellowmarsh kann im Hintergrund weiterlaufen. Beim Beenden werden möglicherweise Aufgaben unterbrochen.",
  "closePrompt.background": "Im Hintergrund ausführen",
  "closePrompt.cancel": "Abbrechen",
  "closePrompt.remember": "Auswahl merken",
  "quit.title": "Pellowmarsh beenden?",
  "quit.active": "Beim Beenden werden laufende Aufgaben gestoppt.",
  "quit.unknown":
    "Der Status der Aufgaben ist nicht verfügbar. Beim Beenden werden laufende Aufgaben möglicherweise unterbrochen.",
  "quit.pagesDetail":
    "Beim Beenden werden die geöffneten Webseiten ({count}) geschlossen. Nicht gespeicherte Änderungen können verloren gehen.",
  "quit.keepRunning": "Abbrechen",
  "quit.confirm": "Beenden",
  "launch.alreadyRunningTitle": "Pellowmarsh läuft bereits",
  "launch.alreadyRunningMessage":
    "Auf diesem Computer ist bereits ein Pellowmarsh-Fenster geöffnet. Es wird in den Vordergrund geholt.",
  "boot.profile": "Desktop-Profil wird vorbereitet",
  "boot.settings": "Wartet, bis die Einstellungen gespeichert sind",
  "boot.gateway-start": "Lokale Laufzeitumgebung wird gestartet",
  "boot.gateway-health": "Zustand des Gateways wird geprüft",
  "boot.control": "Bedienoberfläche wird geladen",
  "boot.ready": "Bereit",
  "window.onboarding": "Pellowmarsh einrichten",
  "update.errorTitle": "Update-Prüfung fehlgeschlagen",
  "update.manifestInvalid": "Die Update-Informationen sind ungültig. Bitte versuchen Sie es später erneut.",
  "update.sourceUnavailable":
    "Der Update-Dienst ist vorübergehend nicht verfügbar. Bitte versuchen Sie es später erneut.",
  "update.checksumUnavailable":
    "Das Installationsprogramm kann nicht geprüft werden, weil die offizielle Prüfsumme nicht verfügbar ist. Es wurde kein Installationsprogramm geöffnet.",
  "update.integrityFailed":
    "Die Integritätsprüfung des Installationsprogramms ist fehlgeschlagen. Laden Sie das Update erneut herunter.",
  "update.downloadFailed": "Das Update konnte nicht heruntergeladen werden. Bitte versuchen Sie es erneut.",
  "update.installFailed":
    "Das Update-Installationsprogramm konnte nicht geöffnet werden. Bitte versuchen Sie es erneut.",
  "update.signatureInvalid":
    "Die Signatur des Installationsprogramms stammt nicht von Pellowmarsh. Laden Sie die offizielle Version erneut herunter.",
  "update.signatureUnavailable":
    "Windows konnte die Signatur des Installationsprogramms nicht prüfen. Versuchen Sie es erneut; es wurde kein Installationsprogramm gestartet.",
  "update.installationAmbiguous":
    "Die aktuelle Installation konnte nicht eindeutig bestimmt werden. Wählen Sie sie über „Installationsprogramm anzeigen“ im Assistenten aus.",
  "update.writersBusy":
    "Pellowmarsh speichert noch Änderungen. Warten Sie, bis das abgeschlossen ist, und starten Sie die Installation dann erneut.",
  "update.moveToApplications":
    "Bewegen Sie Pellowmarsh in den Ordner „Programme“, um automatische Updates zu aktivieren, und versuchen Sie es erneut.",
  "update.gatewayShutdownTimeout":
    "Pellowmarsh konnte die lokale Laufzeitumgebung nicht beenden. Wählen Sie noch einmal „Neu starten und aktualisieren“.",
  "update.accountSaveFailed":
    "Die Kontodaten werden noch gespeichert. Warten Sie einen Moment, und installieren Sie das Update dann erneut.",
  "cleanup.moreItems": "weitere Speicherorte",
  "cleanup.cancel": "Abbrechen",
  "cleanup.deleteProfileConfirm": "Profil löschen",
  "cleanup.deleteProfileTitle": "Aktuelles Profil löschen?",
  "cleanup.deleteProfileMessage":
    "Die aufgeführten Daten des Hauptprofils, die Anmeldedaten und die Protokolle werden endgültig gelöscht. Sicherungen bleiben erhalten.",
  "cleanup.deleteAllConfirm": "Alle Daten löschen",
  "cleanup.deleteAllTitle": "Alle Benutzerdaten von Pellowmarsh löschen?",
  "cleanup.deleteAllMessage":
    "Pellowmarsh wird zuerst beendet. Das Löschen beginnt erst, wenn die App und die lokale Laufzeitumgebung vollständig beendet sind.",
  "cleanup.unfinishedTitle": "Es wurde nicht alles gelöscht",
  "cleanup.unfinishedMessage":
    "Pellowmarsh konnte nicht alle Ihre Daten löschen. Der Rest ist noch auf diesem Computer. Um ihn zu entfernen, löschen Sie noch einmal alle Daten.",
  "migration.overwriteTitle": "In Konflikt stehende Desktop-Daten ersetzen?",
  "migration.overwriteMessage": "Die ausgewählte Installation ersetzt die aktuellen Desktop-Daten.",
  "migration.overwriteDetail":
    "Eine vollständige Sicherung mit Zeitstempel bleibt erhalten. Prüfen Sie die unten genannte Quelle, bevor Sie fortfahren.",
  "migration.overwriteNoMerge": "Profildateien und Chat-Datenbanken werden niemals zusammengeführt.",
  "migration.overwriteSourceUntouched": "Das ausgewählte Quellprofil bleibt unverändert.",
  "migration.overwriteNoSync":
    "Das Desktop-Profil und die Quelle werden nach der Übertragung nicht synchronisiert.",
  "migration.overwriteCancel": "Abbrechen",
  "migration.overwriteConfirm": "Sichern und ersetzen",
  "onboarding.title": "Pellowmarsh einrichten",
  "onboarding.language.label": "Sprache",
  "onboarding.aria.searchProvider": "Suchanbieter",
  "onboarding.aria.language": "Sprache der Einrichtung",
  "onboarding.nav.provider.title": "Anbieter",
  "onboarding.step2.heading": "Modelldienst einrichten",
  "onboarding.step2.subtitle":
    "Verbinden Sie einen Modelldienst, oder schließen Sie dies später in den Einstellungen ab.",
  "onboarding.account.login": "Bei Cindervault anmelden",
  "onboarding.account.continueAccount": "Mit diesem Konto fortfahren",
  "onboarding.account.recoveryLogin": "Anmeldung zurücksetzen und erneut autorisieren",
  "onboarding.account.signed_out": "Abgemeldet",
  "onboarding.account.authorizing": "Warten auf die Autorisierung im Browser…",
  "onboarding.account.verifying": "Konto wird geprüft…",
  "onboarding.account.signed_in": "Bei Cindervault angemeldet",
  "onboarding.account.unverified":
    "Das Konto kann nicht geprüft werden; neue Anfragen über das Konto sind angehalten",
  "onboarding.account.reauth_required": "Sitzung abgelaufen. Melden Sie sich erneut an.",
  "onboarding.account.storage_unavailable":
    "Der lokale Kontospeicher ist nicht verfügbar. Prüfen Sie die Ordnerrechte und den freien Speicherplatz.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_MISSING":
    "Der lokale Anmeldeschlüssel fehlt. Setzen Sie die Anmeldung zurück, und autorisieren Sie Pellowmarsh erneut.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID":
    "Der lokale Anmeldeschlüssel ist beschädigt. Setzen Sie die Anmeldung zurück, und autorisieren Sie Pellowmarsh erneut.",
  "onboarding.account.ACCOUNT_LOCAL_DATA_INVALID":
    "Die lokalen Anmeldedaten sind beschädigt. Setzen Sie die Anmeldung zurück, und autorisieren Sie Pellowmarsh erneut.",
  "onboarding.account.ACCOUNT_RECOVERY_FAILED":
    "Die lokale Anmeldung konnte nicht gesichert oder zurückgesetzt werden. Prüfen Sie die Speicherrechte und den freien Speicherplatz, und versuchen Sie es erneut.",
  "onboarding.step2.cindervaultTitle": "Zeitlich begrenztes Cindervault-Angebot",
  "onboarding.step2.cindervaultCta": "Zeitlich begrenztes Angebot",
  "onboarding.step2.cindervaultCtaExternalLabel":
    "Zeitlich begrenztes Angebot (wird im externen Browser geöffnet)",
  "onboarding.step2.apiKey": "API-Schlüssel",
  "onboarding.step2.directModel": "Modellname",
  "onboarding.step5.badge": "Optional",
  "onboarding.step5.heading": "Websuche auswählen",
  "onboarding.step5.searchKey": "API-Schlüssel für die Suche",
  "onboarding.step5.finish": "Speichern und loslegen",
};
