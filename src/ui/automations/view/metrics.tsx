/*
 * Shows how automations have been doing as a row of tiles, a bar chart with one column per day and
 * a table with one row per trigger. The numbers come from one summarizeAutomationMetrics call per
 * render, fed with the runs, the caller's clock and the page limit; the rest adds up, scales and
 * formats them. The table walks the triggers rather than the runs, so a trigger that has no runs
 * still gets its row.
 */
import type { AiTrigger } from '#common/automations/automation.ts'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatFigure, unknownValue } from '#ui/insights/parts/figures.ts'
import styles from '../automations.module.css'
import { automationName, runPageLimit } from '../data/triggers.ts'
import { summarizeAutomationMetrics } from '../runs/metrics.ts'

interface AutomationMetricsProps {
  runs: readonly AutomationRunEntry[]
  triggers: readonly AiTrigger[]
  now: number
}

/** Seven days of runs, in figures. */
export function AutomationMetricsPanel({ runs, triggers, now }: AutomationMetricsProps) {
  const t = useTranslation()
  const { days, today, week, byTrigger, partial } = summarizeAutomationMetrics(runs, now, runPageLimit)
  const time = (value: number | undefined) => formatFigure(t, value, { unit: 'ms' })
  // Rates arrive as fractions, so 0.5 is shown as 50 percent. The check for undefined comes first
  // because undefined times 100 is NaN, which would reach formatFigure as a number instead of as a
  // missing value.
  const share = (rate: number | undefined) =>
    formatFigure(t, rate === undefined ? undefined : rate * 100, { unit: 'percent' })
  // The literal keys complete the message keys below. The success tile alone has a tone property,
  // which is why the markup asks for it with "in" before reading it.
  const tiles = [
    { key: 'today', value: today.done + today.failed },
    { key: 'week', value: week.done + week.failed },
    { key: 'success', value: share(week.successRate), tone: week.failed > 0 ? 'warning' : undefined },
    { key: 'duration', value: time(week.medianDurationMs) },
    { key: 'wait', value: time(week.medianWaitMs) },
  ] as const
  // The busiest day fills the full height of the chart. With a busiest day of 10 runs, a day of 4
  // done and 1 failed gets bars of 40% and 10%. The 1 keeps the divisor above zero when no day has
  // a run.
  const most = Math.max(1, ...days.map(({ done, failed }) => done + failed))
  const weekday = new Intl.DateTimeFormat(t.locale, { weekday: 'short' })
  const wholeDay = new Intl.DateTimeFormat(t.locale, { dateStyle: 'full' })
  return (
    <section aria-label={t('automations.metrics.title')} className={styles.metrics}>
      <dl className={styles.tiles}>
        {tiles.map(({ key, value, ...look }) => (
          <div key={key}>
            <dt>{t(`automations.metrics.${key}`)}</dt>
            <dd data-tone={'tone' in look ? look.tone : undefined}>{value}</dd>
          </div>
        ))}
      </dl>
      <ol className={styles.chart}>
        {days.map(({ start, done, failed }) => (
          <li
            key={start}
            role="img"
            aria-label={t('automations.metrics.dayLabel', { day: wholeDay.format(start), done, failed })}
          >
            <span className={styles.dayTotal}>{done + failed || ''}</span>
            <span className={styles.bar}>
              <span data-part="failed" style={{ height: `${(failed / most) * 100}%` }} />
              <span data-part="done" style={{ height: `${(done / most) * 100}%` }} />
            </span>
            <span>{weekday.format(start)}</span>
          </li>
        ))}
      </ol>
      {partial && <p className={styles.hint}>{t('automations.metrics.partial')}</p>}
      <div className={styles.tableFrame}>
        <table className={styles.table}>
          <thead>
            <tr>
              {(['automation', 'runs', 'success', 'duration', 'last'] as const).map((column) => (
                <th key={column} scope="col">
                  {t(`automations.metrics.${column}`)}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {triggers.map((trigger) => {
              // Undefined when the summary holds nothing for this trigger: the row then shows 0
              // runs, and the other cells get a missing value.
              const own = byTrigger.get(trigger.id)
              // Stays undefined without a summary, so that the last cell falls back to
              // unknownValue.
              const last = own && formatAge(t, own.lastFinishedAt, now)
              return (
                <tr key={trigger.id}>
                  <th scope="row">
                    {automationName(trigger)}
                    {!trigger.enabled && ` · ${t('automations.list.paused')}`}
                  </th>
                  <td>{own ? own.done + own.failed : 0}</td>
                  <td>{share(own?.successRate)}</td>
                  <td>{time(own?.medianDurationMs)}</td>
                  <td>{last ?? unknownValue}</td>
                </tr>
              )
            })}
          </tbody>
        </table>
      </div>
    </section>
  )
}
