import { repositoryPageOfItem } from '#common/providers/addresses/item-urls.ts'
import type { IssueLookup } from '#common/providers/read-requests.ts'
import type { LaunchTaskInput } from '#common/tasks/launch.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { DashboardItem } from './items.ts'
import type { Paste } from '../composer/paste-record.ts'
import { classifyPastedRepo, type LaunchRepoState } from '../launch/pasted-repo.ts'
import type { MissingPlaceReason } from './item-action.ts'
import { buildPrRepoConfig } from './pr-repo-config.ts'

/** Where the repository of an issue or pull request is. */
export type ItemRepository =
  | { kind: 'local'; repo: { id: string; path: string } }
  | { kind: 'clone'; url: string }
  | { kind: 'ask'; reason: MissingPlaceReason }

function toPaste(item: DashboardItem): Paste {
  const { providerId, url, repoHost, repoName, repoOwner } =
    item.kind === 'pr' ? { ...item.pr, ...item.pr.pullRequest } : { ...item.issue, ...item.issue.issue }
  const page = repositoryPageOfItem(url)
  return {
    kind: item.kind,
    link: { url, providerId },
    ...(repoName && {
      repo: { providerId, repoName, ...(repoOwner && { repoOwner }), ...(repoHost && { repoHost }), url: page },
    }),
  } as Paste & { lookup?: IssueLookup & undefined }
}

/** Finds the repository of an item among those of this machine, or the address that it can be cloned from. */
export function resolveItemRepository(item: DashboardItem, state: LaunchRepoState): ItemRepository {
  const found = classifyPastedRepo(toPaste(item), state)
  if (found.kind === 'repo') return { kind: 'local', repo: { id: found.repoId, path: found.repoPath } }
  const { baseRepoCloneHttps, baseRepoCloneSsh } = item.kind === 'pr' ? item.pr.pullRequest : {}
  const url = baseRepoCloneHttps ?? baseRepoCloneSsh ?? (found.kind === 'clone' ? found.cloneUrl : undefined)
  return url ? { kind: 'clone', url } : { kind: 'ask', reason: 'unknown-repository' }
}

/** Where to work on an item: on the branch of a pull request, and for an issue on a new branch. */
export const placeOfItem = (item: DashboardItem, repo: { id: string; path: string }): RepoConfig =>
  item.kind === 'pr'
    ? buildPrRepoConfig(item.pr.pullRequest, item.pr.providerId, { strategy: 'pr-branch' }, repo)
    : { repoId: repo.id, repoPath: repo.path, strategy: 'new-branch' }

const longestName = 80

/** The launch data of a task that begins with this item. */
export function launchFactsOf(
  item: DashboardItem,
): Pick<LaunchTaskInput, 'taskName' | 'trigger' | 'mode' | 'issueLink' | 'links'> {
  const taskName = `${item.ref} ${item.title}`.trim().slice(0, longestName)
  if (item.kind === 'pr') {
    const { pullRequest, providerId } = item.pr
    const { number, title, url } = pullRequest
    const link = { url, kind: 'pr' as const, providerId, identifier: String(number), title }
    return { taskName, trigger: 'pull_request', mode: item.role === 'author' ? 'author' : 'reviewer', links: [link] }
  }
  const { issue, providerId } = item.issue
  const { identifier, title, url } = issue
  return { taskName, trigger: 'issue', issueLink: { url, kind: 'issue', providerId, identifier, title } }
}
