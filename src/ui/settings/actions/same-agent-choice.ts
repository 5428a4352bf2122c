import { isRecord } from '#common/json/read.ts'
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'

const withSortedKeys = (_name: string, value: unknown) =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1))) : value

/** Whether two stored choices start the same agent in the same way. What a preset says counts more than what stands beside it. */
export const isSameAgentChoice = (one: unknown, other: unknown): boolean =>
  JSON.stringify(parseAgentSelection(one), withSortedKeys) ===
  JSON.stringify(parseAgentSelection(other), withSortedKeys)
