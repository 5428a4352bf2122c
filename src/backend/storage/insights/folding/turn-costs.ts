import { finiteNumberOf, textOf } from '#common/json/read.ts'
import type { TurnRow } from '../store/rows.ts'
import { turnToleranceMs } from './same-turns.ts'
import { statusCost, type SessionFact, type SessionFacts } from './session-facts.ts'
import { turnInEffect } from './turns.ts'

/**
 * A status that says what a conversation had cost when the session took it over: nothing after a rewind, and in a fork
 * as much as the original by then. Programs count on from that amount, though it wasn't spent in this session.
 */
export const costBaseline = (amount: number) => ({ cost: { amount }, isBaseline: true })

export const isCostBaseline = ({ value }: SessionFact) => value.isBaseline === true

interface CostReport {
  at: number
  /** The cost of the whole conversation so far. */
  total: number
  currency: string | null
  /** The prompt whose answer brought the report. */
  prompt?: { id: string; sentAt: number | null }
  isBaseline: boolean
}

/** All reports of costs, in the order in which they came. */
function reportsOf({ statuses, marks }: Pick<SessionFacts, 'statuses' | 'marks'>): CostReport[] {
  const reported = statuses.flatMap((status): CostReport[] => {
    const cost = statusCost(status)
    if (!cost) return []
    return [{ at: status.at, total: cost.amount, currency: cost.currency, isBaseline: isCostBaseline(status) }]
  })
  const answered = [...marks].flatMap(([id, { start, end }]): CostReport[] => {
    const total = finiteNumberOf(end?.value.cost)
    if (!end || total === undefined) return []
    const prompt = { id, sentAt: start?.at ?? null }
    return [{ at: end.at, total, currency: textOf(end.value.currency) ?? null, prompt, isBaseline: false }]
  })
  return [...reported, ...answered].toSorted((one, other) => one.at - other.at)
}

/** The largest difference between totals that counts as an error of rounding. */
const roundingError = 1e-9

/**
 * Adds costs to turns: each report charges the turn at its time with what the total has grown by since the last one. So
 * a report that comes twice counts once, and a total that falls has started again from nothing. `beganElsewhere`: the
 * session continued a conversation that other sessions have paid for, so its first total only tells how much that was.
 */
export function chargeTurns(
  turns: readonly TurnRow[],
  facts: Pick<SessionFacts, 'statuses' | 'marks'>,
  { beganElsewhere }: { beganElsewhere: boolean },
): void {
  const byPrompt = new Map(turns.map((turn) => [turn.prompt_id, turn]))
  /**
   * Finds the turn of a prompt: by its time where the transcript doesn't tell ids of prompts. Undefined when the
   * conversation has lost the turn.
   */
  const findTurn = ({ id, sentAt }: { id: string; sentAt: number | null }) =>
    byPrompt.get(id) ??
    turns.find(
      ({ prompt_id: promptId, started_at: at }) =>
        promptId === null && at !== null && sentAt !== null && Math.abs(at - sentAt) <= turnToleranceMs,
    )
  const first = turns[0]
  const begin = first?.turn_key === 1 ? -Infinity : (first?.started_at ?? -Infinity)
  let last = beganElsewhere ? Infinity : 0
  for (const { at, total: told, currency, prompt, isBaseline } of reportsOf(facts)) {
    // A program that fails, or has just started, may tell of no cost, and goes on from the last total.
    const total = told === 0 && last !== Infinity && !isBaseline ? last : told
    const spent = last === Infinity ? 0 : total >= last - roundingError ? Math.max(0, total - last) : total
    last = total
    // When these are not all turns of the session, the others have paid for it.
    if (isBaseline || at < begin) continue
    const turn = prompt ? findTurn(prompt) : turnInEffect(turns, at)
    if (!turn) continue
    turn.cost_amount = (turn.cost_amount ?? 0) + spent
    turn.cost_currency = currency ?? turn.cost_currency
  }
}
