import { TriangleAlert } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'

/** Says that it isn't known whether the agent is working. It disappears when the agent reports its state. */
export function ActivityUnconfirmedCard({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  if (!session.activityUnconfirmed || session.stopping) return null
  return (
    <NoticeCard tone="warning" icon={TriangleAlert} title={t('chat.activityUnconfirmed.title')}>
      <p role="status">{t('chat.activityUnconfirmed.body')}</p>
    </NoticeCard>
  )
}
