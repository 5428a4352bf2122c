// oxlint-disable-next-line no-restricted-imports -- the file is our own cache
import { readFile, realpath, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { z } from 'zod'
import { once } from '#common/collections/once.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { startLogScope } from '#backend/foundation/logging/log-scope.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { InvalidGitConfigError, RunError, UnableToFindGitError } from './errors.ts'
import { Exec, type ExecOptions } from './exec.ts'
import { executablesOnPath, resolveExecutable } from './spawn-command.ts'

export interface GitLocation {
  path: string
  /** Without the leading "git version ". */
  version: string
}

export type GitLocator = () => Promise<GitLocation>

/** Without the developer tools, running it opens a dialog that offers to install them. */
const appleStub = '/usr/bin/git'
const probeOptions = { timeout: 30_000, quiet: true }

export async function findSpecificGit(path: string, options?: ExecOptions): Promise<GitLocation> {
  using scope = startLogScope(`findSpecificGit(path=${path})`, { onlyExit: true }, { scopeLabel: 'GIT' })
  const program = options?.spawn ? path : resolveExecutable(path || 'git')
  try {
    // The system would look for a bare name in the current folder too.
    if (!options?.spawn && !/[\\/]/.test(program)) throw new UnableToFindGitError()
    const output = await Exec.run(program, ['--version'], 'utf8', { ...probeOptions, ...options })
    const version = output
      .trim()
      .replace(/^git version /, '')
      .trim()
    scope?.addExitInfo(`Found git v${version} in ${program}`)
    return { path: program, version }
  } catch (err) {
    scope?.addExitInfo(`Unable to find git: ${errorMessage(err)}`)
    throw err instanceof Error && /bad config/i.test(err.message) ? new InvalidGitConfigError(err) : err
  }
}

function throwAsNotFound(err: unknown): never {
  throw err instanceof InvalidGitConfigError || err instanceof UnableToFindGitError
    ? err
    : new UnableToFindGitError(err)
}

/** The first in the list that works. */
async function findFirstGit(paths: readonly string[]): Promise<GitLocation> {
  const probes = await Promise.allSettled(paths.map((path) => findSpecificGit(path)))
  const found = probes.find((probe) => probe.status === 'fulfilled')
  if (!found) throw new UnableToFindGitError()
  return found.value
}

async function hasDeveloperTools(): Promise<boolean> {
  const failure = await Exec.run('xcode-select', ['-p'], 'utf8', probeOptions).catch((err: unknown) => err)
  return !(failure instanceof RunError && failure.code === 2)
}

async function searchPlatform(): Promise<GitLocation> {
  if (process.platform === 'darwin') {
    const path = (await Exec.run('which', ['git'], 'utf8', probeOptions)).trim()
    if (path === appleStub && !(await hasDeveloperTools())) throw new UnableToFindGitError()
    return findSpecificGit(path)
  }
  if (process.platform !== 'win32') return findFirstGit(['/usr/bin/git', '/usr/local/bin/git'])
  const { ProgramW6432, ProgramFiles, LOCALAPPDATA, 'ProgramFiles(x86)': x86 } = process.env
  const folders = [ProgramW6432, ProgramFiles, x86, LOCALAPPDATA && join(LOCALAPPDATA, 'Programs')]
  return findFirstGit(folders.flatMap((folder) => (folder ? [join(folder, 'Git', 'cmd', 'git.exe')] : [])))
}

export async function findGitPath(paths?: string | readonly string[], search = true): Promise<GitLocation> {
  try {
    return await (typeof paths === 'object' ? findFirstGit(paths) : findSpecificGit(paths ?? 'git'))
  } catch (err) {
    // Every other git would stumble over the same configuration.
    if (!search || err instanceof InvalidGitConfigError) throwAsNotFound(err)
    return searchPlatform().catch(throwAsNotFound)
  }
}

export interface GitLocatorOptions {
  /** Remembers the answer between starts, for as long as the executable is unchanged. */
  cacheFile: string
  /** Settles when the search path is that of the person's shell. A start from an icon has only the system's. */
  whenPathKnown: () => Promise<unknown>
  logger?: ScopedLogger
  platform?: NodeJS.Platform
  gitsOnPath?: () => readonly string[]
  hasAppleGit?: () => Promise<boolean>
  locate?: (candidate: string) => Promise<GitLocation>
  findOnPath?: () => Promise<string>
}

/**
 * Looks once, and again when the search path is known: the system's git may be too old for repositories that the person's own
 * has made. Until then, that of the last start serves. `settled` answers the write of the cache file.
 */
export function createGitLocator(options: GitLocatorOptions): GitLocator & { settled(): Promise<void> } {
  const { cacheFile, whenPathKnown, logger, platform = process.platform, hasAppleGit = hasDeveloperTools } = options
  const isMac = platform === 'darwin'
  const {
    gitsOnPath = () => executablesOnPath('git').toArray(),
    locate = (candidate) => (isMac ? findGitPath(candidate, false) : findGitPath()),
    findOnPath = async () => {
      if (!isMac) return resolveExecutable('git')
      for (const path of gitsOnPath()) if (path !== appleStub || (await hasAppleGit())) return path
      return 'git'
    },
  } = options
  let lookup: Promise<GitLocation> | undefined
  let written = Promise.resolve()

  async function lookUp(): Promise<GitLocation> {
    let isPathKnown = false
    const pathKnown = whenPathKnown().then(() => void (isPathKnown = true))
    const cached = await readLocationCache(cacheFile)
    if (isPathKnown) return lookOnPath(cached)
    const lookAgain = async () => {
      const found = await lookOnPath(await readLocationCache(cacheFile))
      lookup = Promise.resolve(found)
    }
    pathKnown.then(lookAgain).catch((err: unknown) => logger?.debug('the first git stays', { err }))
    return cached ?? lookOnPath(undefined)
  }

  async function lookOnPath(cached: GitLocation | undefined): Promise<GitLocation> {
    const candidate = await findOnPath().catch(() => 'git')
    if (cached && (!isAbsolute(candidate) || candidate === cached.path)) return cached
    if (isMac && !isAbsolute(candidate)) throw new UnableToFindGitError()
    const location = await locate(candidate)
    if (isAbsolute(location.path) && !(isMac && location.path === appleStub)) {
      written = written.then(() => remember(location))
    }
    return location
  }

  async function remember({ path, version }: GitLocation): Promise<void> {
    const temporary = `${cacheFile}.${process.pid}.tmp`
    try {
      // A version manager's launcher stays the same while the git behind it changes.
      if (!(platform === 'win32' ? /^git\.exe$/i : /^git$/).test(basename(await realpath(path)))) return
      await writeFile(temporary, JSON.stringify({ v: 1, path, version, ...(await readIdentity(path)) }))
      await rename(temporary, cacheFile)
    } catch (err) {
      await rm(temporary, { force: true }).catch(() => {})
      logger?.debug('could not write the git location cache', { cacheFile, err })
    }
  }

  return Object.assign(() => (lookup ??= lookUp()), { settled: () => written })
}

/** For a git that only the person's login shell knows of, which takes its time to answer. */
export function withShellFallback(locator: GitLocator, getEnvironment: () => Promise<NodeJS.ProcessEnv>): GitLocator {
  const search = once(async () => {
    const name = process.platform === 'win32' ? 'git.exe' : 'git'
    const paths = executablesOnPath(name, { env: await getEnvironment() })
    return findFirstGit(paths.filter((path) => path !== appleStub).toArray())
  })
  return () =>
    locator().catch((err: unknown) => {
      if (!(err instanceof UnableToFindGitError)) throw err
      return search()
    })
}

/** As texts, since the numbers are too large for JSON to give them back exactly. */
async function readIdentity(path: string) {
  const { size, mtimeNs, ino } = await stat(path, { bigint: true })
  return { size: String(size), mtimeNs: String(mtimeNs), ino: String(ino) }
}

const text = z.string()
const cacheEntry = z.object({ v: z.literal(1), path: text, version: text, size: text, mtimeNs: text, ino: text })

async function readLocationCache(cacheFile: string): Promise<GitLocation | undefined> {
  try {
    const { path, version, size, mtimeNs, ino } = cacheEntry.parse(JSON.parse(await readFile(cacheFile, 'utf8')))
    const now = await readIdentity(path)
    return now.size === size && now.mtimeNs === mtimeNs && now.ino === ino ? { path, version } : undefined
  } catch {
    return undefined
  }
}
