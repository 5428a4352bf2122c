/*
 * Checks the drag rules of the dashboard on rows built from short card descriptions. Most cases
 * follow one path: rowOf turns a card into a real dashboard row, cardFacts reads that row, and
 * dropVerdict or cardBarChips decides what the card may do, which is then compared as a short
 * text. The later tests go below and above that path, to the stage decisions for one row and to
 * the plan for several dragged cards. All share one fixed clock and one context, so a result
 * depends only on the card, the view and the target.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { noGroupKey } from '#ui/dashboard/model/grouping/sections.ts'
import { groupTaskCells, groupTaskRows } from '#ui/dashboard/model/grouping/task-sections.ts'
import { taskRowComparator } from '#ui/tasks/rows/task-order.ts'
import { createTaskRowWriter, type DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { withPendingStage } from '../effects/pending-drops.ts'
import { cardFacts } from './card-facts.ts'
import { describeDropTarget, planDrag, splitManyDrop } from './drag-plan.ts'
import { cardBarChips } from './drop-chips.ts'
import { chipTarget, pillTarget } from './drop-keys.ts'
import { dropVerdict, type DropVerdict, type DropView } from './drop-rules.ts'
import { decideStageMove, reopenDecision } from './stage-moves.ts'

/**
 * Two hours after the time that rowOf gives to tasks and sessions, so what is worked out from a
 * row's age comes out the same on each run.
 */
const now = Date.parse('2026-03-01T12:00:00Z')
const context = { blockedTerminalTaskIds: new Set<string>() }
/**
 * One empty map serves for all the lookups below; with never for key and value it fits maps of
 * different types.
 */
const none = new Map<never, never>()
/**
 * As const keeps the literal types: widened to string, the kind and source would no longer fit a
 * task's hold.
 */
const hold = { source: 'user', setAt: '', kind: 'on-hold' } as const

interface Card extends Partial<TaskSummary> {
  /**
   * Without a state the row gets no session at all, which is why the empty card is refused on
   * unread with noSessions.
   */
  state?: SessionRecord['state']
  /** What the person has said, with what the task's work showed. */
  stage?: 'exploration' | 'development' | 'review' | 'done'
}

/**
 * State and stage are taken out first because they aren't fields of a task: state becomes a
 * session and stage a stored stage. What remains overrides the defaults of the summary, so it has
 * to be spread last.
 */
function rowOf({ state, stage, ...task }: Card = {}): DashboardTaskRow {
  const id = task.id ?? 't'
  const at = '2026-03-01T10:00:00Z'
  const summary: TaskSummary = {
    id,
    name: id,
    createdAt: at,
    updatedAt: at,
    status: 'active',
    hold: null,
    projectId: null,
    prompt: '',
    worktreeEntries: [],
    issueLinks: [],
    prLinks: [],
    fsResourceIds: [],
    folderPath: null,
    ...task,
  }
  const session = { id: 's', taskId: id, adapterId: 'a', lastActiveAt: at, state } as SessionRecord
  // The stored stage is explicit and carries no evidence, as if the person had picked it. A card
  // without a stage stores nothing, and its stage is left to the row writer.
  const [row] = createTaskRowWriter()({
    tasks: [summary],
    sessionsByTaskId: new Map(state ? [[id, [session]]] : []),
    inputs: {
      correlations: none,
      taskIssueCorrelations: none,
      taskPrCorrelations: none,
      taskPrLinkCheckouts: none,
      worktreeGit: none,
      issuesResolvingByTaskId: new Set(),
      prsResolvingByTaskId: new Set(),
    },
    stages: stage ? [{ taskId: id, explicit: { stage, evidenceStage: null } } as StoredTaskStage] : [],
    repoNames: none,
    context,
    now,
  })
  return row!
}
const archived = { status: 'archived' } as const
const held = { status: 'on-hold', hold } as const

/**
 * Puts a verdict into one line so that the tables stay readable. An action is named by its target
 * if it has one, else by its group, else by its kind; parts that are missing drop out. A drop with
 * group g, target review and placement g, newline, review reads "group g, review, in g/review".
 */
function describe(verdict: DropVerdict): string {
  if (!verdict) return 'nothing'
  if (verdict.kind === 'refuses') return verdict.reason
  const { action, alsoMarkRead, group, placement } = verdict.drop
  const what = 'target' in action ? action.target : 'groupId' in action ? `group ${action.groupId}` : action.kind
  return [
    group && `group ${group.groupId}`,
    what,
    placement && `in ${placement.replace('\n', '/')}`,
    alsoMarkRead && 'read',
  ]
    .filter(Boolean)
    .join(', ')
}

// Where from is left out, the card comes from the empty key, so its origin can't match the target
// and the case tests the move alone. Refusals appear as their bare reason, and "nothing" means
// that there is no verdict.
test.each<{ card: Card; on: string; from?: string; becomes: string }>([
  { card: { state: 'idle' }, on: 'recent', from: 'recent', becomes: 'reorder' },
  { card: { state: 'idle' }, on: 'done', becomes: 'done, in done' },
  { card: { state: 'unread' }, on: 'done', becomes: 'done, in done, read' },
  { card: { state: 'running' }, on: 'done', becomes: 'agentWorking' },
  { card: { state: 'waiting' }, on: 'done', becomes: 'waitingOnYou' },
  { card: { state: 'waiting' }, on: 'later', becomes: 'waitingOnYou' },
  { card: { stage: 'done' }, on: 'later', becomes: 'alreadyDone' },
  { card: { stage: 'done' }, on: 'recent', becomes: 'development, in recent' },
  { card: { state: 'idle', starred: true }, on: 'important', becomes: 'nothing' },
  { card: { state: 'idle' }, on: 'important', becomes: 'star, in important' },
  { card: held, on: 'important', becomes: 'heldFirst' },
  { card: held, on: 'recent', becomes: 'exploration, in recent' },
  { card: held, on: 'earlier', becomes: 'sortedByActivity' },
  { card: archived, on: 'recent', becomes: 'restore, in recent, read' },
  { card: archived, on: 'on-hold', becomes: 'on-hold, in on-hold, read' },
  { card: archived, on: 'unread', becomes: 'restoreFirst' },
  { card: { state: 'unread' }, on: 'recent', becomes: 'mark-read, in recent' },
  { card: { state: 'unread' }, on: 'earlier', becomes: 'sortedByActivity' },
  { card: { state: 'idle' }, on: 'unread', becomes: 'mark-unread, in unread' },
  { card: {}, on: 'unread', becomes: 'noSessions' },
  { card: { state: 'idle' }, on: 'running', becomes: 'showsWhileWorking' },
  { card: { state: 'idle' }, on: 'needs-attention', becomes: 'clearsWhenYouRespond' },
  { card: { state: 'idle' }, on: 'not-started', becomes: 'startsWithASession' },
])('a card $card from $from on $on: $becomes', ({ card, on, from = '', becomes }) => {
  const view: DropView = { groupBy: 'inbox', groupIds: new Set() }
  expect(describe(dropVerdict(view, cardFacts(rowOf(card), now, context), on, [from]))).toBe(becomes)
})

// A key with a newline names a section inside a group, and one without it can name the whole
// group. Dropped on g from h's exploration, a card changes group and keeps its section; on g's
// review from h it changes both; on g's review from g's own exploration only the stage changes.
test.each<{ groupBy: DropView['groupBy']; card: Card; on: string; from: string; becomes: string }>([
  { groupBy: 'progress', card: {}, on: 'review', from: 'exploration', becomes: 'review, in review' },
  { groupBy: 'progress', card: { stage: 'done' }, on: 'later', from: 'done', becomes: 'alreadyDone' },
  { groupBy: 'repository', card: {}, on: 'r', from: 'q', becomes: 'nothing' },
  { groupBy: 'progress', card: {}, on: 'g', from: 'h\nexploration', becomes: 'group g, in g/exploration' },
  { groupBy: 'progress', card: {}, on: 'g', from: 'g\nexploration', becomes: 'nothing' },
  { groupBy: 'progress', card: {}, on: 'g\nexploration', from: 'h\nexploration', becomes: 'group g, in g/exploration' },
  { groupBy: 'progress', card: {}, on: 'g\nreview', from: 'g\nexploration', becomes: 'review, in g/review' },
  { groupBy: 'progress', card: {}, on: 'g\nreview', from: 'h\nexploration', becomes: 'group g, review, in g/review' },
  { groupBy: 'inbox', card: archived, on: 'g\ndone', from: 'h\narchived', becomes: 'restoreFirst' },
  { groupBy: 'groups', card: {}, on: noGroupKey, from: 'g', becomes: `group null, in ${noGroupKey}` },
  { groupBy: 'groups', card: {}, on: 'h\narchived', from: 'g', becomes: 'group h, archived, in h/archived' },
  { groupBy: 'groups', card: archived, on: 'g', from: 'g\narchived', becomes: 'restoreFirst' },
  { groupBy: 'groups', card: archived, on: 'g\narchived', from: 'g\narchived', becomes: 'reorder' },
])('by $groupBy, a card from $from on $on: $becomes', ({ groupBy, card, on, from, becomes }) => {
  // Groups are known to the view only if the target's key starts with g, h or two underscores. For
  // review, later and r the set is empty, so those keys are read as plain sections.
  const groupIds = new Set(on.match(/^(g|h|__)/) ? ['g', 'h'] : [])
  expect(describe(dropVerdict({ groupBy, groupIds }, cardFacts(rowOf(card), now, context), on, [from]))).toBe(becomes)
})

test('a card that was just moved goes back by following its work again', () => {
  // The evidence is set by hand, since the way back depends on the target being equal to it.
  const row = { ...rowOf(), stageEvidence: 'exploration' } as const
  const moved = withPendingStage(row, 'review', now)
  // The pending move makes review the row's stage while the evidence is still exploration.
  // Exploration is thus the place where the work stands, and the request carries a null stage
  // instead of pinning exploration.
  expect(decideStageMove(moved, 'exploration')).toEqual({
    kind: 'pick',
    request: { taskId: 't', stage: null, evidenceStage: 'exploration' },
  })
  // The target equals the stage that the row shows now, so the decision ends before anything else
  // is looked at.
  expect(decideStageMove(withPendingStage(row, 'later', now), 'later').kind).toBe('none')
  expect(withPendingStage(row, 'later', now)).toMatchObject({ bucket: 'later', stageUnderlying: 'exploration' })
  // An archived row is restored into the wanted stage in one decision; pickStage would answer none
  // for it.
  expect(decideStageMove(rowOf(archived), 'review')).toEqual({ kind: 'restore', target: 'review' })
  // A null stage comes out only if the done stage was explicit and the evidence is neither missing
  // nor done; otherwise the request would ask for development.
  expect(reopenDecision(rowOf({ stage: 'done' }))).toMatchObject({ request: { stage: null } })
  expect(reopenDecision(row).kind).toBe('none')
})

// The chips are compared in order. A card isn't offered the stage it has, so the held one lacks
// on-hold, and a done card gets neither on-hold nor later, which decideStageMove would turn down.
test.each<{ card: Card; chips: string }>([
  { card: archived, chips: 'restore' },
  { card: { stage: 'done' }, chips: 'exploration development review reopen archive' },
  { card: { state: 'unread' }, chips: 'mark-read development review on-hold later done archive' },
  { card: { state: 'idle', ...held }, chips: 'mark-unread exploration development review later done archive' },
])('the bar offers $card: $chips', ({ card, chips }) => {
  const bar = cardBarChips(cardFacts(rowOf(card), now, context))
  expect(bar.map(({ key }) => key).join(' ')).toBe(chips)
})

test('of several cards each goes where it can, and a pill takes all that can be in a group', () => {
  // The first three are dragged, and b differs from a and c by its running agent. The others are
  // there to be dropped on: d is in a group, e is in none.
  const rows = [
    rowOf({ id: 'a', state: 'idle' }),
    rowOf({ id: 'b', state: 'running' }),
    rowOf({ id: 'c', state: 'idle' }),
    rowOf({ id: 'd', groupId: 'g' }),
    rowOf({ id: 'e' }),
    rowOf({ id: 'f', stage: 'done' }),
  ]
  const groups = [{ id: 'g', name: 'Shop', archived: false }] as TaskGroup[]
  const sections = groupTaskRows(rows, 'inbox', 'updated', taskRowComparator('updated'))
  const source = { sections, isBoard: false, groups, context, now, originKey: 'recent', row: rows[0]! }
  const plan = planDrag({ ...source, rows: rows.slice(0, 3), view: { groupBy: 'inbox', groupIds: new Set() } })
  const idsOn = (target: string) => splitManyDrop(plan, target).drops.map(({ taskId }) => taskId)
  // Done refuses b because its agent is working, yet a and c still go: one refusal doesn't stop
  // the rest.
  expect(splitManyDrop(plan, 'done')).toMatchObject({ refused: 1 })
  expect(idsOn('done')).toEqual(['a', 'c'])
  // Joining a group leaves the stage alone, so the running card may come along here.
  expect(idsOn(pillTarget('d'))).toEqual(['a', 'b', 'c'])
  const over = (overKey: string) => describeDropTarget({ plan, overKey, overAnchor: null })
  // The same kind of target has two meanings: on d, which has a group, the cards join g, while on
  // e, which has none, a new group starts with that task.
  expect(over(pillTarget('d'))).toEqual({ kind: 'pill', pill: { kind: 'join', groupId: 'g' } })
  expect(over(pillTarget('e'))).toEqual({ kind: 'pill', pill: { kind: 'new', taskId: 'e' } })
  expect(over(chipTarget('done'))).toEqual({ kind: 'chip', action: 'done' })
  expect(over('done')).toEqual({ kind: 'into', sectionKey: 'done' })
  // Its own section takes a card only at another place.
  expect(over('recent')).toBeNull()
  // With an anchor the card's own section does answer, as a place after d.
  expect(describeDropTarget({ plan, overKey: 'recent', overAnchor: { after: 'd' } })).toEqual({
    kind: 'after',
    taskId: 'd',
  })

  const lanes = groupTaskCells(rows, 'inbox', 'updated', taskRowComparator('updated'), { taskGroups: groups })
  // The later keys replace those of source. The origin now names lane and section, and a stands in
  // the lane for tasks without a group.
  const inLanes = planDrag({
    ...source,
    sections: lanes,
    rows: [rows[0]!],
    originKey: `${noGroupKey}\nrecent`,
    view: { groupBy: 'inbox', groupIds: new Set(['g']) },
  })
  // Once groups are lanes of the view, the lane itself takes the card, and the pill on d is no
  // longer a target.
  expect(inLanes.targets.has('g')).toBe(true)
  expect(inLanes.targets.has(pillTarget('d'))).toBe(false)
})
