/*
 * Frames an insights card and decides which of four states it shows: loading, failed, empty or its
 * content. The card passes in all its metric results, and their flags are combined here, so the
 * cards need no loading or error handling of their own. With the content come the legend and a tip
 * that merges the coverage of all results. A retry goes through the query cache and not back
 * through the card.
 */
import { useQueryClient } from '@tanstack/react-query'
import { CircleAlert, CircleSlash, Info } from 'lucide-react'
import { useId, type ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Card } from '#ui/components/surfaces/cards.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeMetricCoverage } from '../data/coverage.ts'
import { translateCoverage } from '../data/coverage-texts.ts'
import type { MetricCardResult } from '../data/metric-cards.ts'
import { CardSkeleton, EmptyCard, type SkeletonShape } from '../parts/parts.tsx'
import { TipCard } from '../parts/tip-card.tsx'
import { useAgentNames } from '#ui/agents/agent-names.ts'
import styles from './cards.module.css'

interface CardFrameProps {
  title: string
  /** All that the card asked for. */
  results: readonly MetricCardResult[]
  shape: SkeletonShape
  /**
   * Counts only once nothing is pending and nothing has failed, so a card may compute it from
   * results that are still missing.
   */
  isEmpty: boolean
  /**
   * Shown when the card has no data, unless filters caused every request to be skipped, which has
   * a text of its own.
   */
  empty: { icon: IconComponent; title: string; hint?: string }
  /** At the end of the title's line. */
  legend?: ReactNode
  wide?: boolean
  children: ReactNode
}

export function CardFrame({ title, results, shape, isEmpty, empty, legend, wide = false, children }: CardFrameProps) {
  const id = useId()
  // One pending request is enough to hold back the whole card, so it never shows figures from only
  // some of its requests as if they were complete.
  const isPending = results.some(({ pending }) => pending)
  // An error counts only where there is no result. If a refresh fails while earlier figures are
  // still there, the card goes on showing them.
  const hasFailed = results.some(({ error, result }) => error && !result)
  // Pending comes before failed, and failed before empty. The conditions below repeat that order,
  // so exactly one state is drawn.
  const isShown = !isPending && !hasFailed && !isEmpty
  return (
    <Card role="region" aria-labelledby={id} aria-busy={isPending} {...(wide && { className: styles.wide })}>
      <header className={styles.header}>
        <h2 id={id}>{title}</h2>
        {isShown && legend}
        {isShown && <CoverageTip results={results} />}
      </header>
      {isPending && <CardSkeleton shape={shape} />}
      {!isPending && hasFailed && <FailedCard />}
      {!isPending && !hasFailed && isEmpty && <NothingToShow results={results} empty={empty} />}
      {isShown && children}
    </Card>
  )
}

function NothingToShow({ results, empty }: Pick<CardFrameProps, 'results' | 'empty'>) {
  const t = useTranslation()
  // The check of the length is needed because every() is true for an empty list, which would make
  // a card without requests look filtered out.
  const isFilteredOut = results.length > 0 && results.every(({ skipped }) => skipped)
  if (isFilteredOut) return <EmptyCard icon={CircleSlash} title={t('dashboard.insights.card.filtered')} />
  return <EmptyCard {...empty} />
}

function FailedCard() {
  const t = useTranslation()
  const queryClient = useQueryClient()
  // Query keys match by their beginning, so this marks all queries under the insights key as
  // stale, not just those of this card. Those in use are fetched again at once.
  const retry = () => void queryClient.invalidateQueries({ queryKey: queryKeys.insightsMetrics() })
  return (
    <EmptyCard icon={CircleAlert} tone="danger" title={t('dashboard.insights.card.failed')}>
      <Button size="sm" onClick={retry}>
        {t('dashboard.insights.card.retry')}
      </Button>
    </EmptyCard>
  )
}

/** What the figures leave out, when they leave something out. */
function CoverageTip({ results }: Pick<CardFrameProps, 'results'>) {
  const t = useTranslation()
  const nameOf = useAgentNames()
  // Results that have not come in add nothing to the merged coverage.
  const coverage = mergeMetricCoverage(results.flatMap(({ result }) => result?.coverage ?? []))
  const isFiltered = results.some(({ dropped }) => dropped.length > 0)
  const { exactShare, notes, adapters, partial } = coverage
  if (!partial && notes.length === 0 && adapters.length === 0 && !isFiltered) return null
  const percent = new Intl.NumberFormat(t.locale, { style: 'percent', maximumFractionDigits: 0 })
  // The order is the exact share, then adapters, notes and dropped filters. A share of 0.87 reads
  // as 87%, while null or a full 1 adds no row. An adapter's own reason is preferred to the
  // general text for its status.
  const rows = [
    ...(exactShare !== null && exactShare < 1
      ? [{ label: t('dashboard.insights.coverage.exact'), value: percent.format(exactShare) }]
      : []),
    ...adapters.map(({ adapterId, reason, status }) => ({
      label: nameOf(adapterId),
      value: reason
        ? translateCoverage(t, reason)
        : t(`dashboard.insights.coverage.${status === 'none' ? 'none' : 'partial'}`),
    })),
    ...notes.map((note) => ({ value: translateCoverage(t, note), meta: true })),
    ...(isFiltered ? [{ value: t('dashboard.insights.coverage.dropped'), meta: true }] : []),
  ]
  return (
    <TipCard tip={{ title: t('dashboard.insights.coverage.title'), rows }}>
      <Button variant="ghost" size="xs" iconOnly aria-label={t('dashboard.insights.coverage.title')}>
        <Info className={iconClass('sm')} />
      </Button>
    </TipCard>
  )
}
