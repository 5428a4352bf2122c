/*
 * Draws one prompt in a transcript: a divider where the markers ask for one, then a message with
 * its origin, attachments, text, interruption note and footer, each only when the entry calls for
 * it. Facts shared by all rows come from the transcript scope, and the function that opens a
 * sender's session comes from the pane context. The text passes through `withoutItemIds` before it
 * is drawn, while the context menu and the footer receive the whole entry.
 */
import { use } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PromptOriginChip } from '#ui/session/transcript/requests/origins/prompt-origin-chip.tsx'
import { withoutItemIds } from '#common/reviews/quote-header.ts'
import { SessionPaneContext } from '#ui/session/view/session-pane.ts'
import { MessageAttachments } from '../content/message-attachments.tsx'
import { MessageMarkdown } from '../content/message-markdown.tsx'
import { Message, MessageContent } from '../elements/message.tsx'
import type { RowProps } from '../entry-row.tsx'
import { useIsInterrupted } from '../interruptions.ts'
import { useTranscriptScope } from '../transcript-scope.ts'
import { MessageContextMenu } from './message-context-menu.tsx'
import { MessageFooter } from './message-footer.tsx'
import { MessageDivider } from './message-time.tsx'
import styles from './user-row.module.css'

export function UserRow({ entry, nested }: RowProps<'user'>) {
  const t = useTranslation()
  // Throws outside a `Transcript`, so the row can't be rendered alone.
  const { markers } = useTranscriptScope()
  const { openSession } = use(SessionPaneContext)
  const isInterrupted = useIsInterrupted(entry.id)
  // Entries may lack `attachments`; the default keeps the length check below valid. Empty
  // `content` draws no bubble.
  const { content, attachments = [], timestamp } = entry
  return (
    <>
      {markers.dividerIds.has(entry.id) && <MessageDivider timestamp={timestamp} />}
      <MessageContextMenu message={entry}>
        <Message from="user" className={styles.message}>
          {entry.origin && <PromptOriginChip origin={entry.origin} onOpenSender={openSession} />}
          {attachments.length > 0 && <MessageAttachments messageId={entry.id} attachments={attachments} />}
          {content && (
            <MessageContent data-chat-search-segment={entry.id} className={styles.bubble}>
              <MessageMarkdown source={withoutItemIds(content)} keepsLines />
            </MessageContent>
          )}
          {isInterrupted && <small className={styles.interrupted}>{t('chat.promptInterrupted')}</small>}
          {!nested && <MessageFooter message={entry} copyable mode="hidden" />}
        </Message>
      </MessageContextMenu>
    </>
  )
}
