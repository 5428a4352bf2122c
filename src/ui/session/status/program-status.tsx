/*
 * Reads what the programs in a terminal report and shows it as a headline, a progress bar and a
 * list of rows. `summarizeProgramStatus` condenses the records into a summary, which the
 * components get as a prop. `ProgramProcessRows` also reads the records themselves through
 * `programStatusQuery`, so it shares one cache entry with other readers of the same terminal. The
 * caller passes `now`, so that the ages in one view are reckoned from the same moment.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { programStatusLabelKey, type ProgramStatusRecord } from '#common/terminal/program-status.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { ProgressBar } from '#ui/components/surfaces/meters.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { programStatusHeadline, type ProgramStatusHeadline as Summary } from '#ui/session/view/status/program-status.ts'
import { relativeAge } from '#ui/shell/hooks/relative-age.ts'
import styles from './status.module.css'

/**
 * Further rows are only counted: of 8 rows, 6 are listed and the line below tells of 2 more.
 */
const maxRows = 6

/** What the programs in a terminal report about their work. The record without an id is the terminal's own program. */
export const programStatusQuery = ({ terminal }: Pick<BackendClient, 'terminal'>, terminalId: string) =>
  queryOptions({
    queryKey: queryKeys.terminalProgramStatus(terminalId),
    queryFn: () => terminal.getTerminalProgramStatus(terminalId),
    enabled: terminalId !== '',
  })

/**
 * A blocked program counts as active too: it stands among the first rows and in the summary's
 * count.
 */
const isActive = ({ state }: ProgramStatusRecord) => state === 'working' || state === 'blocked'

/** The record to show first among those of a terminal; null when there is none. */
export function summarizeProgramStatus(
  records: readonly ProgramStatusRecord[],
  headline: ProgramStatusRecord | undefined,
): Summary | null {
  // Without a headline there is no summary, even when there are records.
  if (!headline) return null
  const root = records.find(({ id }) => id === '')
  // The order of the records is kept, so the first active one is named and the others only add to
  // the count. With `a` working, `b` neither and `c` blocked, `a` is the active child and the
  // count is 2.
  const active = records.filter((record) => record.id !== '' && isActive(record))
  return programStatusHeadline({
    headline,
    ...(root && { root }),
    ...(active[0] && { activeChild: active[0], activeChildCount: active.length }),
  })
}

interface SummaryProps {
  summary: Summary
  now: number
}

export function ProgramStatusHeadline({ summary: { headline, since }, now }: SummaryProps) {
  const t = useTranslation()
  return (
    <p className={styles.headline}>
      <strong>{t(programStatusLabelKey(headline))}</strong>
      {since !== undefined && <StatusAge at={since} now={now} />}
    </p>
  )
}

function StatusAge({ at, now }: { at: number; now: number }) {
  const t = useTranslation()
  const { unit, count } = relativeAge(at, now)
  return <span className={styles.hint}>{unit === 'now' ? t('time.justNow') : t(`time.${unit}Ago`, { count })}</span>
}

export function ProgramStatusProgress({ percent }: { percent: number }) {
  const t = useTranslation()
  // Only the text is rounded: 41.6 reads as 42%, while the bar gets 41.6. The bar has the text as
  // its label, so the visible copy is hidden from screen readers.
  const text = t('programStatus.tip.progress', { percent: `${Math.round(percent)}%` })
  return (
    <div className={styles.progress}>
      <ProgressBar tone="info" percent={percent} label={text} />
      <span aria-hidden>{text}</span>
    </div>
  )
}

/** Lists the parts of the program's work, each with its state. */
export function ProgramProcessRows({ terminalId, summary, now }: SummaryProps & { terminalId: string }) {
  const t = useTranslation()
  const { data: records = [] } = useQuery(programStatusQuery(useBackendClient(), terminalId))
  // Active rows come first, before the list is cut, so that the idle ones are hidden first. The
  // sort is stable and keeps the reported order within both groups.
  const rows = records
    .filter(({ id }) => id !== '')
    .toSorted((one, other) => Number(isActive(other)) - Number(isActive(one)))
  return (
    <div className={styles.programs}>
      <ProgramStatusHeadline summary={summary} now={now} />
      {summary.detail && <p>{summary.detail}</p>}
      {summary.progress !== undefined && <ProgramStatusProgress percent={summary.progress} />}
      {rows.length > 0 && (
        <ul className={styles.rows}>
          {rows.slice(0, maxRows).map((row) => (
            <li key={row.id}>
              <StatusDot aria-hidden size="sm" tone={row.state} />
              <span className={styles.line}>{row.title?.trim() || row.msg?.trim() || row.app || row.id}</span>
              <span className={styles.hint}>{t(programStatusLabelKey(row))}</span>
              <StatusAge at={Date.parse(row.updatedAt)} now={now} />
            </li>
          ))}
        </ul>
      )}
      {rows.length > maxRows && (
        <p className={styles.hint}>{t('programStatus.tip.hidden', { count: rows.length - maxRows })}</p>
      )}
    </div>
  )
}
