/*
 * Builds the line of actions and time below a message. MessageFooter decides whether the message
 * counts as a reply that can be quoted, and MessageActionsFooter then works out which parts apply
 * and draws nothing if none do. The buttons get their abilities from the transcript scope and from
 * hooks, and leave themselves out when an ability is missing. The copy logic is a hook of its own,
 * because the context menu uses it too.
 */
import { Check, Copy, Pencil, TextQuote, Volume2 } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useCopiedFlag } from '#ui/components/primitives/clipboard/use-copied-flag.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useReadFromMessage } from '#ui/session/read-aloud/read-from-message.ts'
import type { AssistantEntry, UserEntry } from '#ui/session/transcript/stream/entries.ts'
import { useTranscriptScope, type EditOffer } from '../transcript-scope.ts'
import { MessageTime } from './message-time.tsx'
import styles from './message-footer.module.css'
import { messageText } from './message-text.ts'

export type MessageEntry = UserEntry | AssistantEntry

/** How the time is shown. `age` adds how long ago the message was; `hidden` shows no time. */
export type FooterMode = 'hidden' | 'age' | 'time'

export interface MessageFooterProps {
  message: MessageEntry
  /**
   * Besides the copy button, this lets the read-aloud button, the quote button and the time
   * appear.
   */
  copyable: boolean
  mode: FooterMode
}

/** The line below a message, with its actions and its time. */
export function MessageFooter(props: MessageFooterProps) {
  const { onReply } = useTranscriptScope()
  const { copyable, message } = props
  // Text between an agent's steps is no reply, and text that is still being written isn't one yet.
  const isReply = message.type === 'assistant' && copyable
  return <MessageActionsFooter {...props} reply={isReply ? onReply : undefined} />
}

interface MessageActionsFooterProps extends MessageFooterProps {
  /**
   * Passed in instead of read from the scope, so the caller decides whether quoting is offered.
   */
  reply?: ((message: AssistantEntry) => void) | undefined
}

export function MessageActionsFooter({ message, copyable, mode, reply }: MessageActionsFooterProps) {
  const t = useTranslation()
  const { editOfferOf } = useTranscriptScope()
  const offer = message.type === 'user' ? editOfferOf?.(message) : null
  // 'first' and 'history' remove the button, while 'busy' keeps it, with a tooltip that tells why
  // it has to wait.
  const canEdit = offer && offer.unavailable !== 'first' && offer.unavailable !== 'history'
  // A copyable message shows its time in any mode. An earlier reply with mode 'hidden' that is
  // copyable gets the time without its age; one that isn't copyable gets none.
  const hasTime = (copyable || mode !== 'hidden') && message.timestamp !== undefined
  const canReply = reply && message.type === 'assistant'
  // Without this, a message with nothing to offer would still get an empty footer element.
  if (!copyable && !hasTime && !canReply && !canEdit) return null
  return (
    <div data-slot="message-footer" data-chat-search-skip="" className={styles.footer} data-mode={mode}>
      <div className={styles.actions}>
        {copyable && <CopyMessageButton message={message} />}
        {copyable && message.type === 'assistant' && <ReadAloudButton message={message} />}
        {canReply && (
          <IconButton size="xs" label={t('contextMenu.quote')} onClick={() => reply(message)}>
            <TextQuote aria-hidden />
          </IconButton>
        )}
        {canEdit && <EditMessageButton offer={offer} />}
      </div>
      {hasTime && <MessageTime timestamp={message.timestamp} relative={mode === 'age'} />}
    </div>
  )
}

/**
 * The scope's own text for the message comes first, and the text of its blocks is used when the
 * scope has none. If both give null, nothing is copied and the copied flag isn't touched.
 */
export function useMessageCopy(message: MessageEntry) {
  const { copyTextOf } = useTranscriptScope()
  const clipboard = useCopiedFlag()
  const copy = () => {
    const text = copyTextOf?.(message.id) ?? messageText(message)
    if (text !== null) void clipboard.copy(text)
  }
  return { copied: clipboard.copied, available: clipboard.available, copy }
}

function CopyMessageButton({ message }: { message: MessageEntry }) {
  const t = useTranslation()
  const { copied, available, copy } = useMessageCopy(message)
  // Only the button depends on this; the item in the context menu doesn't check it.
  if (!available) return null
  return (
    <IconButton size="xs" label={t(copied ? 'chat.message.copied' : 'chat.message.copy')} onClick={copy}>
      {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
    </IconButton>
  )
}

function ReadAloudButton({ message }: { message: AssistantEntry }) {
  const t = useTranslation()
  const read = useReadFromMessage(useTranscriptScope().sessionId)
  if (!read) return null
  return (
    <IconButton size="xs" label={t('contextMenu.readAloudFromHere')} onClick={() => read(message)}>
      <Volume2 aria-hidden />
    </IconButton>
  )
}

function EditMessageButton({ offer }: { offer: EditOffer }) {
  const t = useTranslation()
  // A busy offer is marked with aria-disabled, since a natively disabled button can't take the
  // focus and its tooltip couldn't explain the wait.
  const isBusy = offer.unavailable === 'busy'
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="xs"
          iconOnly
          aria-label={t('contextMenu.editMessage')}
          aria-disabled={isBusy}
          onClick={offer.onEdit}
        >
          <Pencil aria-hidden />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{t(isBusy ? 'contextMenu.rewindBusy' : 'contextMenu.editMessage')}</TooltipContent>
    </Tooltip>
  )
}
