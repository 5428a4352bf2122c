import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** What may hold switches. An address that the desktop hands over stands behind `--`, whatever a stranger wrote in it. */
export function switchesOf(argv: readonly string[]): readonly string[] {
  const end = argv.indexOf('--')
  return end < 0 ? argv : argv.slice(0, end)
}

/** The value of `--NAME=VALUE` or `--NAME VALUE`; '' when it is absent. */
export function switchValue(argv: readonly string[], name: string): string {
  const switches = switchesOf(argv)
  const at = switches.findIndex((each) => each === `--${name}` || each.startsWith(`--${name}=`))
  const found = switches[at]
  if (found === undefined) return ''
  if (found.includes('=')) return found.slice(found.indexOf('=') + 1)
  const next = switches[at + 1] ?? ''
  return next.startsWith('--') ? '' : next
}

/** Every profile runs with a folder of its own. */
export function userDataFolder(argv: readonly string[] = process.argv): string {
  const chosen = switchValue(argv, 'user-data-dir')
  return chosen ? resolve(chosen) : join(desktopFolder('appData'), 'Orvane')
}

export function desktopFolder(kind: 'appData' | 'downloads', env = process.env, home = homedir()): string {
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
