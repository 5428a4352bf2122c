/*
 * Merges what several metric answers say about their gaps into one summary for a card. Notes are
 * joined by wording, agents by id, and the share of exact rows is worked out last from the summed
 * agents.
 */
import type { AdapterCoverage, MetricCoverage } from '#common/insights/metrics.ts'

/** How complete the data behind a card are, over all the answers that it shows. */
export interface MergedCoverage {
  partial: boolean
  notes: string[]
  /** Agents that tell some of it, or nothing. */
  adapters: Pick<AdapterCoverage, 'adapterId' | 'status' | 'reason'>[]
  /** The share of rows with a true value, from 0 to 1; null when nobody knows. */
  exactShare: number | null
  byAgent: Pick<AdapterCoverage, 'adapterId' | 'rows' | 'noValue'>[]
  /** Rows without a value. */
  missing: number
}

export function mergeMetricCoverage(coverages: readonly MetricCoverage[]): MergedCoverage {
  const notes = new Map<string, string>()
  for (const note of coverages.flatMap((each) => each.notes)) {
    // "3 of 5 turns" and "12 of 40 turns" both become "# of # turns", so the first one stands for
    // both.
    const pattern = note.replaceAll(/\d+/g, '#')
    if (!notes.has(pattern)) notes.set(pattern, note)
  }

  const statuses = new Map<string, MergedCoverage['adapters'][number]>()
  const byAgent = new Map<string, MergedCoverage['byAgent'][number]>()
  let missing = 0
  for (const { adapterId, rows, noValue, status, reason } of coverages.flatMap((each) => each.adapters)) {
    missing += noValue
    // An agent without rows is left out of the sums, but its status can still be told below.
    if (rows > 0) {
      const agent = byAgent.get(adapterId) ?? { adapterId, rows: 0, noValue: 0 }
      byAgent.set(adapterId, { adapterId, rows: agent.rows + rows, noValue: agent.noValue + noValue })
    }
    // Once an agent is at `none`, no later answer changes that. Otherwise the last status that is
    // not `full` wins.
    if (status !== 'full' && statuses.get(adapterId)?.status !== 'none') {
      statuses.set(adapterId, { adapterId, status, ...(reason !== undefined && { reason }) })
    }
  }

  const agents = [...byAgent.values()]
  return {
    partial: coverages.some((each) => each.partial),
    notes: [...notes.values()],
    adapters: [...statuses.values()],
    exactShare: exactShareOf(coverages, agents),
    byAgent: agents,
    missing,
  }
}

/**
 * Rows told by agents go first: 3 of 8 without a value give 0.625. Failing these, 50 approximate
 * rows of 200 give 0.75, and no approximate rows give null, not 1.
 */
function exactShareOf(coverages: readonly MetricCoverage[], agents: MergedCoverage['byAgent']): number | null {
  const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)
  const rows = sum(agents.map((agent) => agent.rows))
  if (rows > 0) return 1 - sum(agents.map(({ noValue }) => noValue)) / rows
  const [all, approximate] = [sum(coverages.map((each) => each.rows)), sum(coverages.map((each) => each.approxRows))]
  return all > 0 && approximate > 0 ? 1 - approximate / all : null
}
