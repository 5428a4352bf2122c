import type { SequencedUpdate } from '#common/session/stream.ts'
import { isMessageChunk } from '../transcript/stream/apply-frame.ts'
import type { AssistantContent, AssistantEntry } from '../transcript/stream/entries.ts'
import type { SessionStreamState } from '../transcript/stream/stream-state.ts'

export interface ReplyProgress {
  id: string
  shown: AssistantContent['content']
  /** The row before the update, if there was one. */
  before?: AssistantEntry
}

/** Tells which reply an update has extended, for following the agent's text as it comes. */
export function replyProgressOf(
  previous: SessionStreamState,
  next: SessionStreamState,
  update: SequencedUpdate,
): ReplyProgress | null {
  if (previous.deferredToolCalls.length > 0 || !isMessageChunk(update)) return null
  const { activeAssistantDraft: draft } = previous
  if (draft) {
    const reply = next.activeAssistantDraft
    return reply?.id === draft.id && reply !== draft ? { id: draft.id, shown: reply.content } : null
  }
  const place = previous.messages.length - 1
  const [before, row] = [previous.messages[place], next.messages[place]]
  const goesOn = previous.openReply && before?.type === 'assistant' && row?.type === 'assistant' && row !== before
  return goesOn ? { id: row.id, shown: row.content, before } : null
}
