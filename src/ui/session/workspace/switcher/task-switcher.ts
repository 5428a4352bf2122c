/*
 * Works out what a task's switcher lists and what a tap on a drawer segment opens. Grouping sorts
 * resources, sessions, terminals and pull requests into sections, with totals that may exceed the
 * listed rows. The tap function looks at a segment's items and answers with a description of the
 * action, which the caller has to carry out. Both are plain calculations that sort copies and
 * leave their input as it was.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { lastActivityAt } from '#ui/session/view/status/session-facts.ts'

/**
 * This order is the order of the sections. Each key also ends a message key, and bucketOf builds
 * some of them by adding an s to a resource's kind, so a renamed key has to fit both.
 */
export const switcherKeys = [
  'sessions',
  'worktrees',
  'terminals',
  'folders',
  'files',
  'prs',
  'issues',
  'links',
  'notes',
] as const
export type SwitcherKey = (typeof switcherKeys)[number]

/** A pull request that was found by a worktree's branch, and isn't linked to the task. */
export interface BranchPullRequest {
  url: string
}

export type SwitcherItem<BranchPr extends BranchPullRequest = BranchPullRequest> =
  | { selection: { kind: 'session'; id: string }; session: SessionRecord }
  | { selection: { kind: 'terminal'; id: string }; terminal: ListedTerminal }
  | { selection: { kind: 'resource'; id: string }; resource: TaskResourceRecord }
  | { selection: { kind: 'branch-pr'; id: string }; branchPr: BranchPr }

export interface SwitcherSection<BranchPr extends BranchPullRequest = BranchPullRequest> {
  key: SwitcherKey
  labelKey: PlainMessageKey
  items: SwitcherItem<BranchPr>[]
  /** The number of rows, including those that aren't listed. */
  total: number
}

interface TaskSwitcherSource<BranchPr extends BranchPullRequest> {
  resources: readonly TaskResourceRecord[]
  sessions: readonly SessionRecord[]
  /** Sessions that are counted, but not listed. */
  furtherSessions?: readonly unknown[]
  terminals?: readonly ListedTerminal[]
  furtherWorktrees?: number
  branchPullRequests?: readonly BranchPr[]
}

/** Groups everything that belongs to a task into sections, always in the same order. */
export function groupTaskSwitcherSections<BranchPr extends BranchPullRequest>({
  resources,
  sessions,
  furtherSessions = [],
  terminals = [],
  furtherWorktrees = 0,
  branchPullRequests = [],
}: TaskSwitcherSource<BranchPr>): SwitcherSection<BranchPr>[] {
  // Resources with any other binding state are neither listed nor counted.
  const shown = resources.filter(({ bindingState }) => bindingState === 'live')
  const buckets = Map.groupBy(shown, bucketOf)
  const resourceItems = (key: SwitcherKey): SwitcherItem<BranchPr>[] =>
    (buckets.get(key) ?? [])
      .toSorted(key === 'notes' ? byNoteOrder : byBinding)
      .map((resource) => ({ selection: { kind: 'resource', id: resource.id }, resource }))

  // Keys without an entry here take their rows from the resources alone. The entries for sessions
  // and terminals replace those rows, while the one for prs adds to them.
  const itemsOf: Partial<Record<SwitcherKey, () => SwitcherItem<BranchPr>[]>> = {
    // The latest come first. Sessions last active in the same minute keep the order they were
    // given in, because the sort is stable.
    sessions: () =>
      sessions
        .toSorted((one, other) => lastActiveMinute(other) - lastActiveMinute(one))
        .map((session) => ({ selection: { kind: 'session', id: session.id }, session })),
    terminals: () =>
      terminals
        .toSorted((one, other) => other.lastActiveAt.localeCompare(one.lastActiveAt))
        .map((terminal) => ({ selection: { kind: 'terminal', id: terminal.id }, terminal })),
    // Linked pull requests come first; those found by a branch follow and use their url as id.
    prs: () => [
      ...resourceItems('prs'),
      ...branchPullRequests.map((branchPr) => ({
        selection: { kind: 'branch-pr' as const, id: branchPr.url },
        branchPr,
      })),
    ],
  }
  const further: Partial<Record<SwitcherKey, number>> = {
    sessions: furtherSessions.length,
    worktrees: furtherWorktrees,
  }
  // A section without rows is dropped, except for sessions. One with further rows only stays, with
  // an empty list.
  return switcherKeys
    .map((key) => {
      const items = itemsOf[key]?.() ?? resourceItems(key)
      // Further rows raise the total alone: 3 listed sessions and 2 further ones give 3 items and
      // a total of 5.
      return { key, labelKey: `taskDetail.switcher.${key}` as const, items, total: items.length + (further[key] ?? 0) }
    })
    .filter(({ key, total }) => key === 'sessions' || total > 0)
}

/** The minute of a session's last activity. Sorting by it keeps rows in place while several agents work. */
const lastActiveMinute = (session: SessionRecord) => Math.floor(lastActivityAt(session) / 60_000)

/**
 * Only links are divided by their linkKind; a note, for example, goes to notes.
 */
function bucketOf(resource: TaskResourceRecord): SwitcherKey {
  if (resource.kind !== 'link') return `${resource.kind}s`
  if (resource.linkKind === 'pr') return 'prs'
  return resource.linkKind === 'issue' ? 'issues' : 'links'
}

/**
 * Oldest first; the id decides between equal times, so the order doesn't depend on the input.
 */
const byBinding = (one: TaskResourceRecord, other: TaskResourceRecord) =>
  one.addedAt.localeCompare(other.addedAt) || one.id.localeCompare(other.id)

const isPrompt = (note: TaskResourceRecord) => note.kind === 'note' && note.origin === 'prompt'

/** Sorts the task's prompt before its other notes. */
const byNoteOrder = (one: TaskResourceRecord, other: TaskResourceRecord) =>
  Number(isPrompt(other)) - Number(isPrompt(one)) || byBinding(one, other)

interface DrawerItem {
  id: string
  waiting?: boolean
  /** The session can't continue without the person. */
  blocked?: boolean
  /** Since when it has been waiting, in milliseconds. */
  since?: number | undefined
}

export interface DrawerSegment {
  id: string
  items: readonly DrawerItem[]
  showsWhenEmpty?: boolean
  startsOnTap?: boolean
  addAction?: { disabled?: boolean }
}

export type SegmentTap =
  | { kind: 'switch' | 'add' | 'sheet' | 'picker'; segment: string }
  | { kind: 'select'; segment: string; itemId: string }

/** What a tap on a segment of the phone's drawer opens: first whatever waits for the person. */
export function segmentTapAction(
  segment: DrawerSegment,
  isPicking: boolean,
  shownSessionId: string | null,
): SegmentTap {
  const { id, items, showsWhenEmpty = false, startsOnTap = false, addAction } = segment
  // In an empty segment showsWhenEmpty goes before adding, but not while picking. Adding needs
  // both startsOnTap and an action that isn't disabled; otherwise the sheet opens.
  if (items.length === 0) {
    if (!isPicking && showsWhenEmpty) return { kind: 'switch', segment: id }
    return { kind: startsOnTap && addAction && !addAction.disabled ? 'add' : 'sheet', segment: id }
  }
  if (isPicking) return { kind: 'picker', segment: id }
  const target = findTapped(id, items, shownSessionId)
  return target ? { kind: 'select', segment: id, itemId: target.id } : { kind: 'switch', segment: id }
}

function findTapped(segmentId: string, items: readonly DrawerItem[], shownSessionId: string | null) {
  if (segmentId !== 'sessions' && segmentId !== 'terminal') return undefined
  const [first] = items.filter(({ waiting }) => waiting).toSorted(byUrgency)
  // A waiting item goes before the shown session. Without one, only the sessions segment falls
  // back to what is shown; for terminals the tap just switches to the segment.
  return first ?? (segmentId === 'sessions' ? items.find(({ id }) => id === shownSessionId) : undefined)
}

/**
 * Blocked items come first, even if others have waited longer; among equals the smallest since
 * wins. A missing since counts as Infinity and goes last. Two of them subtract to NaN, which
 * sorting treats as equal.
 */
const byUrgency = (one: DrawerItem, other: DrawerItem) =>
  Number(other.blocked ?? false) - Number(one.blocked ?? false) || (one.since ?? Infinity) - (other.since ?? Infinity)
