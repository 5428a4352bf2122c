/*
 * Reads facts out of single rollout records: settings and usage, touched paths, prompt-cache
 * events, facts of a turn and why it stopped. Each exported function takes one parsed record of
 * unknown shape, keeps nothing between calls, and answers null or undefined when the record says
 * nothing of its kind. turnFactsOf builds on promptCacheEventOf, so both give a request the same
 * id and the same split of its input tokens.
 */
import type { RateLimitReading } from '#common/agents/usage.ts'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type { PromptCacheEvent } from '#backend/agents/adapters/members/transcripts.ts'
import { tokensOf } from '#backend/agents/adapters/shared/token-usage.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import { readCodexRateLimits } from '../usage/windows.ts'
import { completedItemOf, eventOf, outputTextsOf, payloadOf, timeOf, toolOutputOf } from './records.ts'

/**
 * A token count is settled at once, even when it yields nothing. Applied settings without a mode
 * we know end in null, as they are no turn context either.
 */
export function observationOf(record: unknown): ObservedSettings | null {
  const count = eventOf(record, 'token_count')
  if (count) return observeUse(count, timeOf(record))
  const applied = recordOf(eventOf(record, 'thread_settings_applied')?.thread_settings)
  const modeId = applied && pickedModeOf(applied)
  if (modeId) return withoutUndefined({ modeId, settingsObservedAt: timeOf(record) })
  const context = payloadOf(record, 'turn_context')
  if (!context) return null
  const settings = withoutUndefined({
    modelId: textOf(context.model),
    effortId: textOf(context.effort),
    modeId: modeOf(context),
    collaborationModeId: textOf(recordOf(context.collaboration_mode)?.mode),
  })
  // The time is added after the check, since a time alone would be no observation.
  return Object.keys(settings).length > 0 ? withoutUndefined({ ...settings, settingsObservedAt: timeOf(record) }) : null
}

/**
 * Tells the mode from sandbox and approval together. Read-only holds with any approval, full
 * access needs `never`, and a pairing that fits no mode gives undefined instead of the nearest
 * one.
 */
function modeOf({ sandbox_policy, approval_policy: approval, approvals_reviewer: reviewer }: JsonRecord) {
  const sandbox = recordOf(sandbox_policy)?.type
  if (sandbox === 'read-only') return 'read-only'
  if (sandbox === 'danger-full-access' && approval === 'never') return 'agent-full-access'
  if (sandbox !== 'workspace-write' || approval !== 'on-request') return undefined
  // Both modes share sandbox and approval; the reviewer alone tells them apart.
  return reviewer === 'auto_review' ? 'agent' : 'workspace-write'
}

const sandboxOfProfile: Partial<Record<string, string>> = {
  ':read-only': 'read-only',
  ':workspace': 'workspace-write',
  ':danger-full-access': 'danger-full-access',
}

/**
 * The mode that the person has picked inside the program. Without it, we would hear of the mode only when the next turn
 * begins.
 */
function pickedModeOf(settings: JsonRecord) {
  // An unknown profile leaves the type undefined, and modeOf then finds no mode.
  const type = sandboxOfProfile[textOf(recordOf(settings.active_permission_profile)?.id) ?? '']
  // The profile takes the place of any sandbox policy in the settings. `:workspace` with
  // `on-request` and the reviewer `auto_review` gives `agent`.
  return modeOf({ ...settings, sandbox_policy: { type } })
}

function observeUse(count: JsonRecord, at: number | undefined): ObservedSettings | null {
  const info = recordOf(count.info)
  // Minus one stands for a missing count, because zero used tokens is a real reading.
  const usedTokens = finiteNumberOf(recordOf(info?.last_token_usage)?.total_tokens) ?? -1
  const sizeTokens = finiteNumberOf(info?.model_context_window) ?? 0
  // Also keeps the percentage from dividing by zero: 50,000 of 200,000 tokens gives 25.
  const hasWindow = usedTokens >= 0 && sizeTokens > 0
  const rateLimits = rateLimitsOf(recordOf(count.rate_limits) ?? {}, at)
  if (!hasWindow && rateLimits.length === 0) return null
  return {
    ...(hasWindow && { contextWindow: { usedTokens, sizeTokens, usedPercentage: (usedTokens / sizeTokens) * 100 } }),
    ...(rateLimits.length > 0 && withoutUndefined({ rateLimits, rateLimitsObservedAt: at })),
  }
}

/**
 * The account's limits. The limit of a single model has an id of its own, and says nothing of the account; older
 * records name none.
 */
function rateLimitsOf(limits: JsonRecord, at: number | undefined): RateLimitReading[] {
  const [primary, secondary] = [limits.primary, limits.secondary].map((value) => {
    const { window_minutes, used_percent, resets_at, resets_in_seconds } = recordOf(value) ?? {}
    // Without an absolute time, the seconds left are added to the record's time: written at
    // 1,700,000,000,500 ms with 60 s left, it resets at 1,700,000,060. If either part is missing
    // the result is NaN, not a false time.
    const resetsAt =
      finiteNumberOf(resets_at) ?? Math.floor((at ?? NaN) / 1000) + (finiteNumberOf(resets_in_seconds) ?? NaN)
    return { windowDurationMins: window_minutes, usedPercent: used_percent, resetsAt }
  })
  return readCodexRateLimits({ limitId: limits.limit_id ?? 'codex', primary, secondary })
}

/**
 * A declined change touched nothing. A moved file counts under both names: `a.ts` with the
 * `move_path` `b.ts` gives both paths.
 */
export function touchedPathsOf(record: unknown): string[] | undefined {
  const item = completedItemOf(record, 'FileChange')
  if (item?.status === 'declined') return undefined
  const changes = recordOf((item ?? eventOf(record, 'patch_apply_end'))?.changes) ?? {}
  const paths = Object.entries(changes).flatMap(([path, change]) => [path, textOf(recordOf(change)?.move_path) ?? ''])
  return paths.some(Boolean) ? paths.filter(Boolean) : undefined
}

export function promptCacheEventOf(record: unknown): PromptCacheEvent | undefined {
  const { type, timestamp: at } = recordOf(record) ?? {}
  // A compaction counts as the start of a turn, with a mark of its own.
  if (type === 'compacted') return { kind: 'turn-start', compaction: true }
  if (eventOf(record, 'task_started')) return { kind: 'turn-start' }
  const info = recordOf(eventOf(record, 'token_count')?.info)
  const usage = recordOf(info?.last_token_usage)
  // A record without a text timestamp or without input tokens describes no request.
  if (!usage || !isText(at) || tokensOf(usage.input_tokens) === 0) return undefined
  const [cacheRead, cacheWrite] = [tokensOf(usage.cached_input_tokens), tokensOf(usage.cache_write_input_tokens)]
  // The count is written again whenever the limits move; the running total tells one request from the next.
  const id = String(finiteNumberOf(recordOf(info!.total_token_usage)?.total_tokens) ?? at)
  // The input count includes the cached tokens: 10,000 with 8,000 read and 500 written leaves
  // 1,500. It is held at zero if the parts exceed the whole.
  const input = Math.max(0, tokensOf(usage.input_tokens) - cacheRead - cacheWrite)
  return { kind: 'request', id, at, input, cacheRead, cacheWrite }
}

/**
 * One record gives facts of a request or of a tool, not both; the request is tried first.
 */
export function turnFactsOf(record: unknown): TurnFacts | null {
  return requestFactsOf(record) ?? toolFactsOf(record)
}

function requestFactsOf(record: unknown): TurnFacts | null {
  // This record names the model that answered, and is used for that alone.
  const model = textOf(payloadOf(record, 'token_usage_record')?.model)
  if (model) return { model: { id: model, declared: 'response' } }
  const event = promptCacheEventOf(record)
  if (event?.kind !== 'request') return null
  const { id, input, cacheRead, cacheWrite } = event
  // The cache event has no output counts, so they are read from the same usage again.
  const usage = recordOf(recordOf(eventOf(record, 'token_count')?.info)?.last_token_usage)
  const [output, thought] = [tokensOf(usage?.output_tokens), tokensOf(usage?.reasoning_output_tokens)]
  return { request: { id, input, output, cacheRead, cacheWrite, thought } }
}

function toolFactsOf(record: unknown): TurnFacts | null {
  const { call_id: callId, output } = toolOutputOf(record) ?? {}
  // An output is either one text or a list of parts; both become a list, so that the length can be
  // summed.
  const texts = isText(output) ? [output] : outputTextsOf(output)
  const [first] = texts
  if (!isText(callId) || first === undefined) return null
  // Only the beginning of the first text decides. With neither phrase `kind` is false, and no
  // failure is reported.
  const kind = first.startsWith('aborted before dispatch')
    ? 'interrupted'
    : first.startsWith('Script failed') && 'other'
  const chars = texts.reduce((sum, text) => sum + text.length, 0)
  return { toolResults: [{ callId, chars }], ...(kind && { toolFailure: { callId, kind } }) }
}

/**
 * Undefined for a record that doesn't end a turn.
 */
export function stopReasonOf(record: unknown): string | undefined {
  return eventOf(record, 'task_complete') ? 'end_turn' : eventOf(record, 'turn_aborted') && 'cancelled'
}
