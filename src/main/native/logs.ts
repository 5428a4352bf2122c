import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { SaveOutcome } from '#contract/desktop-channels/host-bridge.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { NativeChannels } from './channels.ts'

/** Packs logs into one file that a person can send to somebody. */
export interface LogBundles {
  build(bundle: { logPath: string; role: string; remoteEntries?: unknown }): Promise<Uint8Array>
  /** The logs of the machine that a window shows, as its page passes them. */
  readRemoteEntries(remoteLogs: unknown): unknown
  /** A short name of that machine, fit for a file name; nothing for a window of this one. */
  machineNameOf(window: ShellWindow): string | undefined
}

export interface LogChannelOptions {
  shell: Pick<Shell, 'app' | 'dialog' | 'open'>
  logger: ScopedLogger
  bundles?: LogBundles | undefined
}

/** Opens the log in the program that the desktop has for it. */
export async function showLocalLog({
  shell,
  logger,
}: Pick<LogChannelOptions, 'logger'> & { shell: Pick<Shell, 'open'> }) {
  await logger.flush()
  const failure = await shell.open.path(logger.getLogPath())
  if (failure) throw new Error(failure)
}

export function createLogChannels({ shell, logger, bundles }: LogChannelOptions): NativeChannels {
  const { app } = shell
  const { save } = shell.dialog
  return {
    'native:logs:show-local': () => showLocalLog({ shell, logger }),

    'native:logs:save-bundle':
      bundles && save
        ? async ({ window }, remoteLogs): Promise<SaveOutcome> => {
            const remoteEntries = remoteLogs === undefined ? undefined : bundles.readRemoteEntries(remoteLogs)
            const path = await save(window.destroyed ? null : window, {
              defaultPath: join(app.path('downloads'), nameBundle(new Date(), bundles.machineNameOf(window))),
              filters: [{ name: 'Zip', extensions: ['zip'] }],
            })
            if (!path) return 'canceled'
            await logger.flush()
            const bundle = { logPath: logger.getLogPath(), role: 'desktop app' }
            await writeFile(
              path,
              await bundles.build(remoteEntries === undefined ? bundle : { ...bundle, remoteEntries }),
            )
            logger.child('logs').info('saved log bundle', { remote: remoteEntries !== undefined })
            return 'saved'
          }
        : undefined,
  }
}

const nameBundle = (now: Date, machine: string | undefined) =>
  ['orvane-logs', machine, now.toISOString().slice(0, 19).replaceAll(':', '-')].filter(Boolean).join('-') + '.zip'
