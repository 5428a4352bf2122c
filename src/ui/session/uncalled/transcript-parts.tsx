import type { Terminal } from '@xterm/xterm'
import type { SequencedUpdate } from '#common/session/stream.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isMessageChunk } from '../transcript/stream/apply-frame.ts'
import type { AssistantContent, AssistantEntry } from '../transcript/stream/entries.ts'
import type { SessionStreamState } from '../transcript/stream/stream-state.ts'

/** For views that follow a conversation, or read it aloud. */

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

/** How many rows above the pointer are searched: about a paragraph in a narrow terminal. */
const maxRows = 20

/** The lines at the pointer and above it, the nearest first. */
export function terminalLinesAtPointer(
  { element, rows, buffer }: Pick<Terminal, 'element' | 'rows' | 'buffer'>,
  clientY: number,
): string[] {
  const bounds = element?.getBoundingClientRect()
  if (!bounds || rows === 0 || bounds.height === 0) return []
  const row = Math.floor((clientY - bounds.top) / (bounds.height / rows))
  const { active } = buffer
  const first = active.viewportY + Math.min(rows - 1, Math.max(0, row))
  return Array.from({ length: maxRows }, (_, above) => active.getLine(first - above)?.translateToString(true) ?? '')
    .map((line) => line.trimEnd())
    .filter((line) => line !== '')
}

interface CommentTurnsNoticeActionsProps {
  busy: boolean
  onKeepOn: () => void
  onTurnOff: () => void
}

/** The choice whether the agent goes on answering comments on its pages. */
export function CommentTurnsNoticeActions({ busy, onKeepOn, onTurnOff }: CommentTurnsNoticeActionsProps) {
  const t = useTranslation()
  return (
    <>
      <Button variant="primary" size="sm" disabled={busy} onClick={onKeepOn}>
        {t('chat.artifact.commentTurnsNotice.keepOn')}
      </Button>
      <Button variant="quiet" size="sm" disabled={busy} onClick={onTurnOff}>
        {t('chat.artifact.commentTurnsNotice.turnOff')}
      </Button>
    </>
  )
}
