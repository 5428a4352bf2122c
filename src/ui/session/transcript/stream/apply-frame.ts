import type { SequencedUpdate, SessionStreamFrame } from '#common/session/stream.ts'
import { foldUpdates } from './reducer/reduce.ts'
import type { SessionStreamState } from './stream-state.ts'

export type AppliedFrame =
  | { kind: 'applied'; state: SessionStreamState }
  | { kind: 'epoch-mismatch' | 'duplicate' | 'gap' }

/** Whether an update is text of the agent. */
export const isMessageChunk = ({ update }: SequencedUpdate): boolean =>
  update.type === 'session_update' && update.update.sessionUpdate === 'agent_message_chunk'

/** Applies a pushed frame, but only if it follows the last one without a gap. */
export function applySessionStreamFrame(state: SessionStreamState, frame: SessionStreamFrame): AppliedFrame {
  const { sessionId, epoch, seq, update, at } = frame
  if (epoch !== state.epoch) return { kind: 'epoch-mismatch' }
  if (seq <= state.lastSeq) return { kind: 'duplicate' }
  if (seq > state.lastSeq + 1) return { kind: 'gap' }
  return { kind: 'applied', state: foldHistoryUpdates(state, sessionId, [{ seq, update, at }]) }
}

/** Applies updates from the history as long as they follow without a gap. Known ones are skipped. */
export function foldHistoryUpdates(
  state: SessionStreamState,
  sessionId: string,
  updates: readonly SequencedUpdate[],
): SessionStreamState {
  const next: SequencedUpdate[] = []
  let { lastSeq, rows } = state
  for (const update of updates) {
    if (update.seq <= lastSeq) continue
    if (update.seq > lastSeq + 1) break
    next.push(update)
    lastSeq = update.seq
    rows = rows?.append(update)
  }
  if (next.length === 0) return state
  return { ...foldUpdates(state, sessionId, next), lastSeq, ...(rows && { rows }) }
}
