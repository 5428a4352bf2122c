/*
 * Decides how a link leaves a task and carries that out. A planner turns a binding into a small
 * plan object, a hook finds the binding for a link from the task's resources and correlations, and
 * another hook maps the plan to the matching mutation. Keeping plan and execution apart lets
 * callers look at the plan before they run it.
 */
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { LinkAttachment } from '#common/tasks/resource-changes.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { useTaskLinkCorrelations, type TaskLinkCorrelations } from '../data/link-correlations.ts'
import { useRemoveTaskLinks, useSetAsideTaskLink } from '#ui/work/tasks/task-links.ts'
import { useSetTaskResourceState, useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { bindLink, type LinkBinding } from './link-binding.ts'

/** What removing a link does. What would be found again by its branch is only put away. */
export type RemovalPlan =
  | { action: 'delete' | 'archive'; bindingIds: string[] }
  | { action: 'setAside'; input: LinkAttachment }

/**
 * An unbound link has no resource to delete, so it is set aside by its address. A bound link takes
 * its equivalents along: resource "0" with equivalent "1" gives the ids "0" and "1", since an
 * equivalent left behind would keep the same item on the task.
 */
export function removalPlanOf(binding: LinkBinding): RemovalPlan {
  if (binding.kind === 'unbound') {
    const { linkKind: kind, provider, title, url } = binding
    return { action: 'setAside', input: { url, kind, provider, title } }
  }
  const { equivalents = [], foundByBranch, resource } = binding
  return {
    action: foundByBranch ? 'archive' : 'delete',
    bindingIds: [resource, ...equivalents].map(({ id }) => id),
  }
}

/**
 * A pull request counts as found by its branch when it has an entry among the owners. An issue
 * counts only if some worktree lists it as named by the branch; one that is listed there for
 * another reason does not.
 */
const isFoundByBranch = ({ prOwners, worktrees }: TaskLinkCorrelations, { linkKind, url }: LinkResource): boolean => {
  // Addresses are compared by key and not as text, so both sides must be keyed with the same kind.
  const key = linkUrlKey(url, linkKind)
  if (linkKind === 'pr') return prOwners.has(key)
  return [...worktrees.values()].some(({ issues }) =>
    issues.some((issue) => issue.branchNamed && issue.linkUrls.some((linkUrl) => linkUrlKey(linkUrl, 'issue') === key)),
  )
}

/** Answers how a link of the task is removed; nothing while that can't be told yet. */
export function useRemovalPlanFor(taskId: string, enabled = true): (link: LinkResource) => RemovalPlan | undefined {
  const { data: task } = useTask(enabled ? taskId : undefined)
  const { data: resources } = useTaskResources(taskId, { enabled })
  const correlations = useTaskLinkCorrelations(task ?? undefined)
  // While correlations are still resolving, a link found by its branch could look like one that is
  // not. It would then be deleted instead of archived.
  const isSettled = Boolean(task) && !correlations.prsResolving && !correlations.issuesResolving
  return (link) => {
    const { linkKind } = link
    // Other kinds of links have no correlations to wait for, so they get a plan at once that
    // deletes just this resource.
    if (linkKind !== 'issue' && linkKind !== 'pr') return removalPlanOf({ kind: 'bound', resource: link })
    if (!isSettled || !resources) return undefined
    return removalPlanOf(
      bindLink({ url: link.url, kind: linkKind, foundByBranch: isFoundByBranch(correlations, link) }, resources),
    )
  }
}

/** Carries out what was planned. It rejects when that fails, once the person was told. */
export function useRunRemovalPlan(taskId: string): (plan: RemovalPlan) => Promise<unknown> {
  // The promise forms are used so that a caller can wait for the result and stop when it fails.
  const { mutateAsync: remove } = useRemoveTaskLinks()
  const { mutateAsync: setState } = useSetTaskResourceState()
  const { mutateAsync: setAside } = useSetAsideTaskLink()
  return (plan) => {
    // Only a plan to set aside has an input, so this check also narrows the type for the lines
    // below.
    if ('input' in plan) return setAside({ taskId, input: plan.input })
    const { action, bindingIds } = plan
    if (action === 'delete') return remove({ taskId, bindingIds })
    return setState({ taskId, ids: bindingIds, state: 'archived' })
  }
}
