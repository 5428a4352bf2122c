/*
 * Decides whether a read is shown as rows or as a message in their place, and keeps reading while
 * too few rows are left after filtering. `ExplorerResults` filters the candidates, sums up the
 * health of the providers and passes both to `listState`, whose answer picks the view.
 * `ListStateView` draws the messages, while `HealthNote` stands above the rows when only part of
 * the providers failed. Both retry through the `readAgain` of the read.
 */
import { RotateCw, TriangleAlert } from 'lucide-react'
import { useEffect, type ReactNode } from 'react'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { namedProvidersOf } from '#common/providers/coverage/read-coverage.ts'
import { AddDialogEmptyState } from '#ui/providers/add-dialog/pick-rows.tsx'
import type { ExplorerCandidate } from '../candidate.ts'
import type { ExplorerRead } from '../search/explorer-read.ts'
import { explorerHealth, failureSummary, type ExplorerHealth, type ProviderRead } from '../search/health.ts'
import { listState, type ListState } from '../search/list-state.ts'
import { isTooLongToSearch, longestSearchText } from '../search/text-search.ts'
import { CandidateList } from './candidate-list.tsx'
import styles from './explorer.module.css'
import { linkedLabels } from './filter-bar.tsx'
import { useExplorerPanel } from './panel-context.ts'
import { useLinkedFilter } from './use-linked-filter.ts'

interface ExplorerResultsProps {
  read: ExplorerRead
  /** In place of those that were read. */
  candidates?: readonly ExplorerCandidate[]
  /** What is read. */
  providers: readonly ProviderSummary[]
  /** Where each provider is read by itself. */
  readOf?: (providerId: ProviderId) => ProviderRead | undefined
  /** False where everybody's items are wanted, and nowhere in particular. */
  hasScope?: boolean
  /** How many items there are; missing where a list can't be too long. */
  matches?: { total: number | undefined; isCounting: boolean }
  /** Narrows the list to what concerns the person. */
  showMine?: () => void
  /** In place of the list. */
  question?: ReactNode
  /** Below the rows. */
  children?: ReactNode
}

/** A list that shows fewer goes on reading. */
const fewRows = 12

/** More than anybody looks through, and than some hosts give. */
const mostMatches = 1000

/** The list, or what is in its way. */
export function ExplorerResults(props: ExplorerResultsProps) {
  // A search passes its own `candidates`, but paging, failure and retry still come from `read`.
  const { read, candidates = read.candidates, providers, readOf, hasScope = true, matches } = props
  const { showMine, question, children } = props
  const { hasMore, isFailed, isFetching, isLoading, pages, readAgain, readMore } = read
  const { isTyping } = useExplorerPanel()
  // The linked filter works on what was already read, so a full page may leave few rows or none.
  // The difference in length is passed on below as `hiddenCount`.
  const rows = useLinkedFilter(candidates)
  // Without `readOf`, each provider is judged by the pages and the failure of the one shared read.
  const health = explorerHealth(providers, readOf ?? (() => ({ pages, rejected: isFailed })))
  // What is looked for may stand on a later page.
  const looksOn = hasMore && !isFailed && rows.length < fewRows
  // Reads page after page until 12 rows are left, no page remains or a read fails. If 30
  // candidates leave 5 rows, the next page is read without any scrolling. `isFetching` keeps a
  // second read from starting during the first, and its change to false runs the effect again.
  useEffect(() => {
    if (looksOn && !isFetching) readMore()
  }, [looksOn, isFetching, readMore])
  const total = matches?.total
  const namesProviders = pages.some((page) => namedProvidersOf(page).length > 0)
  // A total of 1000 is still listed, and 1001 is passed on as too many. An unknown total counts as
  // counting only while there are more pages. `looksOn` is passed as loading, since a list that is
  // still being filled can't be called empty yet. Whether the read was refused is taken from the
  // last page alone.
  const list = listState({
    hasScope,
    expensiveCount: total !== undefined && total > mostMatches ? total : undefined,
    isCounting: hasMore && total === undefined && matches?.isCounting === true,
    rowCount: rows.length,
    hiddenCount: candidates.length - rows.length,
    isLoading: isLoading || isTyping || looksOn,
    isRefused: pages.at(-1)?.refused === true,
    failure: failureSummary(health, { isFailed, namesProviders }),
  })
  // A failure goes before the question: while one is shown, the person gets the retry button and
  // not `question`.
  const hasFailed = list.state === 'failure' || list.state === 'provider-failure'
  if (question && !hasFailed) return question
  if (list.state !== 'rows')
    return <ListStateView list={list} showMine={showMine} retry={readAgain} isRetrying={isFetching} />
  // After a failure `readMore` is withheld, because the list calls it by itself at its end and
  // would otherwise repeat the failing read again and again. Trying again is then left to the
  // button.
  return (
    <>
      <HealthNote health={health} retry={readAgain} isRetrying={isFetching} />
      <CandidateList rows={rows} readMore={hasMore && !isFailed ? readMore : undefined} isReading={isFetching}>
        {children}
      </CandidateList>
    </>
  )
}

/**
 * Shared by each place that offers another try. `isRetrying` is the fetching flag of the read, so
 * it is also true while a further page is read.
 */
interface RetryProps {
  retry: () => void
  isRetrying: boolean
}

export function RetryButton({ retry, isRetrying }: RetryProps) {
  const t = useTranslation()
  return (
    <Button size="sm" loading={isRetrying} onClick={retry}>
      <RotateCw aria-hidden />
      {t('agent.retry')}
    </Button>
  )
}

/**
 * The rest parameter gathers `retry` and `isRetrying` into one object, which is spread onto
 * `RetryButton` as it is.
 */
function ListStateView({
  list,
  showMine,
  ...retry
}: { list: ListState; showMine: (() => void) | undefined } & RetryProps) {
  const t = useTranslation()
  const { kind, text, linked, setLinked } = useExplorerPanel()
  // Undefined without `showMine`, so the two messages that use it then have no action.
  const mine = showMine && <Button onClick={showMine}>{t('taskDetail.addDialog.provider.expensiveMine')}</Button>
  switch (list.state) {
    // The caller draws rows itself and never gets here with this state. The case is there so that
    // the switch covers it and narrows the type.
    case 'rows':
      return null
    case 'loading':
      return (
        <div className={styles.waiting}>
          <LoadingStatus label={t('taskDetail.addDialog.provider.loading')} />
        </div>
      )
    case 'no-scope':
      return <AddDialogEmptyState action={mine}>{t('taskDetail.addDialog.provider.noScope')}</AddDialogEmptyState>
    // The count is written in the person's locale, so 1500 reads "1,500" in English.
    case 'expensive':
      return (
        <AddDialogEmptyState action={mine}>
          {t('taskDetail.addDialog.provider.expensive', { count: list.count.toLocaleString(t.locale) })}
        </AddDialogEmptyState>
      )
    // Items were read, but the linked filter hides them. The message names the filter that is set,
    // and the button sets it to 'all'.
    case 'linked-hidden':
      return (
        <AddDialogEmptyState
          action={<Button onClick={() => setLinked('all')}>{t('taskDetail.addDialog.provider.linkedShow')}</Button>}
        >
          {t('taskDetail.addDialog.provider.linkedHidden', { count: list.count, filter: t(linkedLabels[linked]) })}
        </AddDialogEmptyState>
      )
    case 'failure':
      return (
        <AddDialogEmptyState action={<RetryButton {...retry} />}>
          {t('taskDetail.addDialog.provider.failed')}
        </AddDialogEmptyState>
      )
    case 'provider-failure':
      return (
        <AddDialogEmptyState action={<RetryButton {...retry} />}>
          {t('taskDetail.addDialog.provider.failedProviders', { count: list.count })}
        </AddDialogEmptyState>
      )
    // A text that is too long to search gets a hint with the longest length allowed, since the
    // general hint wouldn't tell why nothing was found.
    case 'empty':
      return (
        <AddDialogEmptyState
          action={
            <p className={styles.hint}>
              {isTooLongToSearch(text)
                ? t('taskDetail.addDialog.provider.tooLongHint', { count: longestSearchText })
                : t('taskDetail.addDialog.provider.emptyHint')}
            </p>
          }
        >
          {t(
            kind === 'issue'
              ? 'taskDetail.addDialog.provider.emptyIssues'
              : 'taskDetail.addDialog.provider.emptyPullRequests',
          )}
        </AddDialogEmptyState>
      )
  }
}

/** Names the providers whose items are missing among the rows. */
function HealthNote({ health: { failures, partial }, retry, isRetrying }: { health: ExplorerHealth } & RetryProps) {
  const t = useTranslation()
  // Joins the names by the rules of the locale: three names become "A, B, and C" in American
  // English.
  const named = (list: readonly { name: string }[]) =>
    new Intl.ListFormat(t.locale).format(list.map(({ name }) => name))
  // Failures of the kind 'scopeDenied' aren't named here. If they are the only ones and nothing is
  // partial, the note is left out altogether.
  const blocking = failures.filter(({ kind }) => kind !== 'scopeDenied')
  if (blocking.length + partial.length === 0) return null
  return (
    <p role="status" className={styles.healthNote}>
      <TriangleAlert aria-hidden className={iconClass('sm')} />
      <span>
        {blocking.length > 0 && t('taskDetail.addDialog.provider.unread', { providers: named(blocking) })}{' '}
        {partial.length > 0 && t('taskDetail.addDialog.provider.partial', { providers: named(partial) })}
      </span>
      <Button size="xs" variant="quiet" loading={isRetrying} onClick={retry}>
        {t('agent.retry')}
      </Button>
    </p>
  )
}
