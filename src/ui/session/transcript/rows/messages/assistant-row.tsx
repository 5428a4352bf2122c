/*
 * Draws one reply of an agent. AssistantRow reads the transcript scope to decide whether the reply
 * may be copied and whether its age shows, and hands both to AssistantMessageRow, which picks the
 * newest content, merges it into blocks and renders them with their pictures. The context menu
 * wraps the message, while the picture viewer stands outside it.
 */
import { useMemo } from 'react'
import { mergeAssistantContent } from '../content/assistant-content.ts'
import { useMessageImages } from '../content/images/message-images.tsx'
import { Message, MessageContent } from '../elements/message.tsx'
import type { RowProps } from '../entry-row.tsx'
import { usePacedValue } from '../paced-value.ts'
import { useStreamingPreview } from '../streaming-preview.ts'
import { useTranscriptScope } from '../transcript-scope.ts'
import type { AssistantEntry } from '#ui/session/transcript/stream/entries.ts'
import { MessageContextMenu } from './message-context-menu.tsx'
import { MessageFooter, type MessageFooterProps } from './message-footer.tsx'
import { useImageAlt } from './image-alt.ts'

export function AssistantRow({ entry, nested }: RowProps<'assistant'>) {
  const { markers, turnReplyIds } = useTranscriptScope()
  // A preview counts as text still being written, so the reply can't be copied before its preview
  // is gone.
  const isWriting = useStreamingPreview(entry.id) !== null
  const isLatest = entry.id === markers.latestAssistantId
  return (
    <AssistantMessageRow
      message={entry}
      copyable={!nested && !isWriting && turnReplyIds.has(entry.id)}
      mode={isLatest && !nested ? 'age' : 'hidden'}
    />
  )
}

interface AssistantMessageRowProps extends MessageFooterProps {
  message: AssistantEntry
}

export function AssistantMessageRow({ message, ...footer }: AssistantMessageRowProps) {
  // The agent's own reply is paced by its preview. The text of a subagent has none, and is paced here.
  const pacedContent = usePacedValue(message.parentToolCallId === undefined ? undefined : message.content)
  // The first source with a value wins: the preview, then the paced text of a subagent, then the
  // entry itself.
  const content = useStreamingPreview(message.id)?.content ?? pacedContent ?? message.content
  // Keeps the same blocks until the content changes, so other renders don't merge again.
  const blocks = useMemo(() => mergeAssistantContent(content), [content])
  const { rendered, viewer } = useMessageImages(blocks, useImageAlt())
  return (
    <>
      <MessageContextMenu message={message}>
        <Message from="assistant">
          <MessageContent>{rendered}</MessageContent>
          <MessageFooter message={message} {...footer} />
        </Message>
      </MessageContextMenu>
      {viewer}
    </>
  )
}
