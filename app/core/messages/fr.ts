import type { MessageKey } from "./en.ts";

/** The spaces before ? and ; and inside « » are no-break spaces. */
export const fr: Readonly<Partial<Record<MessageKey, string>>> = {
  "common.cancel": "Annuler",
  "account.recoveryTitle": "Réinitialiser la connexion locale ?",
  "account.recoveryMessage": "Les informations de connexion locales ne peuvent pas être restaurées.",
  "account.recoveryDetail":
    "Les identifiants actuels seront sauvegardés avant la réinitialisation de la connexion et l’ouverture du navigateur pour l’autorisation. Vos conversations, les réglages de vos modèles et le solde de votre compte en ligne seront conservés.",
  "account.recoveryConfirm": "Sauvegarder et autoriser à nouveau",
  "menu.edit": "Édition",
  "menu.view": "Présentation",
  "menu.reload": "Recharger",
  "menu.forceReload": "Forcer le rechargement",
  "menu.window": "Fenêtre",
  "menu.checkForUpdates": "Rechercher des mises à jour…",
  "menu.relaunchToUpdate": "Relancer pour mettre à jour",
  "menu.downloadDiagnostics": "Télécharger les diagnostics…",
  "tray.open": "Ouvrir Pellowmarsh",
  "tray.running": "Pellowmarsh fonctionne en arrière-plan",
  "tray.quit": "Quitter Pellowmarsh",
  "tray.backgroundTitle": "Pellowmarsh fonctionne toujours",
  "tray.backgroundDetail":
    "Les tâches, les planifications et les canaux connectés restent actifs en arrière-plan. Ouvrez ou quittez Pellowmarsh depuis la zone de notification.",
  "closePrompt.title": "Fermer la fenêtre ?",
  "closePrompt.message": "En arrière-plan, vos tâches se poursuivent et vos pages web restent ouvertes.",
  "closePrompt.active":
    "Laissez les tâches se poursuivre en arrière-plan, ou quittez Pellowmarsh pour les arrêter.",
  "closePrompt.unknown":
    "Pellowmarsh peut continuer en arrière-plan. Quitter risque d’interrompre des tâches.",
  "closePrompt.background": "Continuer en arrière-plan",
  "closePrompt.cancel": "Annuler",
  "closePrompt.remember": "Mémoriser mon choix",
  "quit.title": "Quitter Pellowmarsh ?",
  "quit.active": "Quitter arrêtera les tâches en cours.",
  "quit.unknown": "L’état des tâches est indisponible. Quitter risque d’interrompre des tâches en cours.",
  "quit.pagesDetail":
    "Quitter fermera les pages web ouvertes ({count}). Les modifications non enregistrées risquent d’être perdues.",
  "quit.keepRunning": "Annuler",
  "quit.confirm": "Quitter",
  "launch.alreadyRunningTitle": "Pellowmarsh est déjà ouvert",
  "launch.alreadyRunningMessage":
    "Une autre fenêtre Pellowmarsh est déjà ouverte sur cet ordinateur. Elle passe au premier plan.",
  "boot.profile": "Préparation du profil de l’application",
  "boot.settings": "En attente de l’enregistrement des réglages",
  "boot.gateway-start": "Démarrage de l’environnement local",
  "boot.gateway-health": "Vérification de l’état du Gateway",
  "boot.control": "Chargement de l’interface de contrôle",
  "boot.ready": "Prêt",
  "window.onboarding": "Configurer Pellowmarsh",
  "update.errorTitle": "Échec de la recherche de mises à jour",
  "update.manifestInvalid": "Les informations de mise à jour ne sont pas valides. Réessayez plus tard.",
  "update.sourceUnavailable":
    "Le service de mise à jour est temporairement indisponible. Réessayez plus tard.",
  "update.checksumUnavailable":
    "Le programme d’installation ne peut pas être vérifié, car la somme de contrôle officielle est indisponible. Aucun programme d’installation n’a été ouvert.",
  "update.integrityFailed":
    "Le programme d’installation n’a pas passé la vérification d’intégrité. Téléchargez à nouveau la mise à jour.",
  "update.downloadFailed": "La mise à jour n’a pas pu être téléchargée. Réessayez.",
  "update.installFailed": "Le programme d’installation de la mise à jour n’a pas pu être ouvert. Réessayez.",
  "update.signatureInvalid":
    "La signature du programme d’installation ne correspond pas à Pellowmarsh. Téléchargez-le à nouveau depuis la version officielle.",
  "update.signatureUnavailable":
    "Windows n’a pas pu vérifier la signature du programme d’installation. Réessayez ; aucun programme d’installation n’a été lancé.",
  "update.installationAmbiguous":
    "L’installation actuelle n’a pas pu être identifiée de façon unique. Utilisez « Afficher le programme d’installation » pour la choisir dans l’assistant.",
  "update.writersBusy":
    "Pellowmarsh enregistre encore des modifications. Laissez-le terminer, puis relancez l’installation.",
  "update.moveToApplications":
    "Placez Pellowmarsh dans votre dossier Applications pour activer les mises à jour automatiques, puis réessayez.",
  "update.gatewayShutdownTimeout":
    "Pellowmarsh n’a pas pu arrêter l’environnement local. Réessayez de relancer l’application pour la mettre à jour.",
  "update.accountSaveFailed":
    "Les données du compte sont encore en cours d’enregistrement. Patientez un instant, puis réessayez d’installer la mise à jour.",
  "cleanup.moreItems": "emplacements supplémentaires",
  "cleanup.cancel": "Annuler",
  "cleanup.deleteProfileConfirm": "Supprimer le profil",
  "cleanup.deleteProfileTitle": "Supprimer le profil actuel ?",
  "cleanup.deleteProfileMessage":
    "Les données du profil principal, les identifiants et les journaux indiqués seront supprimés définitivement. Les sauvegardes sont conservées.",
  "cleanup.deleteAllConfirm": "Supprimer toutes les données",
  "cleanup.deleteAllTitle": "Supprimer toutes les données utilisateur de Pellowmarsh ?",
  "cleanup.deleteAllMessage":
    "Pellowmarsh se fermera d’abord. La suppression ne commence qu’une fois l’application et l’environnement local entièrement arrêtés.",
  "cleanup.unfinishedTitle": "Tout n’a pas été supprimé",
  "cleanup.unfinishedMessage":
    "Pellowmarsh n’a pas pu supprimer toutes vos données. Le reste se trouve encore sur cet ordinateur. Pour l’effacer, supprimez de nouveau toutes les données.",
  "migration.overwriteTitle": "Remplacer les données en conflit de l’application ?",
  "migration.overwriteMessage":
    "L’installation sélectionnée remplacera les données actuelles de l’application.",
  "migration.overwriteDetail":
    "Une sauvegarde complète et horodatée sera conservée. Vérifiez la source ci-dessous avant de continuer.",
  "migration.overwriteNoMerge":
    "Les fichiers de profil et les bases de conversations ne sont jamais fusionnés.",
  "migration.overwriteSourceUntouched": "Le profil source sélectionné reste inchangé.",
  "migration.overwriteNoSync":
    "Le profil de l’application et la source ne seront pas synchronisés après le transfert.",
  "migration.overwriteCancel": "Annuler",
  "migration.overwriteConfirm": "Sauvegarder et remplacer",
  "onboarding.title": "Configurer Pellowmarsh",
  "onboarding.language.label": "Langue",
  "onboarding.aria.searchProvider": "Fournisseur de recherche",
  "onboarding.aria.language": "Langue de la configuration",
  "onboarding.nav.provider.title": "Fournisseur",
  "onboarding.step2.heading": "Configuration du service de modèles",
  "onboarding.step2.subtitle": "Connectez un service de modèles, ou terminez plus tard dans les réglages.",
  "onboarding.account.login": "Se connecter à Cindervault",
  "onboarding.account.continueAccount": "Continuer avec ce compte",
  "onboarding.account.recoveryLogin": "Réinitialiser la connexion et autoriser à nouveau",
  "onboarding.account.signed_out": "Déconnecté",
  "onboarding.account.authorizing": "En attente de l’autorisation dans le navigateur…",
  "onboarding.account.verifying": "Vérification du compte…",
  "onboarding.account.signed_in": "Connecté à Cindervault",
  "onboarding.account.unverified":
    "Vérification impossible ; les nouvelles requêtes du compte sont suspendues",
  "onboarding.account.reauth_required": "Session expirée. Reconnectez-vous.",
  "onboarding.account.storage_unavailable":
    "Le stockage local du compte est indisponible. Vérifiez les droits du dossier et l’espace disque disponible.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_MISSING":
    "La clé de connexion locale est manquante. Réinitialisez la connexion et autorisez à nouveau.",
  "onboarding.account.ACCOUNT_LOCAL_KEY_INVALID":
    "La clé de connexion locale est endommagée. Réinitialisez la connexion et autorisez à nouveau.",
  "onboarding.account.ACCOUNT_LOCAL_DATA_INVALID":
    "Les informations de connexion locales sont endommagées. Réinitialisez la connexion et autorisez à nouveau.",
  "onboarding.account.ACCOUNT_RECOVERY_FAILED":
    "Impossible de sauvegarder ou de réinitialiser la connexion locale. Vérifiez les droits de stockage et l’espace disque disponible, puis réessayez.",
  "onboarding.step2.cindervaultTitle": "Offre Cindervault à durée limitée",
  "onboarding.step2.cindervaultCta": "Offre à durée limitée",
  "onboarding.step2.cindervaultCtaExternalLabel":
    "Offre à durée limitée (s’ouvre dans le navigateur externe)",
  "onboarding.step2.apiKey": "Clé API",
  "onboarding.step2.directModel": "Nom du modèle",
  "onboarding.step5.badge": "Facultatif",
  "onboarding.step5.heading": "Choisir la recherche web",
  "onboarding.step5.searchKey": "Clé API de recherche",
  "onboarding.step5.finish": "Enregistrer et commencer",
};
