import { existsSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

/** The program that runs scripts for agents: the runtime that runs Orvane itself. */
export interface ScriptHost {
  command: string
  /** A module that is loaded before each script. */
  startUpModule?: string
}

interface ScriptHostOptions {
  executable?: string
  platform?: NodeJS.Platform
  folder?: string
  pid?: number
}

let removesOnExit = false

/**
 * How to run scripts for agents. On macOS, a process of an application's own executable counts as another window of it
 * and gets a place in the Dock, but not under a link outside of the application. The start-up module makes the script's
 * own children take that link as well.
 */
export function scriptHost({
  executable = process.execPath,
  platform = process.platform,
  folder = tmpdir(),
  pid = process.pid,
}: ScriptHostOptions = {}): ScriptHost {
  if (platform !== 'darwin' || !executable.includes('.app/')) return { command: executable }
  const link = join(folder, `qm-node-${pid}`)
  const startUpModule = join(folder, `qm-node-preload-${pid}.mjs`)
  const files = [link, startUpModule]
  const areThere = () => files.every((file) => existsSync(file))
  const remove = () => files.forEach((file) => rmSync(file, { force: true }))
  try {
    if (!areThere()) {
      remove()
      symlinkSync(executable, link)
      // Never through a link that somebody else put there.
      writeFileSync(startUpModule, `process.execPath = ${JSON.stringify(link)}\n`, { flag: 'wx', mode: 0o600 })
      if (!areThere()) throw new Error('node link artifacts missing after (re)create')
    }
  } catch {
    remove()
    return { command: executable }
  }
  if (!removesOnExit) process.once('exit', remove)
  removesOnExit = true
  return { command: link, startUpModule }
}

export const scriptHostExecutable = (options?: ScriptHostOptions) => scriptHost(options).command

/** The options variable with the start-up module after what it holds already. */
export function optionsWithStartUpModule(startUpModule: string, options = ''): string {
  return [options, `--import=${pathToFileURL(startUpModule).href}`].filter(Boolean).join(' ')
}
