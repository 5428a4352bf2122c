/*
 * Wraps a message in a context menu and works out which actions it offers. Most actions depend on
 * the transcript scope: where the scope gives no callback, the item is left out. Copying goes
 * through the same hook as the button in the footer, so both copy the same text.
 */
import type { ReactNode } from 'react'
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#ui/components/menus/context-menu.tsx'
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useReadFromMessage } from '#ui/session/read-aloud/read-from-message.ts'
import { useTranscriptScope } from '../transcript-scope.ts'
import { useMessageCopy, type MessageEntry } from './message-footer.tsx'
import { MenuTimeCaption } from './message-time.tsx'

/** The context menu of a message. */
export const MessageContextMenu = ({ message, children }: { message: MessageEntry; children: ReactNode }) => (
  <ContextMenu>
    <ContextMenuTrigger asChild>{children}</ContextMenuTrigger>
    <ContextMenuContent>
      <MessageMenuItems message={message} />
    </ContextMenuContent>
  </ContextMenu>
)

function MessageMenuItems({ message }: { message: MessageEntry }) {
  const t = useTranslation()
  const { editOfferOf, markers, onGoOnFrom, onReply, sessionId } = useTranscriptScope()
  const read = useReadFromMessage(sessionId)
  const { copy } = useMessageCopy(message)
  // This menu replaces the browser's own, which would offer to copy the selection.
  const selected = document.getSelection()?.toString()
  // The test for undefined lets a message with the number 0 begin a session too. The item stays
  // visible but disabled on the message that the markers name as continued.
  const { sourceSeq: seq } = message
  // Only a prompt can have an offer. An offer with any reason for being unavailable leaves the
  // item disabled here, whereas the footer hides its button for 'first' and 'history' and shows it
  // for 'busy'.
  const offer = message.type === 'user' ? editOfferOf?.(message) : null
  return (
    <>
      <MenuTimeCaption timestamp={message.timestamp} />
      {selected && (
        <ContextMenuItem onSelect={() => void copyTextToClipboard(selected)}>{t('contextMenu.copy')}</ContextMenuItem>
      )}
      <ContextMenuItem onSelect={copy}>{t('contextMenu.copyMessage')}</ContextMenuItem>
      {onReply && message.type === 'assistant' && (
        <ContextMenuItem onSelect={() => onReply(message)}>{t('contextMenu.quote')}</ContextMenuItem>
      )}
      {read && message.type === 'assistant' && (
        <ContextMenuItem onSelect={() => read(message)}>{t('contextMenu.readAloudFromHere')}</ContextMenuItem>
      )}
      {onGoOnFrom && seq !== undefined && (
        <ContextMenuItem disabled={markers.continuedAssistantId === message.id} onSelect={() => onGoOnFrom(seq)}>
          {t('contextMenu.newSessionFromHere')}
        </ContextMenuItem>
      )}
      {offer && (
        <ContextMenuItem disabled={offer.unavailable !== undefined} onSelect={offer.onEdit}>
          {t('contextMenu.editMessage')}
        </ContextMenuItem>
      )}
    </>
  )
}
