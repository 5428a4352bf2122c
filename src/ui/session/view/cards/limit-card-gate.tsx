import { useSyncExternalStore, type ReactNode } from 'react'
import type { AccountMove, SessionRecord } from '#common/session/record.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

interface LimitCardState {
  /** The person has begun to decide something in the card, so it stays until they are done. */
  isEngaged: boolean
  /** What they don't want to see again. */
  dismissed: readonly string[]
}

const initial: LimitCardState = { isEngaged: false, dismissed: [] }
const states = new Map<string, LimitCardState>()
const changed = new ListenerSet<void>()

function update(sessionId: string, change: Partial<LimitCardState>): void {
  states.set(sessionId, { ...initial, ...states.get(sessionId), ...change })
  changed.call()
}

/** What the card gets beside everything that the gate was given. */
export interface LimitCardProps<Facts> {
  session: SessionRecord
  /** What is known of the session's usage limit. */
  facts: Facts | null
  dismissed: readonly string[]
  onEngaged: () => void
  onDismiss: (entries: readonly string[]) => void
}

interface LimitCardGateProps<Facts> extends Pick<LimitCardProps<Facts>, 'session' | 'facts'> {
  /** Draws the card. */
  children: (props: LimitCardProps<Facts>) => ReactNode
}

/** Shows the card of a usage limit while there is something to tell or to decide. */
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

/** What the person has done themselves is no news. */
const isToldOf = (move: AccountMove | undefined) => move?.trigger === 'automatic'
