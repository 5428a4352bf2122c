/*
 * Reads the settings and usage that a program reports in its status line. Two readers, one for
 * each format, take the members that differ, and `readingOf` adds the folder, context window and
 * cost that they share. Null means that the line isn't in the reader's format or holds nothing of
 * use.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ContextWindowReading, Cost, ObservedSettings } from '#common/session/observed-settings.ts'

/** The model that Claude Code names in a message that it wrote itself. */
const placeholderModelId = '<synthetic>'

export function readContextWindow(value: unknown): ContextWindowReading | null {
  if (!isRecord(value)) return null
  const sizeTokens = finiteNumberOf(value.context_window_size)
  const usedPercentage = finiteNumberOf(value.used_percentage)
  // Both numbers are required, even when token counts are sent.
  if (sizeTokens === undefined || usedPercentage === undefined) return null
  const count = (name: string) => finiteNumberOf(recordOf(value.current_usage)?.[name]) ?? 0
  const counted = count('input_tokens') + count('cache_creation_input_tokens') + count('cache_read_input_tokens')
  // Counts that are missing or add up to 0 give way to an estimate: 10 percent of 200,000 is
  // 20,000.
  const usedTokens = counted > 0 ? counted : Math.round((usedPercentage / 100) * sizeTokens)
  return { usedTokens, sizeTokens, usedPercentage }
}

export function readStatusLine(value: unknown): ObservedSettings | null {
  if (!isRecord(value) || !isText(value.session_id)) return null
  const modelId = textOf(recordOf(value.model)?.id)
  // A limit without a usable percentage is left out; one without a reset time stays, with null.
  const rateLimits = Object.entries(recordOf(value.rate_limits) ?? {}).flatMap(([window, limit]) => {
    const usedPercentage = finiteNumberOf(recordOf(limit)?.used_percentage)
    const resetsAt = finiteNumberOf(recordOf(limit)?.resets_at) ?? null
    return usedPercentage === undefined ? [] : { window, usedPercentage, resetsAt }
  })
  return readingOf(value, {
    modelId: modelId === placeholderModelId ? undefined : modelId,
    effortId: textOf(recordOf(value.effort)?.level),
    rateLimits: rateLimits.length > 0 ? rateLimits : undefined,
  })
}

export function readAntigravityStatusLine(value: unknown): ObservedSettings | null {
  if (!isRecord(value) || value.product !== 'antigravity') return null
  const id = value.conversation_id
  // Any state but `working`, even a missing one, counts as no active turn.
  return readingOf(value, {
    modelId: textOf(recordOf(value.model)?.id),
    effortId: textOf(recordOf(value.model)?.effort),
    conversation: isText(id) ? { id, turnActive: value.agent_state === 'working' } : undefined,
  })
}

function readingOf(line: JsonRecord, own: ObservedSettings): ObservedSettings | null {
  // The workspace's current folder goes before the plain `cwd`.
  const reading = withoutUndefined({
    ...own,
    cwd: textOf(recordOf(line.workspace)?.current_dir) ?? textOf(line.cwd),
    contextWindow: readContextWindow(line.context_window) ?? undefined,
    cost: readCost(line.cost),
  })
  return Object.keys(reading).length > 0 ? reading : null
}

function readCost(value: unknown): Cost | undefined {
  const amount = finiteNumberOf(recordOf(value)?.total_cost_usd)
  // A cost of 0 is kept; a negative one is not.
  return amount !== undefined && amount >= 0 ? { amount, currency: 'USD' } : undefined
}
