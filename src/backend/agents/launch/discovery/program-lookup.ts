import { existsSync, realpathSync } from 'node:fs'
import { delimiter, dirname, isAbsolute, join } from 'node:path'
import { isProgram } from '#platform/find-program.ts'
import type { AgentAdapter, AgentAdapterId, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { isOnWindowsDrive } from '#backend/storage/tables/location-keys.ts'
import { AgentNotInstalledError } from '../launch-errors.ts'
import { resolveCmdShim } from './cmd-shim.ts'
import { fileIdentity, isFile } from './file-identity.ts'
import { knownInstallFolders, nvmFolders } from './install-folders.ts'
import type { LoginShell } from './login-shell.ts'

/**
 * Identifies the present file of an agent's program. What was learned of a program holds only for the stamp that it was
 * learned with.
 */
export interface BinaryStamp {
  path: string | null
  identity: string
}

export const noBinaryStamp: BinaryStamp = { path: null, identity: '' }

export const isSameStamp = (a: BinaryStamp, b: BinaryStamp) => a.path === b.path && a.identity === b.identity

export interface ResolvedProgram {
  path: string
  /**
   * The file by which a person starts the program. On Windows this is mostly a command file, and `path` is what that
   * one runs.
   */
  launcher: string
  /** Variables that are added to the inherited environment when the program runs. */
  env: Environment
  /** Present for a copy that belongs to a desktop application. */
  applicationCopy?: { version: string | null }
}

/** Finds the programs of agents. It looks anew each time, so what was just installed is found. */
export interface AgentPrograms {
  /** The agent's program; null when there is none. Fails when the user chose a program that isn't there. */
  resolve(adapter: AgentAdapter): ResolvedProgram | null
  isInstalled(adapter: AgentAdapter): boolean
  /**
   * When the agent's program was last there, in milliseconds. `-Infinity` for one that this run never found where it is
   * looked for now.
   */
  lastFoundAt(adapter: AgentAdapter): number
  stamp(adapter: AgentAdapter): BinaryStamp
  /** The path of a program, by its name or an absolute path; null when there is no such file. */
  find(command: string): string | null
  /** Where programs are looked for. */
  searchedFolders(): string[]
  /**
   * Resolves once the login shell has told where programs are, however slow it is, or has failed. Until then a program
   * may seem to be missing, and agents would run without what the person exports.
   */
  ready(): Promise<void>
  /** Like `ready`, but for callers that must not wait long. */
  soon(): Promise<void>
  /** Asks the login shell again. */
  refresh(): Promise<void>
}

export interface AgentProgramsOptions {
  loginShell: Pick<LoginShell, 'captureLoginShellPath' | 'searchPath' | 'settled'>
  /** The program that is chosen in the settings. */
  chosenPath?: (adapterId: AgentAdapterId) => string | null
  env?: NodeJS.ProcessEnv
  installFolders?: () => readonly string[]
}

export function createAgentPrograms({
  loginShell,
  chosenPath = () => null,
  env = process.env,
  installFolders = () => [...knownInstallFolders({ env }), ...nvmFolders({ env })],
}: AgentProgramsOptions): AgentPrograms {
  const searchPath = () => [...new Set([...loginShell.searchPath(), ...pathEntries(env)])]
  // In WSL the search path also leads to the programs of Windows. An agent from there would run in Windows.
  const isOfWindows = (folder: string) => isOnWindowsDrive(folder, 'linux', env)
  // A relative folder would be looked up in whatever folder we are in.
  const searchedFolders = () =>
    [...new Set([...searchPath(), ...installFolders()])].filter((folder) => isAbsolute(folder) && !isOfWindows(folder))

  function find(command: string): string | null {
    if (isAbsolute(command)) return withEndings(command).find(isFile) ?? null
    if (/[\\/]/.test(command)) return null
    return (
      searchedFolders()
        .flatMap((folder) => withEndings(join(folder, command)))
        .find(isProgram) ?? null
    )
  }

  const chosenFor = (adapter: AgentAdapter) => adapter.resolveUserBinaryPath?.() ?? chosenPath(adapter.id)

  function findFor(adapter: AgentAdapter): Pick<ResolvedProgram, 'path' | 'applicationCopy'> | null {
    const chosen = chosenFor(adapter)
    if (chosen) {
      const path = find(chosen)
      if (path) return { path }
      throw new AgentNotInstalledError(
        adapter.id,
        adapter.name,
        `The program chosen for ${adapter.name} is missing: ${chosen}. Choose another one in Settings > Agents.`,
      )
    }
    const path = find(adapter.pathBinaryName ?? adapter.command)
    if (path) return { path }
    const copy = adapter.applicationCopies?.()[0]
    return copy ? { path: copy.path, applicationCopy: { version: copy.version } } : null
  }

  const lastFound = new Map<AgentAdapterId, { chosen: string | null; at: number }>()
  function resolve(adapter: AgentAdapter): ResolvedProgram | null {
    const found = findFor(adapter)
    if (!found) return null
    lastFound.set(adapter.id, { chosen: chosenFor(adapter), at: Date.now() })
    const script = resolveCmdShim(found.path) ?? found.path
    const path = (adapter.nativeBinary && nativeProgram(adapter, script)) ?? script
    // A script is run by the interpreter beside it, which nobody put on the search path.
    const folder = dirname(found.path)
    const folders = searchPath()
    return {
      ...found,
      launcher: found.path,
      path,
      env: folders.includes(folder) ? {} : { PATH: joinPath([folder, ...folders]) },
    }
  }

  function resolvedPath(adapter: AgentAdapter): string | null {
    try {
      return resolve(adapter)?.path ?? null
    } catch (err) {
      if (err instanceof AgentNotInstalledError) return null
      throw err
    }
  }

  return {
    resolve,
    lastFoundAt(adapter) {
      const last = lastFound.get(adapter.id)
      return last && last.chosen === chosenFor(adapter) ? last.at : -Infinity
    },
    find,
    searchedFolders,
    isInstalled: (adapter) => adapter.checkInstalled?.() ?? resolvedPath(adapter) !== null,
    stamp(adapter) {
      const path = resolvedPath(adapter)
      const identity = path === null ? null : fileIdentity(path)
      return identity === null ? noBinaryStamp : { path, identity }
    },
    async ready() {
      await loginShell.captureLoginShellPath()
      await loginShell.settled()
    },
    async soon() {
      await loginShell.captureLoginShellPath()
    },
    async refresh() {
      await loginShell.captureLoginShellPath({ again: true })
    },
  }
}

export const joinPath = (folders: readonly string[]) => [...new Set(folders)].join(delimiter)
export const pathEntries = (env: NodeJS.ProcessEnv) => (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean)

/** The paths to try for a program. Windows finds `agent.exe` by the name `agent`. */
const withEndings = (path: string) =>
  process.platform !== 'win32' || /\.(exe|com|cmd|bat)$/i.test(path)
    ? [path]
    : ['.exe', '.com', '.cmd', '.bat'].map((ending) => path + ending)

/** The program behind the launcher script of an installed package. */
function nativeProgram(adapter: AgentAdapter, script: string): string | undefined {
  const entry = realpathSync(script)
  let root = dirname(entry)
  while (!existsSync(join(root, 'package.json'))) {
    if (root === dirname(root)) return undefined
    root = dirname(root)
  }
  return adapter.nativeBinary?.({ entry, root })?.find(isProgram)
}
