/*
 * Draws a system entry in the form that suits what it carries. SystemRow picks the form, and apart
 * from a move between accounts, which has a component of its own, each ends in a SystemNote.
 */
import { useState } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SystemEntry } from '#ui/session/transcript/stream/entries.ts'
import { sendFailureNoticeText } from '#ui/session/transcript/stream/turn-retry/notice-text.ts'
import {
  turnRetryOutageEventText,
  turnRetryOutageText,
  type TurnRetryOutage,
} from '#ui/session/transcript/stream/turn-retry/outage.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import type { RowProps } from '../entry-row.tsx'
import { AccountMoveNotice } from './account-move-notice.tsx'
import { SystemNote } from './system-note.tsx'
import styles from './system-row.module.css'

/** What happened to the session beside its conversation. */
export function SystemRow({ entry }: RowProps<'system'>) {
  const { notice, turnRetryOutage, accountMove, content, sessionId, timestamp } = entry
  // The order matters when an entry carries several of these: a notice goes before an outage, and
  // an outage before a move. Plain content is the last resort.
  if (notice) return <NoticeRow notice={notice} content={content} />
  if (turnRetryOutage) return <OutageRow outage={turnRetryOutage} />
  if (accountMove) return <AccountMoveNotice move={accountMove} movedAt={timestamp} sessionId={sessionId} />
  return <SystemNote>{content}</SystemNote>
}

function NoticeRow({ notice, content }: { notice: NonNullable<SystemEntry['notice']>; content: string }) {
  const t = useTranslation()
  // Notices that don't come from the agent are worded by the app, with the entry's content as the
  // fallback.
  if (notice.kind !== 'agent') return <SystemNote>{sendFailureNoticeText(t, { notice }) ?? content}</SystemNote>
  return (
    <SystemNote isWarning={notice.severity === 'warning' || notice.severity === 'error'}>
      <p>{content}</p>
      {notice.description && <p className={styles.details}>{notice.description}</p>}
    </SystemNote>
  )
}

function OutageRow({ outage }: { outage: TurnRetryOutage }) {
  const t = useTranslation()
  const now = useNow()
  // Follows the details element through its toggle event, so a render for a new time or event
  // keeps the list as the person left it.
  const [isOpen, setOpen] = useState(false)
  const text = turnRetryOutageText(t, outage, now)
  // An outage stays a warning in every phase until it has recovered.
  return (
    <SystemNote isWarning={outage.phase !== 'recovered'}>
      {outage.events.length === 0 ? (
        text
      ) : (
        <details open={isOpen} onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
          <summary>{text}</summary>
          <ul>
            {outage.events.map((event, index) => (
              <li key={index}>{turnRetryOutageEventText(t, event)}</li>
            ))}
          </ul>
        </details>
      )}
    </SystemNote>
  )
}
