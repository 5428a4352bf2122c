/*
 * Builds the rows of turns in steps and finds the turn that was running at a given time. A row
 * starts out blank from the turn's start, may then receive a prompt id from a mark, and is
 * completed with the end, the settings and the usage. Models are resolved last, over all turns
 * together. The steps change the rows in place and rely on this order: marks are found by prompt
 * id, and `model_source` tells the last step where a selected name came from.
 */
import { textOf } from '#common/json/read.ts'
import type { TurnRow, UsageColumns } from '../store/rows.ts'
import type { TokenUsage, TurnEnd, TurnStart } from './events.ts'
import { modelColumns } from './model-ids.ts'
import type { PromptMarks } from './session-facts.ts'
import { countOf } from './tool-calls.ts'

/**
 * Null stands for a number that nobody told, as distinct from a count of 0.
 */
const noUsage: UsageColumns = {
  input_tokens: null,
  output_tokens: null,
  thought_tokens: null,
  cache_read_tokens: null,
  cache_write_tokens: null,
}

/**
 * Accepts unchecked values, since marks hold plain JSON. A count of 12.6 becomes 13, and -1
 * becomes null.
 */
export function usageColumns(usage: Partial<Record<keyof TokenUsage, unknown>> | undefined): UsageColumns {
  if (!usage) return noUsage
  return {
    input_tokens: countOf(usage.input) ?? null,
    output_tokens: countOf(usage.output) ?? null,
    thought_tokens: countOf(usage.thought) ?? null,
    cache_read_tokens: countOf(usage.cacheRead) ?? null,
    cache_write_tokens: countOf(usage.cacheWrite) ?? null,
  }
}

/**
 * Counters begin at 0 and are filled in by `foldSession`; what isn't known yet is null.
 */
export function newTurnRow(start: TurnStart): TurnRow {
  return {
    turn_key: start.turnKey,
    prompt_id: start.promptId ?? null,
    started_at: start.at,
    ended_at: null,
    duration_ms: null,
    intervals: null,
    stop_reason: null,
    end_kind: null,
    steers: 0,
    rewound_at: null,
    prompt_origin: start.promptOrigin ?? 'user',
    prompt_chars: start.promptChars ?? null,
    idle_before_ms: null,
    follows: null,
    model_id: null,
    model_reported: null,
    model_selected: null,
    model_source: null,
    model_family: null,
    model_version: null,
    model_variant: null,
    mode_id: null,
    effort: null,
    account_id: null,
    approx: 0,
    ...noUsage,
    usage_scope: null,
    usage_source: null,
    cost_amount: null,
    cost_currency: null,
    context_used_start: start.contextUsed ?? null,
    context_used_end: null,
    context_size: start.contextSize ?? null,
    tool_calls: 0,
    tool_failures: 0,
    blocked_ms: 0,
    compactions: 0,
  }
}

/** The settings with which a session was started. */
export interface SessionSettings {
  modelId: string | null
  effort: string | null
  accountId: string | null
}

export interface TurnContext {
  settings: SessionSettings
  marks: ReadonlyMap<string, PromptMarks>
  /**
   * Whether the session's settings stand in for those of its prompts, because none were noted when the prompts were
   * sent.
   */
  fillFromSettings: boolean
}

/**
 * Expects a row from `newTurnRow` whose prompt id is final. Without an end, the end columns stay
 * null and the turn counts as open.
 */
export function finishTurnRow(row: TurnRow, start: TurnStart, end: TurnEnd | undefined, context: TurnContext): void {
  const { settings, fillFromSettings } = context
  const marks = row.prompt_id === null ? undefined : context.marks.get(row.prompt_id)
  if (end) {
    row.ended_at = end.at
    // Null when either time is unknown, and 0 when the end is noted before the start.
    row.duration_ms = end.at === null || row.started_at === null ? null : Math.max(0, end.at - row.started_at)
    row.stop_reason = end.stopReason ?? null
    row.end_kind = end.implicit ? 'implicit' : 'complete'
    row.context_used_end = end.contextUsed ?? null
    row.context_size = end.contextSize ?? row.context_size
  }
  row.model_reported = end?.modelId ?? start.modelId ?? null

  const sent = marks?.start?.value
  row.model_selected = textOf(sent?.model) ?? null
  // The mode told with the start goes before the one noted when the prompt was sent.
  row.mode_id = start.modeId ?? textOf(sent?.mode) ?? null
  row.effort = textOf(sent?.effort) ?? null
  row.account_id = textOf(sent?.account) ?? null
  // The settings apply only when no start mark exists. A mark that lacks a model leaves the
  // selected model null instead of borrowing it.
  if (!sent && fillFromSettings) {
    if (row.model_reported === null && settings.modelId !== null) {
      row.model_selected = settings.modelId
      // `resolveTurnModels` keeps this source, because it sets 'selected' only where none is
      // given.
      row.model_source = 'session_setting'
    }
    row.effort = settings.effort
    row.account_id = settings.accountId
    // Exact only when the transcript itself told the model; otherwise the row rests on settings
    // that may have changed since.
    row.approx = start.source === 'transcript' && row.model_reported !== null ? 0 : 1
  }

  if (end?.usage) {
    Object.assign(row, usageColumns(end.usage))
    row.usage_scope = 'turn_total'
    row.usage_source = 'transcript'
  }
  const answered = marks?.end?.value
  if (answered) {
    // Comes after the transcript's usage and replaces all of its columns, also with null. If the
    // transcript told 900 input tokens and the mark tells none, the column ends as null, so
    // figures of two sources never mix.
    Object.assign(row, usageColumns(answered))
    row.usage_scope = textOf(answered.scope) ?? null
    row.usage_source = 'acp'
  }
}

const wakeToleranceMs = 1000

/** Origins of prompts that nobody typed, and whose id the transcript doesn't tell. */
export const wakingOrigins: readonly unknown[] = ['inbox_wake', 'limit_continue', 'turn_retry']

/** Gives turns that Orvane began by itself the id of their prompt, which stands in the mark made at the same moment. */
export function attachWakePromptIds(turns: readonly TurnRow[], marks: ReadonlyMap<string, PromptMarks>): void {
  const known = new Set(turns.map((turn) => turn.prompt_id))
  for (const [promptId, { start }] of marks) {
    // An id that a turn already carries is not given out again.
    if (!start || known.has(promptId)) continue
    let nearest: TurnRow | undefined
    let distance = wakeToleranceMs
    for (const turn of turns) {
      // Turns that got an id from an earlier mark are skipped, so each takes one at most.
      if (!wakingOrigins.includes(turn.prompt_origin) || turn.prompt_id !== null || turn.started_at === null) continue
      const apart = Math.abs(turn.started_at - start.at)
      // For a mark at 10000, a turn at 9200 is 800 away and one at 10300 only 300, so the second
      // wins. The extra condition lets in a turn exactly 1000 away, and at equal distance the
      // earlier candidate stays.
      if (apart < distance || (!nearest && apart === distance)) [nearest, distance] = [turn, apart]
    }
    if (nearest) nearest.prompt_id = promptId
  }
}

/**
 * Completes the models of turns. A model is selected by a name that may stand for another one, so what one turn
 * reported about the name is used for others, too.
 */
export function resolveTurnModels(turns: readonly TurnRow[]): void {
  // Filled in a pass of its own, so that a later turn can also explain the name selected in an
  // earlier one.
  const reportedFor = new Map<string, Set<string>>()
  for (const { model_reported: reported, model_selected: selected, model_source: source } of turns) {
    if (reported === null || selected === null || source !== null) continue
    reportedFor.set(selected, (reportedFor.get(selected) ?? new Set()).add(reported))
  }
  for (const turn of turns) {
    if (turn.model_reported !== null) {
      turn.model_id = turn.model_reported
      turn.model_source = 'reported'
    } else if (turn.model_selected !== null) {
      const reported = [...(reportedFor.get(turn.model_selected) ?? [])]
      // If turns that selected "fast" reported only "m-2", a silent turn with "fast" gets "m-2".
      // Once "m-3" was reported for it as well, the name is ambiguous and stays "fast".
      turn.model_id = reported.length === 1 ? reported[0]! : turn.model_selected
      turn.model_source ??= 'selected'
    }
    // Must follow the choice of `model_id`, from which these columns are derived.
    Object.assign(turn, modelColumns(turn.model_id))
  }
}

/** The last turn that had begun at a time, whether or not it had ended. */
export function turnInEffect(turns: readonly TurnRow[], at: number | null): TurnRow | undefined {
  // Relies on turns being in order of their beginning. With turns begun at 100 and 200, a time of
  // 150 finds the first, 200 the second and 50 none.
  return at === null ? undefined : turns.findLast((turn) => turn.started_at !== null && turn.started_at <= at)
}
