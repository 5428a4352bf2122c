/*
 * Turns the usage in a prompt's answer into `lastPromptUsage`, and also feeds the session's
 * `promptCache` when the adapter declares how its agent counts. Turn totals are added up over
 * prompts, while counts of a last request replace the ones before.
 */
import type { PromptResponse } from '@agentclientprotocol/sdk/unstable'
import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import type { ChatSession } from '../state.ts'

/** The tokens of the last prompt; null where the agent didn't say. */
export interface PromptUsage {
  scope: 'turn_total' | 'last_request' | null
  input: number | null
  output: number | null
  thought: number | null
  cacheRead: number | null
  cacheWrite: number | null
}

/** Stores what a prompt has cost, by the agent's answer. */
export function recordPromptUsage(session: ChatSession, answer: PromptResponse): void {
  const reportsAs = session.initializedAdapter.acpPromptUsage
  const usage = recordOf(answer.usage)
  const count = (name: string) => {
    const value = finiteNumberOf(usage?.[name])
    // Zero is a real count and stays; missing, negative or non-finite values become null.
    return value !== undefined && value >= 0 ? value : null
  }
  const input = count('inputTokens')
  const cacheRead = count('cachedReadTokens')
  const cacheWrite = count('cachedWriteTokens')
  session.lastPromptUsage = {
    scope: reportsAs === 'turn-total' ? 'turn_total' : reportsAs ? 'last_request' : null,
    input,
    output: count('outputTokens'),
    thought: count('thoughtTokens'),
    cacheRead,
    cacheWrite,
  }
  // Output or thought tokens alone don't touch the cache figures; at least one of the three input
  // counts must be known.
  if (!reportsAs || (input ?? cacheRead ?? cacheWrite) === null) return
  const counts = {
    input: input ?? 0,
    cacheRead: cacheRead ?? 0,
    cacheWrite: cacheWrite ?? 0,
    at: new Date().toISOString(),
  }
  if (reportsAs !== 'turn-total') {
    session.promptCache.lastRequest = counts
    return
  }
  const before = session.promptCache.turnTotal
  // Once partial, the sum stays partial; the session's flag decides only for the first entry.
  const isPartial = before?.partial ?? session.promptCacheStartsPartial
  // With 100 input tokens so far and 50 in this answer, 150 are stored.
  session.promptCache.turnTotal = {
    input: (before?.input ?? 0) + counts.input,
    cacheRead: (before?.cacheRead ?? 0) + counts.cacheRead,
    cacheWrite: (before?.cacheWrite ?? 0) + counts.cacheWrite,
    at: counts.at,
    ...(isPartial && { partial: true as const }),
  }
}
