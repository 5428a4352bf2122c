import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import { errorMessage } from '#common/text/error-message.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { loadLocale } from '#contract/messages/locales.ts'
import { createTranslator, type Translator } from '#contract/messages/translator.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from '#platform/shell.ts'
import { readRelease } from '#platform/updater/release.ts'
import type { Updater } from '#platform/updater/updater.ts'
import { createUpdaterLogger } from './updater-logger.ts'

/** What a data folder says of the program that used it last. */
export interface NewerData {
  recordedVersion: string
  /** The oldest version that can open the data. */
  minimumVersion: string
  /** The program that used it. */
  exePath: string
}

/** `handoff`: a version that can open the data is on this computer. */
export type DowngradeRecovery = { kind: 'handoff'; bundlePath: string } | { kind: 'download' }

interface RecoveryContext {
  updater: Updater
  version: string
  dialog: Shell['dialog']
  showFailure: (text: string) => Promise<unknown>
  exit: () => unknown
}

export function downgradeDialogDetail(
  translate: Translator,
  {
    recovery,
    platform,
    recordedVersion,
    exePath,
  }: { recovery: DowngradeRecovery; platform: NodeJS.Platform; recordedVersion: string; exePath: string },
): string {
  const missing = platform === 'darwin' ? 'downgrade.newerCopyMissing' : 'downgrade.newerVersionRequired'
  return [
    translate('downgrade.detail'),
    recovery.kind === 'handoff'
      ? translate('downgrade.newerCopy', { newerPath: recovery.bundlePath })
      : translate(missing, { recordedVersion }),
    translate('downgrade.runningFrom', { exePath }),
  ].join('\n\n')
}

/** Answers whether a version that can open the data was installed; it starts when this program has ended. */
export async function recoverFromDowngrade(
  log: ScopedLogger,
  {
    minimumVersion,
    updater,
    version,
    onDownload,
  }: { minimumVersion: string; onDownload: () => void } & Pick<RecoveryContext, 'updater' | 'version'>,
): Promise<boolean> {
  updater.log = createUpdaterLogger(log)
  updater.autoDownload = false
  const found = await updater.check()
  if (!found || compareVersions(found.version, minimumVersion) < 0) {
    const { feedVersion } = updater
    log.warn('feed has no build new enough for this data dir; cannot self-recover', {
      currentVersion: version,
      minimumVersion,
      feedVersion,
    })
    return false
  }
  log.info('downloading newer build for downgrade recovery', { version: found.version })
  onDownload()
  await updater.download()
  await updater.install([])
  return true
}

export async function runDowngradeRecovery(
  translate: Translator,
  log: ScopedLogger,
  minimumVersion: string,
  { updater, version, dialog, showFailure, exit }: RecoveryContext,
): Promise<void> {
  // It stands while the download runs, and the person may give up.
  const onDownload = () => {
    const title = translate('downgrade.downloading.title')
    const detail = translate('downgrade.downloading.detail')
    dialog
      .message(null, { type: 'info', title, message: title, detail, buttons: [translate('downgrade.quit')] })
      .then(exit, (err: unknown) => log.warn('the download could not be shown', { err }))
  }
  try {
    if (!(await recoverFromDowngrade(log, { minimumVersion, updater, version, onDownload }))) {
      await showFailure(translate('downgrade.updateFailed.noNewer'))
    }
  } catch (err) {
    log.error('downgrade recovery update failed', { err: errorMessage(err) })
    await showFailure(errorMessage(err))
  }
}

/** An older program would misread the data and write it back. Leads the person to one that can open it, and ends. */
export async function refuseNewerData(
  { recordedVersion, minimumVersion, exePath: newerExePath }: NewerData,
  { shell, version, logger }: { shell: Shell; version: string; logger: ScopedLogger },
): Promise<void> {
  const log = logger.child('updater')
  // The language that the person has chosen stands in the data.
  const { language } = new Intl.Locale(new Intl.DateTimeFormat().resolvedOptions().locale)
  const translate = createTranslator(await loadLocale(language))
  const { dialog, updater, app } = shell
  const newerCopy = findNewerCopy(newerExePath, minimumVersion)
  const recovery: DowngradeRecovery = newerCopy ? { kind: 'handoff', bundlePath: newerCopy } : { kind: 'download' }
  const { platform } = process
  const detail = downgradeDialogDetail(translate, { recovery, platform, recordedVersion, exePath: app.exePath })
  console.error(detail)
  log.warn('a newer version has used this data', { recordedVersion, minimumVersion, newerCopy })

  const ask = async (message: string, buttons: string[]) => {
    try {
      return await dialog.message(null, { type: 'error', title: 'Orvane', message, detail, buttons })
    } catch (err) {
      // Without a screen the console has said it.
      log.warn('the reason for the refusal could not be shown', { err })
      return buttons.length - 1
    }
  }
  const tooOld = translate('downgrade.title')
  const quit = translate('downgrade.quit')
  const showFailure = (text: string) => ask(text, [quit])
  if (newerCopy) {
    const isWanted = (await ask(tooOld, [translate('downgrade.openNewer'), quit])) === 0
    if (isWanted) {
      process.once('exit', () => {
        const args = [join(newerCopy, 'app/main.js'), ...process.argv.slice(2)]
        spawn(newerExePath, args, { detached: true, stdio: 'ignore' }).unref()
      })
    }
  } else if (updater) {
    const exit = () => app.exit()
    await runDowngradeRecovery(translate, log, minimumVersion, { updater, version, dialog, showFailure, exit })
  } else await showFailure(tooOld)
  await app.exit(1)
}

/** The folder of the release that used the data last, if it is still there. */
function findNewerCopy(exePath: string, minimumVersion: string): string | null {
  const folder = join(dirname(exePath), '..')
  const release = readRelease(folder)
  return release && compareVersions(release.version, minimumVersion) >= 0 ? folder : null
}
