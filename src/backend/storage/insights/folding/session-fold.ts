/*
 * Folds the events and noted facts of one session into rows for its turns, blocks, tool calls,
 * requests, events and subagent runs. Turns come first, because the builders of the other rows are
 * handed the list of turns. The same turn rows are then changed in place: costs, hook facts and
 * models are added, and a last loop counts calls and compactions and measures waits and work. That
 * loop needs the finished calls, blocks and events, so it can't move up.
 */
import type { BlockRow, EventRow, SessionSummary, TurnRow } from '../store/rows.ts'
import type { CommandVocabulary } from '../store/vocabulary.ts'
import type { InsightsEvent, TurnEndEvent, TurnStartEvent } from './events.ts'
import { mergeHookFactsIntoTurns, turnsFromHookFacts } from './hook-facts.ts'
import {
  blockRow,
  compactionRow,
  contextLoadRow,
  matchCompactionOutcomes,
  modelRequestRow,
  occurrenceRow,
  subagentRunRows,
  toolCallRow,
  turnKeyOf,
} from './row-builders.ts'
import type { SessionFacts } from './session-facts.ts'
import { toolCallSubject } from './tool-calls.ts'
import { chargeTurns } from './turn-costs.ts'
import { attachWakePromptIds, finishTurnRow, newTurnRow, resolveTurnModels, type SessionSettings } from './turns.ts'
import { findWork, storedIntervals, type Interval, type Pauses } from './work-times.ts'

/** What the application knows of a session. */
export interface SessionReference {
  sessionId: string
  adapterId: string
  taskId: string | null
  repoId: string | null
  strategy: string | null
  /** Who or what started the session; null when a person did. */
  origin: string | null
  /** The folder in which its agent works. */
  worktreePath: string | null
  /**
   * Serves as the start of the session only when neither its first turn nor its session event has
   * a time.
   */
  createdAt: number | null
  settings: SessionSettings
}

export interface FoldInput {
  reference: SessionReference
  events: readonly InsightsEvent[]
  facts: SessionFacts
  vocabulary: CommandVocabulary
  pauses: Pauses
}

export interface FoldedSession {
  summary: SessionSummary
  /** Events from files that tell of the whole session; absent when no such file was read. */
  fileEvents?: EventRow[]
}

const planTools: readonly string[] = ['ExitPlanMode', 'exit_plan_mode']

/** Turns the events of a session into the rows that are counted. */
export function foldSession({ reference, events, facts, vocabulary, pauses }: FoldInput): FoldedSession {
  // Filtering keeps the order of the events, so the turns come out in the order in which their
  // starts were given.
  const ofType = <Type extends InsightsEvent['type']>(type: Type) =>
    events.filter((event): event is Extract<InsightsEvent, { type: Type }> => event.type === type)
  const [session] = ofType('session')
  // Such a session takes its turns from the noted facts, and turn events among `events` are then
  // passed over.
  const fromHooks = session?.source === 'hooks'
  const turnEvents = fromHooks
    ? turnsFromHookFacts(reference.sessionId, facts).filter((event) => event.type === 'turn')
    : ofType('turn')

  // A copy, because the pushes and the sort below would otherwise change the caller's facts.
  const statuses = [...facts.statuses]
  for (const { at, value } of ofType('status')) {
    // A status without a time can't be put in order or charged to a turn, so it is left out.
    if (at !== null) statuses.push({ at, value: value as SessionFacts['statuses'][number]['value'] })
  }
  // The sort is stable: at equal times a noted status stays ahead of one from the events.
  statuses.sort((one, other) => one.at - other.at)

  const turns = foldTurns(turnEvents, reference, facts)
  const blocks: BlockRow[] = ofType('block').map((event) => blockRow(event, turnKeyOf(event, turns)))
  const rules = {
    subjectOf: (tool: string) => toolCallSubject({ name: tool }, vocabulary),
    isPlanTool: (tool: string) => planTools.includes(tool),
  }
  // The first total of such a session is taken as already paid elsewhere. With totals of 4 and
  // then 5, only 1 is charged.
  const beganElsewhere = reference.origin === 'import' && session?.source === 'log'
  chargeTurns(turns, { ...facts, statuses }, { beganElsewhere })
  mergeHookFactsIntoTurns(turns, blocks, { ...facts, statuses }, rules)
  // Needs the whole list, since a model reported by one turn can settle the name selected in
  // another.
  resolveTurnModels(turns)

  const toolCalls = ofType('tool_call').map((event) => toolCallRow(event, turns))
  const callTurns = new Map(toolCalls.map((call) => [call.call_key, call.turn_key]))
  const eventRows: EventRow[] = []
  const fileRows: EventRow[] = []
  for (const event of events) {
    // Rows from files are kept apart, so they neither take part in matching compaction outcomes
    // nor count in a turn's `compactions`.
    const rows = event.fromFile ? fileRows : eventRows
    if (event.type === 'context_load') rows.push(contextLoadRow(event, turns))
    else if (event.type === 'compaction') rows.push(compactionRow(event, turns))
    else if (event.type === 'event') rows.push(occurrenceRow(event, turns))
  }
  matchCompactionOutcomes(eventRows, ofType('compaction_marker'))

  for (const { turnKey } of ofType('steer')) {
    // A steer whose turn isn't in the list is dropped.
    const turn = turns.find((row) => row.turn_key === turnKey)
    if (turn) turn.steers += 1
  }
  const silencesOfTurn = new Map(
    turnEvents.flatMap((event) =>
      event.phase === 'start' && event.silences ? [[event.turnKey, event.silences] as const] : [],
    ),
  )
  const callsOfTurn = Map.groupBy(toolCalls, (row) => row.turn_key)
  const blocksOfTurn = Map.groupBy(blocks, (row) => row.turn_key)
  const eventsOfTurn = Map.groupBy(eventRows, (row) => row.turn_key)
  for (const turn of turns) {
    const ownCalls = callsOfTurn.get(turn.turn_key) ?? []
    turn.tool_calls = ownCalls.length
    turn.tool_failures = ownCalls.filter(({ status }) => status === 'failed').length
    turn.compactions = (eventsOfTurn.get(turn.turn_key) ?? []).filter(({ kind }) => kind === 'compaction').length
    const silences = silencesOfTurn.get(turn.turn_key)
    // A turn that is still open is measured up to its last sign of life. Without one, the end
    // stays unknown.
    const end = turn.ended_at ?? silences?.last ?? null
    const waits = waitsOf(blocksOfTurn.get(turn.turn_key) ?? [], end)
    // Set before the check below, so that turns without a usable beginning or end still get their
    // blocked time.
    turn.blocked_ms = timeCovered(waits)
    if (turn.started_at === null || end === null || end < turn.started_at) continue
    // Without gathered silences the whole turn counts as a single one. Where pauses were never
    // noted, a turn of 70 minutes then has no work at all, while one of 50 minutes loses only its
    // waits and any known pauses.
    const whole: Interval = [turn.started_at, end]
    // Hooks tell of nothing within a turn.
    const work = findWork(whole, { silences: silences?.found ?? [whole], waits, pauses })
    // Compares with `ended_at` and not with `end`, so an open turn always stores its intervals.
    // One that began at 1000 and last gave a sign at 5000 stores [[1000,5000]], which its row
    // couldn't tell otherwise.
    turn.intervals = storedIntervals(work, [turn.started_at, turn.ended_at])
  }

  return {
    summary: {
      session: {
        session_id: reference.sessionId,
        task_id: reference.taskId,
        started_at: turns[0]?.started_at ?? session?.at ?? reference.createdAt,
        created_at: reference.createdAt,
        adapter_id: reference.adapterId,
        repo_id: reference.repoId,
        strategy: reference.strategy,
        origin: reference.origin,
        source: session?.source ?? null,
      },
      turns,
      toolCalls,
      blocks,
      requests: ofType('request').map((event) => modelRequestRow(event, turns)),
      events: eventRows,
      runs: subagentRunRows(ofType('subagent_run'), callTurns, turns),
    },
    ...(events.some((event) => event.fromFile) && { fileEvents: fileRows }),
  }
}

/**
 * Pairs starts with ends by turn key. An end without a start makes no row, a start without an end
 * leaves the turn open, and of several ends with one key the last counts.
 */
function foldTurns(
  events: readonly (TurnStartEvent | TurnEndEvent)[],
  { settings }: SessionReference,
  { marks }: SessionFacts,
): TurnRow[] {
  const starts = events.filter((event) => event.phase === 'start')
  const ends = new Map(events.filter((event) => event.phase === 'end').map((event) => [event.turnKey, event]))
  const turns = starts.map(newTurnRow)
  // Must come before `finishTurnRow`, which finds the marks of a turn by its prompt id.
  attachWakePromptIds(turns, marks)
  // With prompts noted at 5000 and 8000, a turn begun at 4000 may take the session's settings and
  // one begun at 6000 may not. Without any noted start this is Infinity, so the settings may serve
  // every turn.
  const notedSince = Math.min(...[...marks.values()].map((mark) => mark.start?.at ?? Infinity))
  for (const [index, turn] of turns.entries()) {
    // `turns` was mapped from `starts`, so the same index belongs to the same turn.
    const start = starts[index]!
    const end = ends.get(turn.turn_key)
    const fillFromSettings = turn.started_at === null || turn.started_at < notedSince
    finishTurnRow(turn, start, end, { settings, marks, fillFromSettings })
    const previous = turns[index - 1]
    if (!previous) continue
    // The previous row was finished in the last pass of this loop. If that turn never ended, this
    // stays null.
    turn.follows = previous.stop_reason ?? previous.end_kind
    if (turn.started_at !== null && previous.ended_at !== null) {
      // A turn that began before the previous one ended has no idle time, rather than a negative
      // one.
      turn.idle_before_ms = Math.max(0, turn.started_at - previous.ended_at)
    }
  }
  return turns
}

/** The times during which the agent waited for the person. A wait without an answer lasts until the end of the turn. */
const waitsOf = (blocks: readonly BlockRow[], turnEnd: number | null): Interval[] =>
  blocks.flatMap(({ asked_at: from, answered_at: answered }): Interval[] => {
    const to = answered ?? turnEnd
    // Drops waits that have no known beginning or end, or that end no later than they began.
    return from === null || to === null || to <= from ? [] : [[from, to]]
  })

/** How long the waits lasted. Where they overlap, the time counts once. */
function timeCovered(waits: readonly Interval[]): number {
  let covered = 0
  let until = -Infinity
  // The sum is right only in order of beginning, since `until` remembers just the furthest end so
  // far.
  for (const [from, to] of waits.toSorted(([one], [other]) => one - other)) {
    // Waits of 0 to 10, 5 to 15 and 12 to 13 add 10, 5 and 0, which makes 15.
    covered += Math.max(0, to - Math.max(from, until))
    until = Math.max(until, to)
  }
  return covered
}
