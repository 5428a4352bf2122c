/*
 * Draws the insights page: a heading with the dates, the filter bar, and below them a notice, an
 * empty card or the grid of cards. The turns serve as lead metric and are asked for twice, in the
 * chosen range and in all time before it. The first answer tells whether there is anything to
 * show, both together whether the figures begin within the range. The cards all get the same query
 * and period.
 */
import { useQuery } from '@tanstack/react-query'
import { ChartNoAxesColumn, ChartNoAxesCombined, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { BackfillProgress } from '#common/insights/insights.ts'
import type { InsightsQuery } from '#common/insights/query-request.ts'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { ActivityCard } from './cards/activity.tsx'
import { AgentsModelsCard } from './cards/agents-models.tsx'
import { ApprovalsCard } from './cards/approvals.tsx'
import { FunnelCard } from './cards/funnel.tsx'
import { TasksRepositoriesCard } from './cards/tasks-repositories.tsx'
import { ToolsSkillsCard } from './cards/tools-skills.tsx'
import { TotalsCard } from './cards/totals.tsx'
import { WaitsCard } from './cards/waits.tsx'
import { useMetricCards } from './data/metric-cards.ts'
import type { InsightsPeriod } from './data/period.ts'
import { EmptyCard } from './parts/parts.tsx'
import styles from './insights.module.css'

interface InsightsViewProps {
  query: InsightsQuery
  period: InsightsPeriod
  /** Chooses both. */
  filterBar: ReactNode
}

/**
 * Kept outside the component, so that each render hands on the same list.
 */
const leadMetric = [{ id: 'turns' }]

/** How the person's agents worked over a time: how long, on what, at what cost, and how long they waited. */
export function InsightsView({ query, period, filterBar }: InsightsViewProps) {
  const t = useTranslation()
  const { insights } = useBackendClient()
  // Until the status is there, neither its notices nor the banner show, and the page goes on to
  // the cards.
  const { data: status } = useQuery({ queryKey: queryKeys.insightsStatus(), queryFn: () => insights.status() })
  const [lead] = useMetricCards(leadMetric, query)
  const since = lead?.result?.coverage.since ?? null
  // `since` is null while loading too, so the result itself has to be there. Otherwise the empty
  // card would show before the first answer.
  const isUntouched = lead?.result !== undefined && since === null && !lead.result.value
  const { from, to } = query.range
  // `since` is of this time alone, so only the time before it can tell whether the figures begin there.
  const [before] = useMetricCards(leadMetric, { ...query, range: { from: 0, to: from } })
  // With nothing before and a first figure one hour into the range, this is that hour. With 400
  // turns before it stays null, as it does until the second answer has arrived, so the notice
  // doesn't appear too early.
  const firstDataDate = since !== null && before?.result && !before.result.value ? since : null
  const day = new Intl.DateTimeFormat(t.locale, { dateStyle: 'medium' })
  // Caps the end of the dates in the heading, as a range may reach into the future. The heading
  // also takes one millisecond off `to`: a range that ends at midnight on 11 May is shown up to 10
  // May.
  const now = useNow()
  // The order of the cases matters: an error on opening comes before being switched off, and
  // either replaces all the figures. The notice of early data and the banner stand above the cards
  // and above the empty card alike.
  return (
    <div className={styles.view}>
      <div className={styles.content}>
        <header className={styles.header}>
          <h1>{t('dashboard.segment.insights')}</h1>
          <p>{day.formatRange(firstDataDate ?? from, Math.min(to - 1, now))}</p>
          {filterBar}
        </header>
        {status?.openError !== undefined ? (
          <NoticeCard tone="danger" icon={TriangleAlert} title={t('dashboard.insights.openError.title')}>
            <p>{status.openError}</p>
          </NoticeCard>
        ) : status?.enabled === false ? (
          <NoticeCard tone="neutral" icon={ChartNoAxesColumn} title={t('dashboard.insights.off.title')}>
            <p>{t('dashboard.insights.off.body')}</p>
          </NoticeCard>
        ) : (
          <>
            {firstDataDate !== null && (
              <p className={styles.earlyData}>
                {t('dashboard.insights.earlyData', { date: day.format(firstDataDate) })}
              </p>
            )}
            {status && !status.backfill.done && <BackfillBanner {...status.backfill} />}
            {isUntouched ? (
              <EmptyCard
                icon={ChartNoAxesCombined}
                title={t('dashboard.insights.totals.empty')}
                hint={t('dashboard.insights.totals.emptyHint')}
              />
            ) : (
              <div className={styles.grid}>
                <TotalsCard query={query} period={period} />
                <ActivityCard query={query} period={period} />
                <AgentsModelsCard query={query} period={period} />
                <TasksRepositoriesCard query={query} period={period} />
                <ApprovalsCard query={query} period={period} />
                <WaitsCard query={query} period={period} />
                <ToolsSkillsCard query={query} period={period} />
                <FunnelCard query={query} period={period} />
              </div>
            )}
          </>
        )}
      </div>
    </div>
  )
}

/** While the sessions that were there before are being read. */
function BackfillBanner({ sessionsDone, sessionsTotal }: BackfillProgress) {
  const t = useTranslation()
  const title = t('dashboard.insights.backfill.title')
  // With no sessions in total the share would divide by zero, so it is 0. With 5 of 20 read it is
  // 25.
  return (
    <div role="status" className={styles.backfill}>
      <strong>{title}</strong>
      <ProgressBar label={title} percent={sessionsTotal > 0 ? (sessionsDone / sessionsTotal) * 100 : 0} />
      <span>{t('dashboard.insights.backfill.progress', { done: sessionsDone, total: sessionsTotal })}</span>
      <span className={styles.hint}>{t('dashboard.insights.backfill.hint')}</span>
    </div>
  )
}
