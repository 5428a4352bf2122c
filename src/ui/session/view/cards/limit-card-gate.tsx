import { useSyncExternalStore, type ReactNode } from 'react'
import type { AccountMove, SessionRecord } from '#common/session/record.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

interface LimitCardState {
  /** The person is using the card, so it stays until they have finished. */
  isEngaged: boolean
  /** The keys of the notices that the person has dismissed. */
  dismissed: readonly string[]
}

const initial: LimitCardState = { isEngaged: false, dismissed: [] }
const states = new Map<string, LimitCardState>()
const changed = new ListenerSet<void>()

function update(sessionId: string, change: Partial<LimitCardState>): void {
  states.set(sessionId, { ...initial, ...states.get(sessionId), ...change })
  changed.call()
}

/** The props of the card that the gate shows. */
export interface LimitCardProps<Facts> {
  session: SessionRecord
  /** The facts about the session's usage limit. */
  facts: Facts | null
  dismissed: readonly string[]
  onEngaged: () => void
  onDismiss: (entries: readonly string[]) => void
}

interface LimitCardGateProps<Facts> extends Pick<LimitCardProps<Facts>, 'session' | 'facts'> {
  /** Draws the card. */
  children: (props: LimitCardProps<Facts>) => ReactNode
}

/** Shows the card of a usage limit while it has something to say or to ask. */
export function LimitCardGate<Facts>({ session, facts, children }: LimitCardGateProps<Facts>) {
  const { id, lastAccountMove, limitOutcome, limitWaiting } = session
  const state = useSyncExternalStore(changed.add, () => states.get(id) ?? initial)
  const hasNews = limitWaiting !== undefined || limitOutcome?.kind === 'deferred' || isToldOf(lastAccountMove)
  if (facts === null && !hasNews && !state.isEngaged) return null
  return children({
    session,
    facts,
    dismissed: state.dismissed,
    onEngaged() {
      if (!state.isEngaged) update(id, { isEngaged: true })
    },
    onDismiss: (entries) => update(id, { dismissed: [...state.dismissed, ...entries] }),
  })
}

/** Whether a change of account needs a notice: not when the person has made it themselves. */
const isToldOf = (move: AccountMove | undefined) => move?.trigger === 'automatic'
