import { existsSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The value of `--NAME=VALUE` or `--NAME VALUE`; '' when it is absent. */
export function switchValue(argv: readonly string[], name: string): string {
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
