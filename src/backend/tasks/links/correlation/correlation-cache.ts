/*
 * Holds the git and provider reads that the correlations of one batch have in common, each keyed
 * by its arguments. The reads build on one another: a worktree's context needs the stored
 * repository path, then the listed worktrees, then the remotes and the tracked branch, while
 * identities and default branches start from the same remotes. Entries never expire and nothing
 * clears them, so a cache kept beyond its batch would go on answering with old state.
 */
import { once } from '#common/collections/once.ts'
import type { RepoRemote } from '#common/git/network.ts'
import { resolveLinkHosts, type LinkRemote } from '#common/providers/remotes/link-hosts.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import { hasGitErrorCode } from '#backend/repos/errors/git-command-error.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { resolveCanonicalIdentities, type ResolveRepository } from '../lookups/repository-identities.ts'

export interface CorrelationParts {
  db: AppDatabase
  git: GitService
  provider: ProviderReads
  resolveRepositoryIdentity: ResolveRepository
  logger: ScopedLogger
}

export type HostedRemote = RepoRemote & LinkRemote

/** How many worktrees of a batch are read at once. */
export const worktreeConcurrency = 8

/**
 * Keeps what `read` returned, which here is the promise itself, so callers that arrive during a
 * read share it. A rejected promise is kept too, and later callers with the same arguments get the
 * same failure.
 */
function memoize<Args extends string[], Value>(read: (...args: Args) => Value): (...args: Args) => Value {
  const known = new Map<string, Value>()
  return (...args) => {
    // The separator keeps `a`, `bc` apart from `ab`, `c`; a path can't contain that character.
    const key = args.join('\0')
    if (!known.has(key)) known.set(key, read(...args))
    return known.get(key)!
  }
}

/**
 * Caches the reads that one batch of correlations shares. Failures are thrown, because a branch may be deleted when
 * nothing is found that needs it.
 */
export function createCorrelationCache({ db, git, provider, resolveRepositoryIdentity }: CorrelationParts) {
  const repos = once(() => new Map(db.getRepos().flatMap((repo) => (repo.trusted ? [[repo.id, repo.path]] : []))))
  const providers = once(() => provider.listProviders())
  const worktrees = memoize(async (repoPath: string, repoId: string) => {
    const listed = await git.worktreeDiscover(repoPath, repoId).catch((err: unknown) => {
      // A repository folder that is gone counts as having no worktrees. Other errors go on, so
      // that a failed read doesn't pass for a missing worktree.
      if (!hasGitErrorCode(err, 'PATH_NOT_FOUND')) throw err
      return []
    })
    return new Map(listed.map((worktree) => [worktree.id, worktree]))
  })
  const remotes = memoize(async (repoPath: string): Promise<HostedRemote[]> =>
    resolveLinkHosts(await git.listRemotes(repoPath), await providers()),
  )
  const identities = memoize(async (repoPath: string) =>
    resolveCanonicalIdentities(resolveRepositoryIdentity, await remotes(repoPath), await providers()),
  )
  const defaultBranches = memoize(async (repoPath: string) => {
    const reading = (await remotes(repoPath)).map(async ({ name }) => {
      const ref = await git.getRemoteDefaultBranch(repoPath, name)
      // For the remote `origin`, `remotes/origin/release/2` first loses `remotes/`, then 7
      // characters, which leaves `release/2`.
      return ref ? [[name, ref.replace(/^remotes\//, '').slice(name.length + 1)] as const] : []
    })
    return new Map((await Promise.all(reading)).flat())
  })

  /** The repository and worktree; null when one of them doesn't exist. */
  const readCorrelationContext = memoize(async (repoId: string, worktreeId: string) => {
    const repoPath = repos().get(repoId)
    const worktree = repoPath && (await worktrees(repoPath, repoId)).get(worktreeId)
    if (!worktree) return null
    const { branch } = worktree
    // A detached head has no branch to ask about, so its upstream stays null.
    const [hosted, tracking] = await Promise.all([
      remotes(repoPath),
      branch ? git.branchTracking(repoPath, branch) : null,
    ])
    return {
      repoId,
      repoPath,
      worktreeId,
      worktreePath: worktree.path,
      branch,
      remotes: hosted,
      upstreamRef: tracking?.ref ?? null,
      upstream: tracking?.remote && tracking.branch ? { remote: tracking.remote, branch: tracking.branch } : null,
      upstreamGone: tracking?.gone ?? false,
    }
  })

  return {
    providers,
    remotes,
    identities,
    /** The default branches by the remote's name. */
    defaultBranches,
    readCorrelationContext,
    repoPathOf: (repoId: string) => repos().get(repoId),
    completePullRequests: once(() => provider.listAllPullRequestsComplete()),
  }
}

export type CorrelationCache = ReturnType<typeof createCorrelationCache>
export type CorrelationContext = NonNullable<Awaited<ReturnType<CorrelationCache['readCorrelationContext']>>>
