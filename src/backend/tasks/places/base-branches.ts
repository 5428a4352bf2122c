import { basename } from 'node:path'
import { withTimeout } from '#common/async/cancellation.ts'
import type { BranchRecord } from '#common/git/branch-record.ts'
import { refreshBudgetMs, type FetchIntent } from '#common/git/network.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { BaseFetchOutcome, RepoConfig } from '#common/tasks/repo-config.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { GitCommandError } from '#backend/repos/errors/git-command-error.ts'
import { awaitLaunchFetch } from '#backend/repos/network/launch-fetch.ts'
import { reportRefusedFetch } from '#backend/repos/network/refused-fetch.ts'
import { placeRefusal, type PlaceContext } from './place-context.ts'

type FetchKind = BaseFetchOutcome['kind']

/** Names that a new branch must not have. With the name of a remote's branch, a push would overwrite that. */
export const takenBranchNames = (branches: readonly BranchRecord[]): string[] =>
  branches.map(({ name, nameWithoutRemote }) => nameWithoutRemote ?? name)

/**
 * The local branch that is meant by a name, which may be that of a local branch, that of a remote's branch, or that of
 * a branch which exists only on a remote.
 */
export function resolveRequestedBranch(branches: readonly BranchRecord[], requested: string) {
  const findLocal = (wanted: string) => branches.find(({ name, remote }) => !remote && name === wanted)
  const remotes = branches.filter(({ remote }) => remote)
  const source = findLocal(requested)
    ? undefined
    : (remotes.find(({ name }) => name === requested) ??
      remotes.find(({ name }) => name === `origin/${requested}`) ??
      remotes.find(({ nameWithoutRemote }) => nameWithoutRemote === requested))
  const target = source?.nameWithoutRemote ?? requested
  const local = findLocal(target)
  return {
    target,
    createFrom: local ? undefined : source?.name,
    exists: Boolean(local ?? source),
    hasRemote: local ? local.upstream !== null && !local.upstreamMissing : source !== undefined,
  }
}

/** Updates a local branch from its remote, where that loses nothing. Never fails. */
export async function fetchBranchForSwitch(
  { git, events, logger }: PlaceContext,
  { repoPath, repoId }: RepoConfig,
  branch: string,
  intent: FetchIntent,
): Promise<FetchKind> {
  // Later, an agent may be at work on the branch.
  const expiry = new AbortController()
  const fetching = git.fetchBaseRef(repoPath, repoId, branch, intent, expiry.signal)
  const outcomeKind = await withTimeout(fetching, refreshBudgetMs, expiry).then(
    ({ kind }) => kind,
    (err: unknown) => {
      reportRefusedFetch(events, repoId, branch, err)
      return 'fetch-failed' as const
    },
  )
  if (outcomeKind !== 'not-fast-forwarded' && outcomeKind !== 'fetch-failed') return outcomeKind
  const facts = { repo: repoPath, branch, outcomeKind }
  logger.child('fetchBase').warn('local branch not fast-forwarded; switching to it as it is', facts)
  return 'fallback-local'
}

/**
 * Fetches `<remote>/<branch>`; undefined for a name that isn't a remote's branch. Fails only when there is no local
 * copy, or when the default branch, which nobody chose by its name, is gone from the remote.
 */
export async function fetchRemoteBranch(
  { git, events, logger }: PlaceContext,
  config: RepoConfig,
  branches: readonly BranchRecord[],
  base: string,
  intent: FetchIntent,
): Promise<FetchKind | undefined> {
  const { repoPath, repoId, strategy } = config
  const cached = branches.find(({ name }) => name === base)
  if (cached ? !cached.remote : !base.includes('/')) return undefined
  const remote = cached?.nameWithoutRemote
    ? base.slice(0, -cached.nameWithoutRemote.length - 1)
    : (await git.listRemotes(repoPath)).find(({ name }) => base.startsWith(`${name}/`))?.name
  if (!remote) return undefined
  const ref = `refs/remotes/${base}`
  const fetching = git.fetchRemote(repoPath, remote, intent, `+refs/heads/${base.slice(remote.length + 1)}:${ref}`)
  try {
    await awaitLaunchFetch(fetching, remote, cached !== undefined)
  } catch (err) {
    const isDefault = config.strategy === 'new-branch' && !config.baseBranch
    if (!cached || (isDefault && reportsGoneBranch(err))) throw err
    logger.warn(`base fetch failed for ${strategy}; using the cached remote ref`, { repo: repoPath, base, err })
    reportRefusedFetch(events, repoId, base, err)
    return 'fallback-local'
  }
  return (await git.resolveRef(repoPath, ref)) === cached?.lastCommitHash ? 'already-up-to-date' : 'fast-forwarded'
}

/**
 * Reads the default branch with a long limit, because without an answer the new branch would begin at whatever is
 * checked out.
 */
export const readDefaultBase = ({ git }: Pick<PlaceContext, 'git'>, repoPath: string, remote = 'origin') =>
  git.getDefaultBranch(repoPath, { remote, preserveRemote: true, remoteTimeoutMs: 3_000, scopeTimeoutMs: 60_000 })

/**
 * Reads the default branch after it was renamed on the remote. A fetch that prunes also deletes the old name that was
 * noted here.
 */
export async function readRenamedDefaultBase(
  context: Pick<PlaceContext, 'git' | 'logger'>,
  repoPath: string,
  remote: string | undefined,
  intent: FetchIntent,
): Promise<string | undefined> {
  await withTimeout(context.git.fetch(repoPath, intent), refreshBudgetMs).catch((err: unknown) =>
    context.logger.warn('could not fetch what replaces a default branch', { repo: repoPath, err }),
  )
  return readDefaultBase(context, repoPath, remote)
}

/** The base to try when another one doesn't exist; undefined means the current head. */
export async function fallbackBaseBranch(
  context: Pick<PlaceContext, 'git'>,
  repoPath: string,
  base: string,
  logger: ScopedLogger,
): Promise<{ base?: string }> {
  const fallback = await readDefaultBase(context, repoPath).catch((err: unknown) => {
    logger.warn('base ref does not exist and the repo default could not be read', { base })
    throw err
  })
  if (fallback && fallback !== base) {
    logger.warn('base ref does not exist; retrying off the repo default', { repo: repoPath, base, fallback })
    return { base: fallback }
  }
  logger.warn('base ref does not exist and no default replaces it; retrying off HEAD', { repo: repoPath, base })
  return {}
}

const missingRef =
  /invalid reference|not a valid (?:object name|ref|branch point)|did not match any|unknown revision|couldn't find remote ref|not found|does not exist|no remote reference/i

export const reportsMissingRef = (err: unknown): boolean =>
  err instanceof GitCommandError && missingRef.test(`${errorMessage(err)}\n${err.stderr}`)

/** Whether a failure says that the remote was reached and has no such branch. */
export const reportsGoneBranch = (err: unknown): boolean =>
  err instanceof GitCommandError && /couldn't find remote ref/i.test(`${errorMessage(err)}\n${err.stderr}`)

/** Throws a clear sentence when the branch is gone. Otherwise the caller throws what it caught. */
export async function ensureBranchStillExists(context: PlaceContext, config: RepoConfig, branch: string, err: unknown) {
  if (!reportsMissingRef(err)) return
  const { git } = context
  const lookups = [
    git.resolveRef(config.repoPath, `refs/heads/${branch}`).then(Boolean),
    git.branchList(config.repoPath).then((branches) => resolveRequestedBranch(branches, branch).exists),
  ]
  if ((await Promise.all(lookups.map((lookup) => lookup.catch(() => true)))).includes(true)) return
  throw branchIsGone(context, config, branch)
}

export function branchIsGone({ db }: PlaceContext, { repoId, repoPath }: RepoConfig, branch: string): Error {
  const name = repoDisplayNames(db.getRepos()).get(repoId) ?? basename(repoPath)
  return placeRefusal(
    'branch_missing',
    `Branch '${branch}' no longer exists in ${name}. It may have been deleted or renamed since this task was set up — pick another branch, or start the task on a new branch instead.`,
  )
}
