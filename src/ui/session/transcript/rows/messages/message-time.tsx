/*
 * Shows the time of a message in three places: its footer, the divider above a prompt and the
 * context menu. Each takes its wording from messageTimeText and draws nothing when that gives no
 * text, so callers may pass an undefined timestamp.
 */
import { Clock } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { ContextMenuLabel, ContextMenuSeparator } from '#ui/components/menus/context-menu.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import styles from './message-time.module.css'
import { messageAgeText, messageTimeText } from '#ui/work/time/time.ts'

/** Keeps times out of searches and quotes. */
const beside = { 'data-chat-search-skip': '' }

interface MessageTimeProps {
  timestamp: string | undefined
  /** Add how long ago it was. */
  relative?: boolean
}

/**
 * Shows the age unless the caller turns it off, as the footer does outside its 'age' mode.
 */
export function MessageTime({ timestamp, relative = true }: MessageTimeProps) {
  const t = useTranslation()
  // One reading of the clock serves both texts, so the age and the time in a render can't
  // disagree.
  const now = useNow(relative)
  const time = messageTimeText(t, timestamp, now)
  if (!time) return null
  return (
    <time {...beside} dateTime={timestamp} className={styles.time}>
      <Clock aria-hidden className={iconClass('sm')} />
      {relative ? `${messageAgeText(t, timestamp, now)} · ${time}` : time}
    </time>
  )
}

/** The time above a prompt that continues a conversation after a pause. */
export function MessageDivider({ timestamp }: { timestamp: string | undefined }) {
  const time = messageTimeText(useTranslation(), timestamp, useNow())
  if (!time) return null
  return (
    <div {...beside} data-slot="message-divider" className={styles.divider}>
      <time dateTime={timestamp}>{time}</time>
    </div>
  )
}

/**
 * The separator belongs to the caption, so a message without a time doesn't leave a line at the
 * top of its menu.
 */
export function MenuTimeCaption({ timestamp }: { timestamp: string | undefined }) {
  const time = messageTimeText(useTranslation(), timestamp, useNow())
  if (!time) return null
  return (
    <>
      <ContextMenuLabel variant="caption">{time}</ContextMenuLabel>
      <ContextMenuSeparator />
    </>
  )
}
