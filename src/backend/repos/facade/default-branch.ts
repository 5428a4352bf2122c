import { rejectOnAbort, throwIfCancelled } from '#common/async/cancellation.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { splitByRemoteNames } from '#backend/git/records/branch.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { runGit } from './run-git.ts'

export interface DefaultBranchOptions {
  /** Asked in preference to the current branch's own remote. */
  remote?: string
  /** Answers `origin/main` in place of `main`. */
  preserveRemote?: boolean
  /** For asking the remote itself. */
  remoteTimeoutMs?: number
  /** For the whole answer. */
  scopeTimeoutMs?: number
}

type BaseRef = { ref: string; remote: string; name?: undefined } | { ref: string; name: string; remote?: undefined }

/** Longer than a view would like to wait: whoever gets no answer can go on with nothing. */
const defaultCeilingMs = 15_000
const defaultRemoteTimeoutMs = 1000
const conventionalNames = ['main', 'master']

/** Undefined where there is none. Raises git's failure, and takes no longer than its ceiling. */
export async function getDefaultBranch(
  lib: GitLibrary,
  repo: RepositoryHandle,
  logger: ScopedLogger,
  options: DefaultBranchOptions = {},
): Promise<string | undefined> {
  const ceiling = new AbortController()
  const timer = setTimeout(() => ceiling.abort(), options.scopeTimeoutMs ?? defaultCeilingMs).unref()
  try {
    return await rejectOnAbort(readDefaultBranch(lib, repo, options, ceiling.signal), ceiling.signal)
  } catch (err) {
    if (!ceiling.signal.aborted) throw err
    logger.warn('getDefaultBranch aborted by internal ceiling', { repoPath: repo.path, reason: 'timeout' })
    throw commandFailed('Finding the default branch of this repository took too long. Try again.')
  } finally {
    clearTimeout(timer)
  }
}

async function readDefaultBranch(
  lib: GitLibrary,
  repo: RepositoryHandle,
  options: DefaultBranchOptions,
  signal: AbortSignal,
) {
  const ofRemote = await readRemoteDefaultBranch(
    repo,
    { ...options, skipUpstream: options.remote !== undefined },
    signal,
  )
  if (ofRemote) return ofRemote

  // Not what the current branch is based on: that may be any other branch.
  const base = await findBaseRef(repo, undefined, signal)
  if (base?.remote) {
    const { ref, remote } = base
    const listed = shortRefName(ref).slice(remote.length + 1)
    const name = listed === 'HEAD' ? await readRemoteHeadName(lib, repo.path, { remote, ref, signal }) : listed
    if (name) return chooseForm(repo, `${remote}/${name}`, remote, options, signal)
  }
  for (const name of await defaultNamesOf(repo)) if (await resolves(repo, `refs/heads/${name}`, signal)) return name
  return undefined
}

const resolves = async (repo: RepositoryHandle, ref: string, signal: AbortSignal | undefined) =>
  Boolean(await repo.refs.validateReference(ref, {}, signal))

async function defaultNamesOf(repo: RepositoryHandle): Promise<string[]> {
  const configured = await repo.config.getConfig('init.defaultBranch')
  return [...new Set([...(configured ? [configured] : []), ...conventionalNames])]
}

interface RemoteChoice extends DefaultBranchOptions {
  /** The current one by default. */
  branch?: string
  skipUpstream?: boolean
}

async function findRemoteOfBranch(
  repo: RepositoryHandle,
  { branch, skipUpstream, remote }: RemoteChoice,
  signal: AbortSignal,
) {
  const found = skipUpstream ? undefined : (await repo.branches.getBranch(branch, {}, signal))?.upstream
  const upstream = found?.local ? undefined : found
  if (upstream?.remote) return upstream.remote
  const names = await repo.branches.getPreferredRemotes(signal)
  return (
    (upstream && splitByRemoteNames(upstream.name, names)?.remote) ?? names.find((name) => name === remote) ?? names[0]
  )
}

async function readRemoteDefaultBranch(
  repo: RepositoryHandle,
  choice: RemoteChoice,
  signal: AbortSignal,
): Promise<string | undefined> {
  const remote = await findRemoteOfBranch(repo, choice, signal)
  if (!remote) return undefined
  const limited = AbortSignal.any([signal, AbortSignal.timeout(choice.remoteTimeoutMs ?? defaultRemoteTimeoutMs)])
  // A slow remote goes on with its answer, which the next caller gets at once. Else each would ask it anew, in vain.
  const name = await rejectOnAbort(repo.branches.getDefaultBranchName(remote), limited).catch(() => undefined)
  throwIfCancelled(signal)
  return name && chooseForm(repo, name.replace(/^remotes\//, ''), remote, choice, signal)
}

/** The local branch of that name where there is one, unless the remote's is wanted. */
async function chooseForm(
  repo: RepositoryHandle,
  qualified: string,
  remote: string,
  { preserveRemote }: DefaultBranchOptions,
  signal: AbortSignal,
) {
  const local = qualified.slice(remote.length + 1)
  if (!preserveRemote && (await resolves(repo, `refs/heads/${local}`, signal))) return local
  return (await resolves(repo, qualified, signal)) ? qualified : undefined
}

/** The base that is stored for the branch, else a remote's branch of a default name, else a remote's `HEAD`. */
export async function findBaseRef(
  repo: RepositoryHandle,
  branch: string | undefined,
  signal?: AbortSignal,
): Promise<BaseRef | undefined> {
  const remotes = await repo.branches.getPreferredRemotes(signal)

  async function lookUp(name: string | undefined, allowsLocal: boolean): Promise<BaseRef | undefined> {
    if (!name || name.startsWith('-')) return undefined
    const named = splitByRemoteNames(name, remotes)
    for (const remote of named ? [named.remote] : remotes) {
      const ref = `refs/remotes/${remote}/${named?.name ?? name}`
      if (await resolves(repo, ref, signal)) return { ref, remote }
    }
    if (
      named ||
      !allowsLocal ||
      name === branch ||
      name === `refs/heads/${branch}` ||
      !(await resolves(repo, name, signal))
    )
      return undefined
    const remote = name.startsWith('refs/remotes/') && splitByRemoteNames(shortRefName(name), remotes)?.remote
    return remote ? { ref: name, remote } : { ref: name, name: name.replace(/^refs\/heads\//, '') }
  }

  let base = branch ? await lookUp(await repo.config.getQmConfig(`branch.${branch}.qm-merge-base`), true) : undefined
  for (const name of [...(await defaultNamesOf(repo)), 'HEAD']) base ??= await lookUp(name, false)
  return base
}

/** The branch that `refs/remotes/<remote>/HEAD` names. */
export async function readRemoteHeadName(
  lib: GitLibrary,
  repoPath: string,
  { name, remote, ref, signal }: { name?: string; remote: string; ref: string; signal?: AbortSignal },
): Promise<string | undefined> {
  const prefix = `refs/remotes/${remote}/`
  if ((!name || name === 'HEAD') && ref === `${prefix}HEAD`) {
    const { stdout } = await runGit(lib, repoPath, ['symbolic-ref', ref], { signal, errors: 'ignore' })
    name = stdout.startsWith(prefix) ? stdout.slice(prefix.length).trim() : undefined
  }
  return name && name !== 'HEAD' ? name : undefined
}
