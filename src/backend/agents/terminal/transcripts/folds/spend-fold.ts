/*
 * Adds up cost entries, counting an id once while it is remembered, and gives the sum only if it
 * is complete and in one currency. Entries change the sum and the set of seen ids together, and
 * both go through `toState` and `fromState` across restarts.
 */
import { z } from 'zod'
import type { Cost } from '#common/session/observed-settings.ts'
import type { SpendEntry } from '#backend/agents/adapters/members/transcripts.ts'

const rememberedIds = 4096
/**
 * The saved state carries only the newest ids, which keeps it small.
 */
const savedIds = 64

const stateSchema = z.object({
  v: z.literal(1),
  amount: z.number().min(0),
  currency: z.string().nullable(),
  counted: z.boolean(),
  partial: z.boolean(),
  mixed: z.boolean(),
  seen: z.array(z.string()),
})

/** Sums up what a conversation has cost. Answers no sum that is known to be wrong. */
export class SpendFold {
  #sum = { amount: 0, currency: null as string | null, counted: false, partial: false, mixed: false }
  #seen = new Set<string>()

  static fromState(state: unknown): SpendFold | null {
    const { data } = stateSchema.safeParse(state)
    if (!data) return null
    const { v: _version, seen, ...sum } = data
    const fold = new SpendFold()
    fold.#sum = sum
    fold.#seen = new Set(seen.slice(-savedIds))
    return fold
  }

  apply({ id, amount, currency }: SpendEntry): void {
    const [sum, seen] = [this.#sum, this.#seen]
    if (seen.has(id)) return
    seen.add(id)
    // A set iterates in insertion order, so its first value is the oldest id.
    if (seen.size > rememberedIds) seen.delete(seen.values().next().value!)
    if (!Number.isFinite(amount) || amount < 0) return
    // The first valid entry sets the currency. A later one in another marks the sum as mixed for
    // good.
    sum.currency ??= currency
    sum.mixed ||= sum.currency !== currency
    sum.amount += amount
    sum.counted = true
  }

  /** Notes that a part of the cost is unknown. @uncalled */
  markPartial(): void {
    this.#sum.partial = true
  }

  snapshot(): Cost | undefined {
    const { amount, currency, counted, partial, mixed } = this.#sum
    return counted && !partial && !mixed && currency ? { amount, currency } : undefined
  }

  toState(): z.infer<typeof stateSchema> {
    return { v: 1, ...this.#sum, seen: [...this.#seen].slice(-savedIds) }
  }
}
