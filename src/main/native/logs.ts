/*
 * Opens this computer's log, or saves it in a zip together with the logs of the machine that a
 * window shows. For a bundle, the remote part is read first, then the person picks a place, and
 * only then is the own log flushed and the zip built and written. The save channel is undefined
 * where the shell has no save dialog.
 */
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { AsyncUnzipOptions, Unzipped } from 'fflate'
import type { SaveOutcome } from '#contract/desktop-channels/host-bridge.ts'
import { recordOf } from '#common/json/read.ts'
import { writeOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { maxLogFileBytes } from '#backend/foundation/logging/log-file.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { buildLogBundle, formatDiagnosticsHeader } from '#backend/server/host/log-bundle.ts'
import type { Shell } from '#platform/shell.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { NativeChannels } from './channels.ts'

export interface LogChannelOptions {
  shell: Pick<Shell, 'app' | 'dialog' | 'open'>
  logger: ScopedLogger
  program: { version: string; channel: string }
  /** What the person calls the machine that a window shows; nothing for a window of this one. */
  machineNameOf: (window: ShellWindow) => string | undefined
}

/** Opens the log in the program that the desktop has for it. */
export async function showLocalLog({
  shell,
  logger,
}: Pick<LogChannelOptions, 'logger'> & { shell: Pick<Shell, 'open'> }) {
  // Lines still held back by the logger must reach the file before another program reads it.
  await logger.flush()
  // A failure comes back as text and not as a rejection, so it is thrown here for the caller to
  // see.
  const failure = await shell.open.path(logger.getLogPath())
  if (failure) throw new Error(failure)
}

export function createLogChannels({ shell, logger, program, machineNameOf }: LogChannelOptions): NativeChannels {
  const { app } = shell
  const { save } = shell.dialog
  const { version: appVersion, channel } = program
  return {
    'native:logs:show-local': () => showLocalLog({ shell, logger }),

    'native:logs:save-bundle': save
      ? async ({ window }, remoteLogs): Promise<SaveOutcome> => {
          // Unpacked before the dialog opens, so a broken package fails before the person has
          // picked a place.
          const remoteEntries = remoteLogs === undefined ? undefined : await readRemoteEntries(remoteLogs)
          // Only runs of letters and digits go into the file name: `../The far one` becomes
          // `The-far-one`. A name without any gives undefined, which `nameBundle` leaves out.
          const machine = machineNameOf(window)
            ?.match(/[\p{L}\p{N}]+/gu)
            ?.join('-')
          // A window may have closed while the package was unpacked; the dialog then opens without
          // a parent.
          const path = await save(window.destroyed ? null : window, {
            defaultPath: join(app.path('downloads'), nameBundle(new Date(), machine)),
            filters: [{ name: 'Zip', extensions: ['zip'] }],
          })
          if (!path) return 'canceled'
          await logger.flush()
          const getShellVersion = () => app.runtimeVersion
          const about = formatDiagnosticsHeader({ appVersion, channel, role: 'desktop app', getShellVersion })
          await writeOutsideFile(
            path,
            await buildLogBundle(about, { logPath: logger.getLogPath(), others: remoteEntries }),
          )
          logger.child('logs').info('saved log bundle', { remote: remoteEntries !== undefined })
          return 'saved'
        }
      : undefined,
  }
}

/**
 * The time is in UTC, cut after the seconds, and its colons become hyphens: 07:08:09 is written
 * 07-08-09.
 */
const nameBundle = (now: Date, machine: string | undefined) =>
  ['orvane-logs', machine, now.toISOString().slice(0, 19).replaceAll(':', '-')].filter(Boolean).join('-') + '.zip'

/**
 * Whether a name of the other machine's package may stand in ours: whoever unpacks that must get no file outside of it.
 */
const isLogName = (name: string) => /^(?:server\/)?\w[\w.-]*$/.test(name)

/** The files of a package that the machine of the window has made, or why it made none. */
async function readRemoteEntries(remoteLogs: unknown): Promise<Record<string, Uint8Array>> {
  const { base64, error } = recordOf(remoteLogs) ?? {}
  if (typeof base64 !== 'string') return { 'remote/error.txt': Buffer.from(String(error)) }
  const { unzip } = await import('fflate')
  // Entries with an unfit name, or with a stated size above twice the log limit, are left out
  // without an error.
  const files = await promisify<Uint8Array, AsyncUnzipOptions, Unzipped>(unzip)(Buffer.from(base64, 'base64'), {
    filter: ({ name, originalSize }) => isLogName(name) && originalSize <= 2 * maxLogFileBytes,
  })
  // The prefix keeps a remote file from replacing one of ours with the same name.
  return Object.fromEntries(Object.entries(files).map(([name, content]) => [`remote/${name}`, content]))
}
