import { isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { StoredSessionFact } from '../store/insights-store.ts'

export interface SessionFact {
  /** When it was noted, in milliseconds. */
  at: number
  value: JsonRecord
}

/** What Orvane noted about a prompt when it sent it, and when the answer was complete. */
export interface PromptMarks {
  start?: SessionFact
  end?: SessionFact
}

/** What was noted about a session while it ran, in the order in which it happened. */
export interface SessionFacts {
  hooks: SessionFact[]
  statuses: SessionFact[]
  /** Notes about prompts, by prompt id. */
  marks: Map<string, PromptMarks>
}

export function parseSessionFacts(stored: readonly StoredSessionFact[]): SessionFacts {
  const facts: SessionFacts = { hooks: [], statuses: [], marks: new Map() }
  for (const { kind, at, value } of stored) {
    if (!isRecord(value)) continue
    if (kind === 'hook') facts.hooks.push({ at, value })
    else if (kind === 'status') facts.statuses.push({ at, value })
    else {
      const promptId = textOf(value.promptId)
      if (!promptId) continue
      const end = kind === 'turn_start' ? 'start' : 'end'
      facts.marks.set(promptId, { ...facts.marks.get(promptId), [end]: { at, value } })
    }
  }
  return facts
}

/** The cost of the session so far, as a status reports it. */
export function statusCost({ value }: SessionFact): { amount: number; currency: string | null } | null {
  const cost = recordOf(value.cost)
  const amount = cost?.amount
  return typeof amount === 'number' && Number.isFinite(amount)
    ? { amount, currency: textOf(cost?.currency) ?? null }
    : null
}
