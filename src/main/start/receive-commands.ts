import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { switchesOf } from '#platform/folders.ts'
import type { SecondStart } from '#platform/single-instance.ts'
import type { Desktop } from '../desktop.ts'
import type { RunningDesktop } from '../run-desktop.ts'
import { backgroundSwitch, resumeSwitch } from './switches.ts'
import { parseLauncherArgs, type LauncherCommand } from '../profiles/launcher-command.ts'
import { locateProfile } from '../profiles/profile-folders.ts'

/** What a command line asks for. */
export interface StartRequest {
  command: LauncherCommand | null
  /** No window opens until somebody asks for one. */
  background: boolean
  resume: boolean
}

const windowCommands: ReadonlySet<LauncherCommand['kind']> = new Set(['new-window', 'open-launcher', 'focus-window'])

/**
 * How long a start in the background stays without a reason: its tray has yet to appear, and the other profiles to be
 * found.
 */
const backgroundGraceMs = 15_000

export function receiveCommands({ logger, dataDir }: { logger: ScopedLogger; dataDir: string }) {
  const opened = Promise.withResolvers<Desktop>()
  let isEnding = () => false
  let findAddress: RunningDesktop['findAddress'] = () => null

  const read = (argv: readonly string[]): StartRequest => {
    const args = argv.slice(2)
    const command = parseLauncherArgs(args, [], (message, fields) => logger.warn(message, fields))
    const given = switchesOf(args)
    return {
      command,
      background: given.includes(backgroundSwitch) || needsNoWindow(command, locateProfile(dataDir).current),
      resume: given.includes(resumeSwitch),
    }
  }
  const run = async (command: LauncherCommand | null) => {
    const { runCommand } = await opened.promise
    await runCommand(command).catch((err: unknown) =>
      logger.error('what another start asked for failed', { kind: command?.kind, err }),
    )
  }

  return {
    read,
    /** Settles when the instance has done what it was asked for. */
    take(argv: readonly string[]): ReturnType<SecondStart> {
      // A window that opens now would go at once, and its person would see nothing.
      if (isEnding()) return 'ending'
      const { command, background } = read(argv)
      const wantsWindow = command ? windowCommands.has(command.kind) : !background
      const address = wantsWindow ? findAddress() : null
      if (address)
        return { say: `Orvane is already running. Open this address in a browser; it works once:\n${address}` }
      return background && !command ? Promise.resolve() : run(command)
    },
    start({ desktop, findAddress: find }: RunningDesktop, { command, background }: StartRequest): void {
      findAddress = find
      opened.resolve(desktop)
      isEnding = desktop.quitting.isTearingDown
      // The window that a start without a command opens is there already.
      if (command && (background || command.kind !== 'new-window')) void run(command)
      if (!background) return
      const release = desktop.quitting.keepAlive(() => true)
      setTimeout(() => {
        release()
        desktop.quitting.keepAliveChanged()
      }, backgroundGraceMs).unref()
    },
  }
}

function needsNoWindow(command: LauncherCommand | null, current: string | null): boolean {
  switch (command?.kind) {
    case 'open-launcher':
    case 'delete':
    case 'use-host-profile':
      return true
    case 'open':
      return command.profileId !== null && command.profileId !== current
    default:
      return false
  }
}
