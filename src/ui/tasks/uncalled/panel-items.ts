/*
 * Decides what each open panel shows for its id. Query results first become lookups; these are
 * then combined with the listed items, renamed ids, pending launches and what was shown last, and
 * what is still unresolved becomes a placeholder. A separate step finds the new ids of pull
 * requests, in the form that the resolving step takes as its renames. All of it is plain
 * computation on its arguments; only a retry starts a fetch.
 */
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { pullRequestLinkKeys } from '#common/providers/addresses/link-keys.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/work/items/items.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { PendingLaunch } from '../launch/pending-launch.ts'

/** What an id names that a panel shows. */
export type PanelSubject = 'task' | 'pr' | 'issue'

export type PanelItem =
  | DashboardItem
  | { kind: 'task'; id: string; task: TaskSummary }
  | { kind: 'pending-launch'; id: string; launch: PendingLaunch }

export type PanelLookup =
  | { status: 'loading' | 'gone' }
  | { status: 'failed'; retry?: () => void }
  | { status: 'resolved'; item: DashboardItem }

export interface PanelPlaceholder {
  kind: 'placeholder'
  id: string
  title: string
  subject: PanelSubject
  status: 'loading' | 'gone' | 'failed' | 'signed-out'
  retry?: () => void
}

/** What a host answers for an id that stands in no list. */
export type PanelEntry =
  | { kind: 'pull-request'; row: ProviderPullRequestRow }
  | { kind: 'issue'; row: ProviderIssueRow }
  | { kind: 'gone' }

interface PanelQuery {
  data: PanelEntry | null | undefined
  isPending: boolean
  isError: boolean
  isFetching: boolean
  refetch: () => unknown
}

export function resolvePanelLookups(
  ids: readonly string[],
  isEnabled: (id: string) => boolean,
  queries: ReadonlyMap<string, PanelQuery>,
  forceFail: boolean,
): Map<string, PanelLookup> {
  // An id that isn't enabled fails without a retry, and its query isn't looked at.
  return new Map(ids.map((id) => [id, forceFail || !isEnabled(id) ? { status: 'failed' } : lookupOf(queries.get(id))]))
}

/**
 * The order of the checks matters: a host's "gone" holds even if a later fetch failed, and an
 * error is judged before absent data, which would otherwise pass for gone.
 */
function lookupOf(query: PanelQuery | undefined): PanelLookup {
  if (!query || query.isPending) return { status: 'loading' }
  const { data, isError, isFetching, refetch } = query
  if (data?.kind === 'gone') return { status: 'gone' }
  // While a failed query is fetched again it counts as loading, so a retry is visible at once.
  if (isError) return isFetching ? { status: 'loading' } : { status: 'failed', retry: () => void refetch() }
  if (!data) return { status: 'gone' }
  const item =
    data.kind === 'pull-request' ? dashboardItemFromPullRequest(data.row, []) : dashboardItemFromIssue(data.row, [])
  return { status: 'resolved', item }
}

export interface PanelItemContext {
  pool: ReadonlyMap<string, PanelItem>
  lookups: ReadonlyMap<string, PanelLookup>
  /** Old id to new id. */
  renames?: ReadonlyMap<string, string>
  /** What was shown last. */
  frozen?: ReadonlyMap<string, PanelItem>
  pendingLaunch: (id: string) => PanelItem | undefined
  /** Nothing for an id that no panel shows. */
  subjectOf: (id: string) => PanelSubject | undefined
  title: (subject: PanelSubject) => string
  tasksLoaded: boolean
  signedOut: boolean
}

/** What the panels show whose ids the address or the person names. */
export function resolvePanelItems(ids: readonly string[], context: PanelItemContext): (PanelItem | PanelPlaceholder)[] {
  // An id without a subject, or one that resolves to nothing, is left out, so the result can be
  // shorter than the ids. The others keep their order.
  return ids.flatMap((id) => {
    const subject = context.subjectOf(id)
    return subject ? (resolvePanelItem(id, subject, context) ?? []) : []
  })
}

/**
 * Goes through the sources by precedence: the list, the item under its new id, a pending launch,
 * what was shown last, and finally the lookup alone. Undefined means that nothing is to be shown,
 * which happens for a task missing from the loaded tasks.
 */
function resolvePanelItem(
  id: string,
  subject: PanelSubject,
  { frozen, lookups, pendingLaunch, pool, renames, signedOut, tasksLoaded, title }: PanelItemContext,
): PanelItem | PanelPlaceholder | undefined {
  const lookup = lookups.get(id)
  const placeholder = (status: PanelPlaceholder['status'], retry?: () => void): PanelPlaceholder => ({
    kind: 'placeholder',
    id,
    title: title(subject),
    subject,
    status,
    ...(retry && { retry }),
  })
  /** An issue on GitHub can move, so only its lookup tells the truth. */
  const frozenOf = (key: string) => {
    // As soon as there is a lookup, even one still loading or failed, the remembered GitHub issue
    // is passed over.
    const item = frozen?.get(key)
    return item?.kind === 'issue' && item.provider === 'github' && lookup ? undefined : item
  }

  const listed = pool.get(id)
  // A pending launch in the list isn't final: a renamed item goes before it, and `pendingLaunch`
  // is asked after that.
  if (listed && listed.kind !== 'pending-launch') return listed
  const renamed = renames?.get(id)
  const underNewId = renamed === undefined ? undefined : (pool.get(renamed) ?? frozenOf(renamed))
  // Keeps the id that was asked for, so the panel's id stays the same although the item comes from
  // another one.
  if (underNewId) return { ...underNewId, id }
  const launching = pendingLaunch(id)
  if (launching) return launching
  const kept = frozenOf(id)
  if (kept) {
    if (lookup?.status === 'resolved') return { ...lookup.item, id }
    // Loading and failed lookups leave the last shown item in place. A lookup that says gone
    // replaces it, except for a task.
    return lookup?.status === 'gone' && subject !== 'task' ? placeholder('gone') : kept
  }
  if (subject === 'task') return tasksLoaded ? undefined : placeholder('loading')
  switch (lookup?.status) {
    case 'resolved':
      return { ...lookup.item, id }
    case 'gone':
      return placeholder('gone')
    case 'failed':
      // When signed out, the placeholder carries no retry.
      return signedOut ? placeholder('signed-out') : placeholder('failed', lookup.retry)
    default:
      return placeholder('loading')
  }
}

/**
 * Shared, so that callers get the same object each time there is nothing to rename.
 */
const noRenames: ReadonlyMap<string, string> = new Map()

/** All ids by which a pull request can be known beside its own. */
const otherIdsOf = (provider: ProviderId, { pullRequest }: ProviderPullRequestRow): string[] => [
  `${provider}:${pullRequest.url}`,
  ...pullRequestLinkKeys(provider, pullRequest.url, pullRequest.number),
]

/** Hosts tell more of a pull request once it is read, and its id becomes another one. */
export function pullRequestIdRenames(
  ids: readonly string[],
  pool: ReadonlyMap<string, PanelItem>,
  lookups: ReadonlyMap<string, PanelLookup>,
  { canRename, isItemId }: { canRename: (id: string) => boolean; isItemId: (id: string) => boolean },
): ReadonlyMap<string, string> {
  // Only ids that the list doesn't know need a new one. If "x" is open and the list has a pull
  // request "y" that is also known as "x", the result maps "x" to "y".
  const open = new Set(ids.filter((id) => !pool.has(id) && canRename(id)))
  if (open.size === 0) return noRenames
  const renames = new Map<string, string>()
  for (const item of pool.values()) {
    if (item.kind !== 'pr') continue
    for (const id of otherIdsOf(item.provider, item.pr)) {
      // If several pull requests answer to the same id, the first in the pool keeps it.
      if (id !== item.id && open.has(id) && !renames.has(id)) renames.set(id, item.id)
    }
  }
  // Runs second on purpose of precedence: an id found by lookup overwrites one found through the
  // list. It is taken only if the list has it or it passes as an item's id.
  for (const id of open) {
    const lookup = lookups.get(id)
    if (lookup?.status !== 'resolved' || lookup.item.id === id) continue
    if (pool.has(lookup.item.id) || isItemId(lookup.item.id)) renames.set(id, lookup.item.id)
  }
  return renames
}
