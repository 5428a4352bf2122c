import { recordOf, textOf } from '#common/json/read.ts'
import type { InFlightPrompt } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'

/** Stores what the insights need of a turn's start, because the transcript doesn't tell it. */

export function recordTurnStart(session: ChatSession, { entry, sentAt }: InFlightPrompt): void {
  const effort = session.configOptions.find(({ category }) => category === 'thought_level')?.currentValue
  const value = {
    promptId: entry.promptId,
    model: session.currentModelId,
    mode: session.currentModeId,
    effort: textOf(effort),
    account: session.accountId,
  }
  session.services.recordFact(session.id, { kind: 'turn_start', at: sentAt, value })
}

export function recordTurnEnd(session: ChatSession, { entry }: InFlightPrompt): void {
  const cost = recordOf(recordOf(session.usage)?.cost)
  const value = {
    promptId: entry.promptId,
    ...session.lastPromptUsage,
    /** The cost of the whole session so far. */
    cost: cost?.amount,
    currency: cost?.currency,
  }
  session.services.recordFact(session.id, { kind: 'turn_end', at: Date.now(), value })
}
