import { readFileSync } from 'node:fs'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import { parseWslDriveMounts } from '#backend/foundation/files/wsl-paths.ts'
import { runDesktopScript } from '../desktop/desktop-script.ts'

/** What decides where editors are found, and how they are started. */
export interface Machine {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  /** Whether the desktop has a program for the addresses of a scheme. */
  handlesScheme: (scheme: string) => Promise<boolean>
  /** Set when this is a Linux inside Windows. */
  wsl: WslMachine | null
}

export interface WslMachine {
  distro: string | undefined
  isWindowsProgram: (path: string) => boolean
  appFolders: () => Promise<string[]>
  /** Answers nothing for a path that Windows can't reach. */
  toWindowsPath: (path: string) => Promise<string | undefined>
}

export function readMachine(): Machine {
  const { platform, env } = process
  const isWsl = platform === 'linux' && env.WSL_DISTRO_NAME !== undefined
  return { platform, env, handlesScheme, wsl: isWsl ? createWslMachine(env.WSL_DISTRO_NAME || undefined) : null }
}

async function handlesScheme(scheme: string): Promise<boolean> {
  if (process.platform === 'darwin') {
    const script = `ObjC.import('AppKit')
  const address = $.NSURL.URLWithString(input + '://')
  return JSON.stringify(!$.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL(address).isNil())`
    return (await runDesktopScript(script, scheme)).stdout.trim() === 'true'
  }
  if (process.platform === 'win32') {
    const query = ['query', `HKCR\\${scheme}`, '/v', 'URL Protocol']
    return (await runExecFile(windowsSystemProgram('reg.exe'), query, 5_000)).exitCode === 0
  }
  const query = ['query', 'default', `x-scheme-handler/${scheme}`]
  return (await runExecFile('xdg-mime', query, 5_000)).stdout.trim() !== ''
}

const wslpath = async (form: '-u' | '-w', path: string) => {
  const { exitCode, stdout } = await runExecFile('wslpath', [form, path], 5_000)
  return exitCode === 0 ? stdout.trim() : ''
}

function createWslMachine(distro: string | undefined): WslMachine {
  const mounts = parseWslDriveMounts(readFileSync('/proc/mounts', 'utf8')).values().toArray()
  let folders: Promise<string[]> | undefined
  return {
    distro,
    isWindowsProgram: (path) => mounts.some((mount) => path.startsWith(`${mount}/`)),
    appFolders: () => (folders ??= windowsAppFoldersFromWsl()),
    toWindowsPath: async (path) => (await wslpath('-w', path)) || undefined,
  }
}

/** Where Windows keeps a person's programs and everybody's, as WSL sees it. */
async function windowsAppFoldersFromWsl(): Promise<string[]> {
  const powerShell = await wslpath('-u', String.raw`C:\Windows\System32\WindowsPowerShell\v1.0\powershell.exe`)
  if (!powerShell) return []
  const script = "[Console]::OutputEncoding = [Text.Encoding]::UTF8; $env:LOCALAPPDATA + '*' + $env:ProgramFiles"
  const { stdout } = await runExecFile(powerShell, ['-NoProfile', '-NonInteractive', '-Command', script], 20_000, {
    // From a folder that Windows can't be in, it would begin with a warning.
    cwd: powerShell.slice(0, powerShell.lastIndexOf('/')),
  })
  const answer = stdout
    .replaceAll('\r', '')
    .split('\n')
    .findLast((line) => line.trim() !== '')
  const paths = (answer ?? '').split('*').filter(Boolean)
  return (await Promise.all(paths.map((path) => wslpath('-u', path)))).filter(Boolean)
}
