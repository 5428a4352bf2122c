import type { HeadRepository } from '#common/git/worktrees.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { runGit } from '../facade/run-git.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { repositoryOf } from '../provenance/code-sources.ts'
import type { GitServiceParts } from '../service/parts.ts'

const isHttp = (address: string): boolean => /^https?:\/\//i.test(address)

/** The remote that points at a pull request's fork. */
export async function resolveForkRemote(
  { lib, logger }: Pick<GitServiceParts, 'lib' | 'logger'>,
  repo: RepositoryHandle,
  headRepo: HeadRepository | null | undefined,
  { addIfMissing = false } = {},
): Promise<string | undefined> {
  if (!headRepo) return undefined
  const { owner, cloneHttps, cloneSsh } = headRepo
  const remotes = await repo.remotes.getRemotes({ sort: true })
  // The kind of address that the person can sign in to.
  const model = remotes.find(({ name }) => name === 'origin') ?? remotes[0]
  const address = model && !isHttp(model.url) ? cloneSsh || cloneHttps : cloneHttps || cloneSsh
  if (!address) {
    logger.warn('fork headRepo has no usable clone URL; falling back to origin', { repoPath: repo.path, owner })
    return undefined
  }
  const known = remotes.find(({ urls }) =>
    urls.some(({ url, type }) => type === 'fetch' && repositoryOf(url) === repositoryOf(address)),
  )
  if (known || !addIfMissing) return known?.name

  const wanted = ownerAsRefName(owner)
  let name = wanted
  // Whoever calls themselves `upstream` must not pass for the repository that this one was made of.
  const isTaken = () => name === 'upstream' || remotes.some((remote) => remote.name === name)
  for (let number = 1; isTaken(); number++) name = `${wanted}-${number}`
  refuseOptionLike(address)
  await runGit(lib, repo.path, ['remote', 'add', name, address])
  return name
}

const ownerAsRefName = (owner: string): string => owner.replace(/[^\w-]+/g, '-').replace(/^-+/, '') || 'fork'

/** A fork's branch keeps its plain name where that tracks the fork, or is free for it: its `main` is not the repository's. */
export async function resolveLocalPrBranchName(
  repo: RepositoryHandle,
  branch: string,
  forkRemote: string | undefined,
  headRepo: HeadRepository | null | undefined,
): Promise<string> {
  if (!headRepo) return branch
  const { values } = await repo.branches.getBranches()
  const tracking = values.find(
    ({ upstream }) => forkRemote !== undefined && upstream?.remote === forkRemote && upstream.remoteBranch === branch,
  )
  // Where the person has cloned their own fork, its branches are the plain ones.
  const isPlain = forkRemote === 'origin' && !values.some(({ name, upstream }) => name === branch && upstream)
  return tracking?.name ?? (isPlain ? branch : `${forkRemote ?? ownerAsRefName(headRepo.owner)}-${branch}`)
}

const marksFetch = ({ message }: { message: string }): boolean => /^(?:fetch|pull)\b/.test(message)

/** The commits that fetches wrote into a remote-tracking ref, and what it held before the first of them. Never fails. */
export async function readTrackingRefReflog(
  repo: RepositoryHandle,
  logger: ScopedLogger,
  remoteRef: string,
  candidate?: string,
): Promise<{ fetched: Set<string>; clonedCandidate?: string }> {
  try {
    const entries = await repo.refs.getReflogEntries(remoteRef)
    const fetched = new Set(entries.filter(marksFetch).map(({ sha }) => sha))
    const oldest = entries.at(-1)
    if (!oldest || !marksFetch(oldest)) return { fetched }
    if (entries.length === 1 && candidate && candidate !== oldest.sha) return { fetched, clonedCandidate: candidate }
    return {
      fetched,
      clonedCandidate: await repo.refs.validateReference(`${remoteRef}@{${entries.length}}`, { force: true }),
    }
  } catch (err) {
    logger.warn('pr branch prepare: tracking ref reflog unreadable', { repoPath: repo.path, remoteRef, err })
    return { fetched: new Set() }
  }
}
