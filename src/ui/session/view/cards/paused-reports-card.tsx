/*
 * Draws a notice with up to two quiet buttons for as long as the session record says that wakes
 * from its inbox are paused. The record alone decides whether it shows: the buttons only start
 * mutations, and the notice stays until a changed record comes in. Each button takes its loading
 * state from its own mutation, so reading the inbox and resuming don't block each other.
 */
import { BellOff } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useReadInboxNow, useResumeInboxWakes } from '../actions/turns.ts'
import { isAtRest } from './facts-of-session.ts'

/** Says that messages from other agents wait: the person has stopped this agent, or it was woken too often. */
export function PausedReportsCard({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const read = useReadInboxNow()
  const resume = useResumeInboxWakes()
  // A missing `inboxNews` counts as 0, which hides the read button and leaves only the one that
  // resumes.
  const { id: sessionId, adapterName: agentName, inboxNews = 0, inboxWakePausedAt, readsInbox } = session
  // Only undefined means "not paused"; a time of 0 would still show the notice. The return stands
  // below the hooks, because React needs them to run in the same order on every render.
  if (inboxWakePausedAt === undefined || isAtRest(session)) return null
  return (
    <NoticeCard
      tone="neutral"
      icon={BellOff}
      title={t('agentReports.notice.title', { agent: agentName })}
      actions={
        <>
          {readsInbox && inboxNews > 0 && (
            <Button
              variant="quiet"
              size="xs"
              loading={read.isPending}
              onClick={() => read.mutate({ sessionId, agentName })}
            >
              {t('agentReports.notice.readNow')}
            </Button>
          )}
          <Button variant="quiet" size="xs" loading={resume.isPending} onClick={() => resume.mutate({ sessionId })}>
            {t('agentReports.notice.resume')}
          </Button>
        </>
      }
    >
      <p role="status">{t('agentReports.notice.body')}</p>
    </NoticeCard>
  )
}
