import type { BlockRow, EventRow, ModelRequestRow, SubagentRunRow, ToolCallRow, TurnRow } from '../store/rows.ts'
import type {
  BlockEvent,
  CompactionMarkerEvent,
  ContextLoadEvent,
  CompactionEvent,
  ModelRequestEvent,
  OccurrenceEvent,
  SubagentRunEvent,
  ToolCallEvent,
} from './events.ts'
import { modelColumns } from './model-ids.ts'
import { turnInEffect, usageColumns } from './turns.ts'
import { storedIntervals } from './work-times.ts'

/** The key of the turn that an event names, or else of the turn that ran at its time. */
export function turnKeyOf(event: { at: number | null; turnKey?: number }, turns: readonly TurnRow[]): number | null {
  return event.turnKey ?? turnInEffect(turns, event.at)?.turn_key ?? null
}

export function toolCallRow(event: ToolCallEvent, turns: readonly TurnRow[]): ToolCallRow {
  return {
    turn_key: turnKeyOf(event, turns),
    at: event.at,
    call_key: event.callKey,
    subject: event.subject ?? null,
    kind: event.kind,
    status: event.status,
    asked: event.asked ? 1 : 0,
    in_subagent: event.inSubagent ? 1 : 0,
    path_key: event.pathKey ?? null,
    result_chars: event.resultChars ?? null,
  }
}

export function blockRow(event: BlockEvent, turnKey: number | null): BlockRow {
  return {
    turn_key: turnKey,
    block_key: event.blockKey,
    kind: event.kind,
    asked_at: event.at,
    seen_at: null,
    answered_at: event.answeredAt,
    outcome: event.outcome,
    subject: event.subject ?? null,
    answered_by: event.answeredBy,
    shape: event.shape?.flags ?? null,
    shape_parts: event.shape?.parts ?? null,
    reason_kind: event.reasonKind ?? null,
    suggested_rules: event.suggestedRules ?? null,
  }
}

export function modelRequestRow(event: ModelRequestEvent, turns: readonly TurnRow[]): ModelRequestRow {
  const { runKey, parentCallKey } = event
  return {
    turn_key: runKey === undefined ? turnKeyOf(event, turns) : null,
    request_key: event.requestKey,
    at: event.at,
    ...usageColumns(event.usage),
    is_subagent: runKey === undefined ? 0 : 1,
    run_key: runKey ?? null,
    parent_call_key: parentCallKey ?? null,
    call_keys: JSON.stringify(event.callKeys),
  }
}

export function contextLoadRow(event: ContextLoadEvent, turns: readonly TurnRow[]): EventRow {
  return {
    turn_key: turnKeyOf(event, turns),
    at: event.at,
    kind: 'context_load',
    name: event.category,
    value: event.chars,
    outcome: event.phase,
  }
}

export function occurrenceRow(event: OccurrenceEvent, turns: readonly TurnRow[]): EventRow {
  const { at, kind, name, outcome = null } = event
  return { turn_key: turnKeyOf(event, turns), at, kind, name, value: null, outcome }
}

export function compactionRow(event: CompactionEvent, turns: readonly TurnRow[]): EventRow {
  const { at, contextBefore: value, mode: outcome } = event
  return { turn_key: turnKeyOf(event, turns), at, kind: 'compaction', name: null, value, outcome }
}

/** How far apart the agent's own report of a compaction may be from that in its transcript. */
const compactionToleranceMs = 120_000

/** Adds to compactions who began them. The agent's report may not say so, but a marker of the same compaction does. */
export function matchCompactionOutcomes(events: readonly EventRow[], markers: readonly CompactionMarkerEvent[]): void {
  const open = events.filter(
    ({ kind, outcome, value, at }) => kind === 'compaction' && outcome === null && value !== null && at !== null,
  )
  const isSame = (event: EventRow, marker: CompactionMarkerEvent) =>
    marker.contextBefore === event.value &&
    marker.at !== null &&
    Math.abs(marker.at - event.at!) <= compactionToleranceMs
  const matches = open.map((event) => ({ event, found: markers.filter((marker) => isSame(event, marker)) }))
  for (const { event, found } of matches) {
    const [marker] = found
    if (marker && found.length === 1 && open.filter((other) => isSame(other, marker)).length === 1) {
      event.outcome = marker.mode
    }
  }
}

/** `callTurns` holds the turn of each tool call, by the call's key. */
export function subagentRunRows(
  runs: readonly SubagentRunEvent[],
  callTurns: ReadonlyMap<string, number | null>,
  turns: readonly TurnRow[],
): SubagentRunRow[] {
  const byKey = new Map(runs.map((run) => [run.runKey, run]))

  function findTurn(run: SubagentRunEvent): { turn_key: number | null; approx: 0 | 1 } {
    const visited = new Set<SubagentRunEvent>()
    let current = run
    for (;;) {
      visited.add(current)
      const turnKey = current.parentCallKey === undefined ? null : callTurns.get(current.parentCallKey)
      if (turnKey != null) return { turn_key: turnKey, approx: 0 }
      const parent: SubagentRunEvent | undefined =
        current.parentRunKey === undefined ? undefined : byKey.get(current.parentRunKey)
      if (!parent || visited.has(parent)) break
      current = parent
    }
    return { turn_key: turnInEffect(turns, current.spawnedAt ?? current.startedAt)?.turn_key ?? null, approx: 1 }
  }

  return runs.map((run) => ({
    ...findTurn(run),
    run_key: run.runKey,
    parent_run_key: run.parentRunKey ?? null,
    subagent_type: run.subagentType ?? null,
    model_reported: run.modelId ?? null,
    ...modelColumns(run.modelId ?? null),
    started_at: run.startedAt,
    ended_at: run.endedAt,
    active_ms: run.activeMs,
    intervals: run.intervals ? storedIntervals(run.intervals, [run.startedAt, run.endedAt]) : null,
    ...usageColumns(run.usage),
    requests: run.requests ?? null,
    tool_calls: run.toolCalls ?? null,
  }))
}
