import { finiteNumberOf } from '#common/json/read.ts'
import type { TokenUsage } from '#backend/storage/insights/folding/events.ts'

export const tokensOf = (value: unknown) => Math.max(0, finiteNumberOf(value) ?? 0)

/** The token usage of a program that counts what was cached as input, too. */
export function usageOfWholeInput(counts: Record<keyof TokenUsage, unknown>): TokenUsage {
  const [cacheRead, cacheWrite] = [tokensOf(counts.cacheRead), tokensOf(counts.cacheWrite)]
  const input = Math.max(0, tokensOf(counts.input) - cacheRead - cacheWrite)
  return { input, output: tokensOf(counts.output), cacheRead, cacheWrite, thought: tokensOf(counts.thought) }
}
