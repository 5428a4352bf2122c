/*
 * Finds which stored repository a link means, by id, by a path inside it, or by comparing owner
 * and name with the remotes that git lists. Without a reference, the repository is derived from
 * the address of the issue or pull request. `soughtRepo` reduces the link to an owner and a name,
 * and `isRemoteOf` compares these with each remote, both when searching all repositories and when
 * checking a single one.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { RepoRemote } from '#common/git/network.ts'
import type { RepoReference, RepoResolution, SoughtRepo } from '#common/links/deep-link.ts'
import { repositoryPageOfItem, type ProviderItemAddress } from '#common/providers/addresses/item-urls.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { joinOwnerAndProject, normalizeLinkRepo } from '#common/providers/remotes/link-repos.ts'
import { innermostHolding } from '#backend/agents/terminal/transcripts/discovery/common-directories.ts'
import { parseGitUrl } from '#backend/git/records/git-url.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

export interface RepoServices {
  db: AppDatabase
  git: { listRemotes(repoPath: string): Promise<RepoRemote[]> }
}

/** The address of an issue or pull request, and what it says. */
export type ItemAddress = ProviderItemAddress & { url: string }

/**
 * Limits how many repositories have their remotes listed at the same time.
 */
const concurrentRepos = 8

export async function resolveRepo(
  { db, git }: RepoServices,
  reference: RepoReference | undefined,
  item: ItemAddress | undefined,
): Promise<RepoResolution> {
  const repos = db.getRepos()
  if (reference?.kind === 'id') return knownOrNot(repos.find(({ id }) => id === reference.id)?.id)
  if (reference?.kind === 'path') {
    const live = db.listLiveWorktrees()
    // Repositories are tried first. A path that none of them holds may lie in a linked worktree
    // elsewhere, which leads back to its repository.
    return knownOrNot(innermostHolding(repos, reference.path)?.id ?? innermostHolding(live, reference.path)?.repoId)
  }

  const sought = soughtRepo(reference, item)
  if (!sought) return { status: 'absent' }
  // Without both names nothing can be compared, but what was sought is still handed back with the
  // answer.
  if (!sought.owner || !sought.name) return { status: 'unknown', ...sought }
  // The provider belongs to the item, so it plays no part when the link names the repository
  // itself.
  const provider = reference ? undefined : item?.provider
  const listed = await mapSettledWithConcurrency(repos, concurrentRepos, ({ path }) => git.listRemotes(path))
  const matches = repos.flatMap(({ id }, index) => {
    // Outcomes are paired with repositories by index. A repository whose remotes can't be listed
    // counts as no match, so it doesn't fail the whole link.
    const outcome = listed[index]
    const remotes =
      outcome?.status === 'fulfilled' ? outcome.value.filter((remote) => isRemoteOf(remote, sought, provider)) : []
    return remotes.length > 0 ? [{ id, isOrigin: remotes.some(({ name }) => name.toLowerCase() === 'origin') }] : []
  })
  if (matches.length === 0) return { status: 'unknown', ...sought }
  // A lone match wins whatever its remote is called. Among several, `origin` decides: if one clone
  // has `acme/app` as `origin` and a fork has it as `upstream`, the clone is chosen. Two such
  // origins, or none, stay ambiguous.
  const best = matches.length === 1 ? matches : matches.filter(({ isOrigin }) => isOrigin)
  return best.length === 1 ? { status: 'known', repoId: best[0]!.id } : { status: 'ambiguous' }
}

/** Whether the issue or pull request lies in the repository of one of the remotes. */
export async function isItemRepo({ db, git }: RepoServices, repoId: string, item: ItemAddress): Promise<boolean> {
  const sought = soughtRepo(undefined, item)
  const repo = db.getRepos().find(({ id }) => id === repoId)
  if (!sought || !repo) return false
  // A failed listing answers false here, so the link still resolves without the confirmation.
  const remotes = await git.listRemotes(repo.path).catch(() => [])
  return remotes.some((remote) => isRemoteOf(remote, sought, item.provider))
}

const knownOrNot = (repoId: string | undefined): RepoResolution =>
  repoId ? { status: 'known', repoId } : { status: 'unknown' }

function soughtRepo(reference: RepoReference | undefined, item: ItemAddress | undefined): SoughtRepo | undefined {
  // An explicit reference goes before the item, which is used only when there is none of these two
  // kinds.
  if (reference?.kind === 'slug') return { owner: reference.owner, name: reference.name }
  if (reference?.kind === 'url') return { url: reference.url, urlSource: 'repo', ...namesIn(reference.url) }
  if (!item?.owner || !item.repo) return undefined
  const url = repositoryPageOfItem(item.url)
  return {
    ...(url && { url, urlSource: 'item' }),
    owner: joinOwnerAndProject(item.owner, item.project),
    name: item.repo,
  }
}

function namesIn(url: string): { owner?: string; name?: string } {
  const segments = parseGitUrl(url).path.split('/').filter(Boolean)
  // Taking the name off first leaves the owner: `group/team/app` gives `app` and `group/team`,
  // while `app` alone gives no owner.
  const name = segments.pop()
  return { ...(segments.length > 0 && { owner: segments.join('/') }), ...(name && { name }) }
}

/**
 * Whether a remote is the sought repository. The hosts aren't compared, because an SSH alias or a mirror names another
 * one.
 */
function isRemoteOf(remote: RepoRemote, { owner, name }: SoughtRepo, provider: ProviderId | undefined): boolean {
  const wanted = `${owner}/${name}`.toLowerCase()
  const named = provider ? normalizeLinkRepo(remote, provider) : remote
  // Either form may match: the owner and name of the remote record, adapted to the provider if
  // there is one, or the full path of its url. Case is ignored in both.
  return [`${named.owner}/${named.repoName}`, parseGitUrl(remote.url).path].some(
    (slug) => slug.toLowerCase() === wanted,
  )
}
