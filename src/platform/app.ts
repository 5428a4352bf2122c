/*
 * Builds the object through which the program asks for its folders and switches, claims its single
 * instance, and ends. The user data folder, the switches and the instance claim all read the same
 * `argv`. There are two ways out: `quit` asks the listeners and the windows first and may come to
 * nothing, while `exit` asks nobody, runs the collected ends and then stops the process.
 */
import { spawn } from 'node:child_process'
import { createPreventableEvent, Events } from './events.ts'
import { desktopFolder, switchValue, userDataFolder } from './folders.ts'
import type { App } from './services.ts'
import { claimInstance } from './single-instance.ts'
import type { PreventableEvent } from './window.ts'

export interface AppOptions {
  version: string
  argv?: string[]
  /** Whether every window agrees to end. */
  mayClose?: () => boolean
  /** Ends what the program started. */
  shutDown?: () => Promise<void>
}

/** The part of `App` that every machine has. */
export type CommonApp = Omit<App, 'runtimeVersion' | 'appendSwitch' | 'setBadge' | 'setLauncherCount'>

export function createApp({
  version,
  argv = process.argv,
  mayClose = () => true,
  shutDown = async () => {},
}: AppOptions): CommonApp {
  const events = new Events<{ beforeQuit: [event: PreventableEvent] }>()
  const ends: (() => Promise<unknown>)[] = []
  let ending: Promise<unknown> | undefined

  const app: CommonApp = {
    version,
    exePath: process.execPath,
    path: (kind) => (kind === 'userData' ? userDataFolder(argv) : desktopFolder(kind)),
    switchValue: (name) => switchValue(argv, name),
    claimInstance: (onSecondStart) => claimInstance(app.path('userData'), { argv, cwd: process.cwd() }, onSecondStart),
    // Only registers the start, so the caller still has to end the program. `argv.slice(1)` leaves
    // out the executable, which `spawn` takes apart from the arguments.
    relaunch({ path = process.execPath, args = [...process.execArgv, ...argv.slice(1)] } = {}) {
      // Only then are the profile and the instance free for the next one.
      process.once('exit', () => spawn(path, args, { detached: true, stdio: 'ignore' }).unref())
    },
    quit() {
      const event = createPreventableEvent()
      events.emit('beforeQuit', event)
      if (!event.defaultPrevented && mayClose()) void app.exit()
    },
    async exit(code = 0) {
      // A second call waits for the same promise, so nothing is ended twice. A step that throws or
      // rejects does not hold up the exit.
      ending ??= Promise.allSettled([shutDown, ...ends].map((end) => Promise.try(end)))
      await ending
      process.exit(code)
    },
    onExit: (end) => void ends.push(end),
    onBeforeQuit: (listener) => events.on('beforeQuit', listener),
  }
  return app
}
