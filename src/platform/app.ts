import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { createPreventableEvent, Events } from './events.ts'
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

  const app: CommonApp = {
    version,
    exePath: process.execPath,
    path: (kind) => (kind === 'userData' ? userDataFolder(argv) : desktopFolder(kind)),
    switchValue: (name) => switchValue(argv, name),
    claimInstance: (onSecondStart) => claimInstance(app.path('userData'), { argv, cwd: process.cwd() }, onSecondStart),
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
      await shutDown()
      process.exit(code)
    },
    onBeforeQuit: (listener) => events.on('beforeQuit', listener),
  }
  return app
}

function switchValue(argv: readonly string[], name: string): string {
  const at = argv.findIndex((each) => each === `--${name}` || each.startsWith(`--${name}=`))
  const found = argv[at]
  if (found === undefined) return ''
  if (found.includes('=')) return found.slice(found.indexOf('=') + 1)
  const next = argv[at + 1] ?? ''
  return next.startsWith('--') ? '' : next
}

/** Every profile runs with a folder of its own. */
export function userDataFolder(argv: readonly string[] = process.argv): string {
  const chosen = switchValue(argv, 'user-data-dir')
  return chosen ? resolve(chosen) : join(desktopFolder('appData'), 'Orvane')
}

function desktopFolder(kind: 'appData' | 'downloads', env = process.env, home = homedir()): string {
  if (kind === 'downloads')
    return (process.platform === 'linux' && linuxDownloads(env, home)) || join(home, 'Downloads')
  if (process.platform === 'darwin') return join(home, 'Library/Application Support')
  if (process.platform === 'win32') return env.APPDATA ?? join(home, 'AppData/Roaming')
  return env.XDG_CONFIG_HOME || join(home, '.config')
}

/** Linux desktops translate the folder's name and say where it is in a small shell file. */
function linuxDownloads(env: NodeJS.ProcessEnv, home: string): string | null {
  const file = join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs')
  if (!existsSync(file)) return null
  const value = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(file, 'utf8'))?.[1]
  return value?.replace(/^\$HOME/, home) ?? null
}
