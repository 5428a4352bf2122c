import { posix, win32 } from 'node:path'

const channels = ['', '-insiders', '-alpha']

/**
 * The places where the `qm` command-line tool may be installed, by release channel: released, insiders, alpha.
 * @uncalled
 */
export function qmToolCandidates(env: NodeJS.ProcessEnv, baseFolder: string, platform: NodeJS.Platform): string[] {
  const isWindows = platform === 'win32'
  const { resolve } = isWindows ? win32 : posix
  const folder = userDataFolder(env, platform)
  if (!folder) return []
  return channels.map((channel) =>
    resolve(baseFolder, folder, 'QuillmereCLI', `qm${channel}${isWindows ? '.exe' : ''}`),
  )
}

/** Where programs of the platform keep what is theirs. */
export function userDataFolder(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string | undefined {
  const { join } = platform === 'win32' ? win32 : posix
  if (env.XDG_DATA_HOME) return env.XDG_DATA_HOME
  const windowsHome = env.USERPROFILE || (env.HOMEDRIVE && env.HOMEPATH && env.HOMEDRIVE + env.HOMEPATH)
  const home = env.HOME || (platform === 'win32' ? windowsHome : undefined)
  if (!home) return undefined
  switch (platform) {
    case 'darwin':
      return join(home, 'Library/Application Support')
    case 'linux':
      return join(home, '.local/share')
    case 'win32':
      return env.LOCALAPPDATA || join(home, 'AppData/Local')
    default:
      return undefined
  }
}
