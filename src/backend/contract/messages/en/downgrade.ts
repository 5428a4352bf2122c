/*
 * Texts for a start with data that a newer version of Orvane has used and this one cannot read.
 * They explain the refusal and lead to the newer version, by opening it, installing it or waiting
 * for its download.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The way out depends on what is known: `newerCopy` needs the path of a copy on this computer,
 * while `newerCopyMissing` and `newerVersionRequired` need the recorded version, which is the
 * lowest that they tell the person to install. `{exePath}` is the place of the running version,
 * not of the newer one.
 */
export const downgrade = {
  'downgrade.title': 'This version of Orvane is too old for your data',
  'downgrade.openNewer': 'Open the newer version',
  'downgrade.detail': "A newer version of Orvane has used your data, and this version can't read it.",
  'downgrade.newerCopy': 'The newer version is on this computer: {newerPath}. Open that one instead.',
  'downgrade.newerCopyMissing': 'Install version {recordedVersion} or newer. It is no longer on this Mac.',
  'downgrade.newerVersionRequired': 'Install version {recordedVersion} or newer to continue.',
  'downgrade.runningFrom': 'This version runs from {exePath}.',
  'downgrade.downloading.title': 'Downloading a newer version',
  'downgrade.downloading.detail': 'Orvane restarts by itself when the download is done.',
  'downgrade.quit': 'Quit',
  'downgrade.updateFailed.noNewer':
    'No version that can read your data is available for download yet. Try again later.',
} as const satisfies MessageCatalog
