import type { UsageResult } from '#common/agents/usage.ts'

/** The newer of two usages: answers and events may overtake one another. */
export const newerUsage = (before: UsageResult | undefined, next: UsageResult): UsageResult =>
  before && before.epoch === next.epoch && (before.revision ?? 0) > (next.revision ?? 0) ? before : next
