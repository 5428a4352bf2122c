/*
 * Sorts what belongs to a task into sections for a preview, and finds the links of a task that
 * lead to one issue. Pull requests and issues are read from `links`, everything else from
 * `resources` and `tasks`, and each row keeps its origin in `kind`.
 */
import { issueLinkKeys as providerIssueKeys } from '#common/providers/addresses/link-keys.ts'
import { isProviderId } from '#common/providers/provider-ids.ts'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'

type OtherResource = Exclude<TaskResourceRecord, LinkResource>

export type RelatedRow =
  | { kind: 'link'; link: LinkResource }
  | { kind: 'resource'; resource: TaskResourceRecord }
  | { kind: 'task'; task: TaskSummary }

export interface RelatedSection {
  kind: 'pr' | 'issue' | 'link' | OtherResource['kind'] | 'tasks'
  rows: RelatedRow[]
}

const resourceOrder = ['worktree', 'folder', 'file', 'note', 'link'] as const

/**
 * A link that was never synced is placed by when it was added. The operands are swapped, which
 * turns the rising order of `localeCompare` into a falling one.
 */
const newestFirst = (one: LinkResource, other: LinkResource) =>
  (other.syncedAt ?? other.addedAt).localeCompare(one.syncedAt ?? one.addedAt)

/** All that belongs to a task, in the order in which a preview tells of it. */
export function relatedSections(
  links: readonly LinkResource[],
  resources: readonly TaskResourceRecord[],
  tasks: readonly TaskSummary[],
): RelatedSection[] {
  const linksOf = (kind: 'pr' | 'issue') => links.filter(({ linkKind }) => linkKind === kind)
  const toRow = (link: LinkResource): RelatedRow => ({ kind: 'link', link })
  // Pull requests and issues have sections of their own, so they are kept out of the `link`
  // section, where they would show a second time.
  const isItem = (resource: TaskResourceRecord) =>
    resource.kind === 'link' && (resource.linkKind === 'pr' || resource.linkKind === 'issue')
  const sections: RelatedSection[] = [
    { kind: 'pr', rows: linksOf('pr').toSorted(newestFirst).map(toRow) },
    { kind: 'issue', rows: linksOf('issue').map(toRow) },
    ...resourceOrder.map((kind) => ({
      kind,
      rows: resources
        .filter((resource) => resource.kind === kind && !isItem(resource))
        .map((resource): RelatedRow => ({ kind: 'resource', resource })),
    })),
    { kind: 'tasks', rows: tasks.map((task) => ({ kind: 'task', task })) },
  ]
  // Empty sections are dropped only at the end, so the order above holds whichever of them remain.
  return sections.filter(({ rows }) => rows.length > 0)
}

const keysOf = ({ provider, url }: LinkResource): string[] => providerIssueKeys(provider ?? '', url).keys

/**
 * The task's links that lead to the same issue, by their ids. Nothing for anything but an issue of a known provider.
 * @uncalled
 */
export function issueLinkKeys(link: LinkResource, links: readonly LinkResource[]): string[] | undefined {
  const { githubIssueNodeId: nodeId, linkKind, movedTo, provider } = link
  const own = keysOf(link)
  // A link without any key of its own gives undefined too, even if it has a node id.
  if (linkKind !== 'issue' || !isProviderId(provider) || own.length === 0) return undefined
  // Only live issue links count, and that goes for `link` itself: if it isn't live, its own id is
  // missing from the result.
  const valid = links.filter((other) => other.linkKind === 'issue' && other.bindingState === 'live')
  const idsOf = (isSame: (other: LinkResource) => boolean) => valid.filter(isSame).map(({ id }) => id)
  const direct = idsOf((other) => other.id === link.id || (nodeId !== undefined && other.githubIssueNodeId === nodeId))
  // An installation's addresses can be reused; its node ids can't.
  if (provider === 'githubEnterprise' && nodeId !== undefined) return direct
  // A moved issue is looked for under its old and its new address, so links that were added before
  // and after the move are found together.
  const addresses = new Set([...own, ...(movedTo ? providerIssueKeys(provider, movedTo.url).keys : [])])
  // One shared key is enough for a match. A link that is found by both node id and address is
  // listed once, with the direct matches first.
  return [...new Set([...direct, ...idsOf((other) => keysOf(other).some((key) => addresses.has(key)))])]
}
