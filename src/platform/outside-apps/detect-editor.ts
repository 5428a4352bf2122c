/*
 * Decides whether one editor is present on a machine and answers with the way to start it, or with
 * null. A definition with a protocol is judged by its scheme alone. For the others the search goes
 * from commands on the search path to the applications of macOS, the program paths of Windows, and
 * last the Windows folders that WSL sees. The first hit ends the search.
 */
import { existsSync, globSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { InstalledEditor } from '#contract/requests/host.ts'
import { executablesOnPath } from '#backend/git/process/spawn-command.ts'
import { isProgram } from '../find-program.ts'
import type { EditorDefinition, EditorId } from './editor-table.ts'
import type { Machine } from './machine.ts'

/** An editor of this machine, and how it is started. */
export type DetectedEditor = InstalledEditor & { id: EditorId } & (
    | { launch: 'command'; command: string; /** A program of Windows, started from inside WSL. */ viaWindows: boolean }
    | { launch: 'mac-open'; appName: string }
    | { launch: 'win-path'; exePath: string }
    | { launch: 'protocol'; protocolUrl: string }
  )

export async function detectEditor(definition: EditorDefinition, machine: Machine): Promise<DetectedEditor | null> {
  const { id, name, protocol, macApps = [], winPaths = [], wslLaunchers = [] } = definition
  const { platform, env, wsl } = machine
  if (protocol) {
    const isHandled = await machine.handlesScheme(protocol.slice(0, protocol.indexOf(':')))
    return isHandled ? { id, name, launch: 'protocol', protocolUrl: protocol } : null
  }

  const command = findCommand(definition, machine)
  if (command) {
    const viaWindows = wslLaunchers.length > 0 && (wsl?.isWindowsProgram(command) ?? false)
    return { id, name, launch: 'command', command, viaWindows }
  }
  if (platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')]
    const appName = macApps.find((app) => folders.some((folder) => existsSync(join(folder, `${app}.app`))))
    if (appName) return { id, name, launch: 'mac-open', appName }
  }
  if (platform === 'win32') {
    const exePath = winPaths.map((path) => findWindowsProgram(path, env)).find((path) => path !== undefined)
    if (exePath) return { id, name, launch: 'win-path', exePath }
  }
  if (wsl && wslLaunchers.length > 0) {
    const folders = await wsl.appFolders()
    const found = wslLaunchers.flatMap((path) => folders.map((folder) => join(folder, path))).find(existsSync)
    if (found) return { id, name, launch: 'command', command: found, viaWindows: true }
  }
  return null
}

function findCommand({ commands = [], pathShimMarker }: EditorDefinition, { platform, env }: Machine) {
  // On Windows `code` is tried as `code.exe`, `code.cmd` and `code.bat` in turn; elsewhere the
  // bare name is the file.
  const endings = platform === 'win32' ? ['.exe', '.cmd', '.bat'] : ['']
  for (const command of commands) {
    if (command.includes('/')) {
      if (isProgram(command)) return command
      continue
    }
    for (const ending of endings) {
      // The marker is tested on the file behind any links, and a match that fails it is passed
      // over, so a later one on the search path can still be found.
      const found = executablesOnPath(command + ending, { platform, env }).find(
        (path) => !pathShimMarker || pathShimMarker.test(realpathSync(path)),
      )
      if (found) return found
    }
  }
  return undefined
}

/** The program that a template with a star finds; of several versions, the last one. */
function findWindowsProgram(template: string, env: NodeJS.ProcessEnv): string | undefined {
  const path = template.replace(/%(\w+)%/g, (_name, name: string) => env[name] ?? '')
  if (!path.includes('*')) return existsSync(path) ? path : undefined
  // Glob patterns take a backslash as an escape, hence the forward slashes. The numeric order puts
  // `2024.10` after `2024.9`, where plain text order would not. Without a match the answer is
  // undefined.
  return globSync(path.replaceAll('\\', '/'))
    .toSorted((one, other) => one.localeCompare(other, 'en', { numeric: true }))
    .at(-1)
}
