/*
 * Leads from a pull request to the worktree that owns its branch, and back, as a selection that a
 * tab can open. The item is first reduced to either an address or a worktree id, and each has its
 * own search. Both searches rest on the owners that the task's correlations list for a pull
 * request, so the two directions agree with each other.
 */
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useTaskLinkCorrelations, type TaskLinkCorrelations } from '#ui/providers/data/link-correlations.ts'
import type { RailItem } from '../rail/rail-sections.ts'
import type { TaskSelection } from '#ui/work/tasks/selection.ts'
import type { TaskPage } from '../task-page.ts'

type Resources = readonly TaskResourceRecord[]

const isPullRequest = (resource: TaskResourceRecord): resource is LinkResource =>
  resource.kind === 'link' && resource.linkKind === 'pr'

/**
 * Finds the worktree that has a pull request's branch, or the pull request of a worktree's branch; nothing where the
 * task has only one of them.
 */
export function useBranchPartner(
  { task, contents: { resources = [] } }: Pick<TaskPage, 'task' | 'contents'>,
  item: RailItem | undefined,
): TaskSelection | undefined {
  const resource = item && 'resource' in item ? item.resource : undefined
  const linked = resource && isPullRequest(resource) ? resource.url : undefined
  // A pull request can come from the branch or from a link resource; both end up as one address
  // and are searched in the same way.
  const url = item && 'branchPr' in item ? item.branchPr.url : linked
  const worktreeId = resource?.kind === 'worktree' ? resource.worktreeId : undefined
  // The hook runs for every item, but gets the task only when there is an address or a worktree id
  // to search for.
  const correlations = useTaskLinkCorrelations((url ?? worktreeId) === undefined ? undefined : task)
  if (url !== undefined) return findWorktree(url, correlations, resources)
  return worktreeId === undefined ? undefined : findPullRequest(worktreeId, correlations, resources)
}

/**
 * Addresses are compared through their link key and not as raw text. A pull request without known
 * owners gives an empty list, so nothing matches it.
 */
const ownersOf = ({ prOwners }: TaskLinkCorrelations, url: string): readonly string[] =>
  prOwners.get(linkUrlKey(url, 'pr'))?.owners.map(({ worktreeId }) => worktreeId) ?? []

function findWorktree(url: string, correlations: TaskLinkCorrelations, resources: Resources) {
  const owners = ownersOf(correlations, url)
  // A worktree that is gone is passed over even if it is listed as an owner. If several live ones
  // own the branch, the first in the order of the resources is taken.
  const worktree = resources.find(
    (each) => each.kind === 'worktree' && each.goneAt === null && owners.includes(each.worktreeId),
  )
  return worktree && ({ kind: 'resource', resourceId: worktree.id } as const)
}

function findPullRequest(worktreeId: string, correlations: TaskLinkCorrelations, resources: Resources) {
  const isIts = (url: string) => ownersOf(correlations, url).includes(worktreeId)
  // A linked pull request comes first, because it is a resource of the task with an id of its own.
  // Only without one is the worktree's own list searched, and the answer then carries the address.
  const link = resources.find((each) => isPullRequest(each) && isIts(each.url))
  if (link) return { kind: 'resource', resourceId: link.id } as const
  // Being listed for the worktree is not enough: the worktree must also be among the owners of the
  // pull request.
  const found = correlations.worktrees.get(worktreeId)?.pullRequests.find(({ entry }) => isIts(entry.pullRequest.url))
  return found && ({ kind: 'branch-pr', url: found.entry.pullRequest.url } as const)
}
