import type { MessageCatalog } from '../catalog.ts'

/** Newer versions of Orvane, as pages tell of them. */
export const update = {
  'update.checkFailed': 'Could not check for updates',
  'update.downloadFailed': 'Could not download the update',
  'update.installFailed': 'Could not install the update',
  'update.updateFailed': 'The update failed',
  'update.installFailedAdminHint': 'Installing it needs an administrator. Allow that when the system asks.',
  'update.checkForUpdates': 'Check for updates',
  'update.checkAgain': 'Check again',
  'update.checking': 'Checking for updates…',
  'update.upToDate': 'Orvane is up to date',
  'update.download.titleDownloading': 'Downloading update…',
  'update.installAndRestart': 'Restart to update',
  'update.readyHint': 'Orvane {version} is ready. Your agents keep working while it restarts.',
  'update.readyHintAlone': 'Orvane {version} is ready.',
  'update.restart': 'Restart now',
  'update.waitingHint': {
    one: 'Orvane restarts when an agent has finished {count} call. You need not wait for that.',
    other: 'Orvane restarts when agents have finished {count} calls. You need not wait for that.',
  },
  'update.restarting': 'Restarting…',
} as const satisfies MessageCatalog
