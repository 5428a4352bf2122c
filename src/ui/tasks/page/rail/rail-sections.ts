/*
 * Turns the grouped contents of a task into the sections and rows that the rail draws, and an item
 * of the rail back into the selection that it opens. `buildRailSections` puts each group into one
 * of four slots, makes a row for each item with a label from its caller, and then adds rows such
 * as the one for a new session. Those added rows have no `item`, and this is how the rest of the
 * rail tells a row that opens something from one that adds something.
 */
import { terminalName } from '#common/terminal/calls.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { baseName } from '#common/text/base-name.ts'
import { needsUser } from '#ui/session/view/status/session-facts.ts'
import type {
  BranchPullRequest,
  SwitcherItem,
  SwitcherKey,
  SwitcherSection,
} from '#ui/session/workspace/switcher/task-switcher.ts'
import { resourceLabel } from '#ui/work/rows/resource-label.ts'
import type { FoundPullRequest } from '#ui/work/rows/resource-rows.tsx'
import { taskSlots, type TaskSelection, type TaskSlot } from '#ui/work/tasks/selection.ts'

export interface ShownBranchPullRequest extends BranchPullRequest, FoundPullRequest {
  ref: string
}

export type RailItem = SwitcherItem<ShownBranchPullRequest>

export interface RailRow {
  key: string
  kind:
    | 'session'
    | 'terminal'
    | 'changes'
    | 'resource'
    | 'new-session'
    | 'archived-sessions'
    | 'new-terminal'
    | 'add-resource'
  label: string
  item?: RailItem
  /** A session that waits for the person. */
  waiting?: boolean
  /** How many archived sessions there are, in their row. */
  detail?: number
  /** The repository of a worktree whose name another one of the task has too. */
  repoName?: string | undefined
  /** The group that a resource comes from. */
  group?: { key: SwitcherKey; labelKey: PlainMessageKey }
}

export interface RailSection {
  id: TaskSlot
  labelKey: PlainMessageKey
  rows: RailRow[]
}

interface RailOptions {
  /** False where no session can be started. */
  newSession?: boolean
  archived?: { count: number }
  labelOf: (item: RailItem) => string
  repoNameOf: (repoId: string) => string | undefined
}

/**
 * A group that has no entry here falls into the `resource` slot.
 */
const slotOfGroup: Partial<Record<SwitcherKey, TaskSlot>> = {
  sessions: 'chat',
  worktrees: 'worktree',
  terminals: 'terminal',
}
const rowKinds = { chat: 'session', worktree: 'changes', terminal: 'terminal', resource: 'resource' } as const

const addRow = (kind: Exclude<RailRow['kind'], 'session' | 'terminal' | 'changes' | 'resource'>): RailRow => ({
  key: kind,
  kind,
  label: '',
})

/** All that a task holds in the order of the workspace's slots, with the rows that add to it. */
export function buildRailSections(
  groups: readonly SwitcherSection<ShownBranchPullRequest>[],
  { newSession = true, archived, labelOf, repoNameOf }: RailOptions,
): RailSection[] {
  const rows: Record<TaskSlot, RailRow[]> = { chat: [], worktree: [], terminal: [], resource: [] }
  for (const { key, labelKey, items } of groups) {
    const slot = slotOfGroup[key] ?? 'resource'
    for (const item of items) {
      // The key joins kind and id, as in `session:abc`, so a session and a resource with the same
      // id stay apart. An added row has its bare kind as its key.
      rows[slot].push({
        key: `${item.selection.kind}:${item.selection.id}`,
        kind: rowKinds[slot],
        label: labelOf(item),
        item,
        ...('session' in item && { waiting: needsUser(item.session) }),
        ...(slot === 'resource' && { group: { key, labelKey } }),
      })
    }
  }
  // Waiting sessions come first: where only `other` waits, 1 - 0 = 1 puts it ahead. The sort is
  // stable, so sessions that are alike in this keep their order. It has to run before the added
  // rows are pushed, or they would be sorted too.
  rows.chat.sort((one, other) => Number(other.waiting) - Number(one.waiting))
  // Two worktrees that are both labelled `main` each get the name of their repository, while a
  // label that occurs once needs none.
  for (const namesakes of Map.groupBy(rows.worktree, ({ label }) => label).values()) {
    if (namesakes.length === 1) continue
    for (const row of namesakes) {
      const repo = repoOf(row)
      row.repoName = repo && (repoNameOf(repo.id) ?? repo.name)
    }
  }
  if (newSession) rows.chat.push(addRow('new-session'))
  // A count of zero adds no row, so nothing leads to an empty list.
  if (archived && archived.count > 0) rows.chat.push({ ...addRow('archived-sessions'), detail: archived.count })
  rows.terminal.push(addRow('new-terminal'))
  rows.resource.push(addRow('add-resource'))
  // The order comes from `taskSlots`, not from the groups. The terminal and resource slots hold at
  // least their added row by now, so only chat and worktree can be empty and drop out.
  return taskSlots
    .filter((slot) => rows[slot].length > 0)
    .map((slot) => ({ id: slot, labelKey: `taskDetail.rail.section.${slot}`, rows: rows[slot] }))
}

const repoOf = ({ item }: RailRow) =>
  item && 'resource' in item && item.resource.kind === 'worktree' ? item.resource.repo : undefined

/** The name by which a person knows something in the rail. */
export function railItemLabel(t: Translator, item: RailItem, repoName: (repoId: string) => string | undefined): string {
  if ('session' in item) return item.session.label
  if ('terminal' in item) return terminalName(item.terminal)
  // An empty title counts as missing here, since `||` passes over it to the ref.
  if ('branchPr' in item) return item.branchPr.title || item.branchPr.ref
  const { resource } = item
  if (resource.kind !== 'worktree') return resourceLabel(t, resource)
  const { branch, path, repo } = resource
  // The branch comes first, then the name from the path, and the repository only where both are
  // null.
  return branch ?? (path === null ? (repoName(repo.id) ?? repo.name) : baseName(path))
}

/** What a row opens. Nothing for a row that adds something. */
export function selectionOfItem({ selection: { kind, id } }: RailItem): TaskSelection {
  // The id goes into a differently named field for each kind. For a pull request of a branch it is
  // the URL.
  switch (kind) {
    case 'session':
      return { kind, sessionId: id }
    case 'terminal':
      return { kind, terminalId: id }
    case 'resource':
      return { kind, resourceId: id }
    case 'branch-pr':
      return { kind, url: id }
  }
}
