/*
 * Draws series stacked on each other as areas, with an axis below and a tip for one point in time.
 * Buckets, totals and the values of each series share one index. The pointer and the arrow keys
 * set that index as `shown`, from which the cursor, the tip and the spoken label follow. Leaving
 * the chart or losing focus clears it.
 */
import { area, curveMonotoneX, stack } from 'd3-shape'
import { useState } from 'react'
import type { TimeDimension } from '#common/insights/metrics.ts'
import { KeyValueTable } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatBucketLabel, type ChartSeries } from '../data/series.ts'
import styles from './area-chart.module.css'
import { seriesColour } from './figures.ts'

interface AreaChartProps {
  label: string
  series: readonly ChartSeries[]
  keys: readonly string[]
  unit: TimeDimension
  format: (value: number) => string
}

/**
 * In units of the view box, not pixels. The width is 100 units too, and the drawing is stretched
 * to the size of its element.
 */
const height = 100

/** What each series adds to a whole over time. Arrow keys and the pointer walk along it. */
export function AreaChart({ label, series, keys, unit, format }: AreaChartProps) {
  const t = useTranslation()
  const [shown, setShown] = useState<number | null>(null)
  // The last index, but at least 1, because positions are divided by it and a single bucket would
  // give 0.
  const last = Math.max(keys.length - 1, 1)
  const totals = keys.map((_key, index) => series.reduce((sum, { values }) => sum + (values[index] ?? 0), 0))
  // At least 1, so that a chart of zeros doesn't divide by zero and lies flat on the ground line.
  const highest = Math.max(...totals, 1)
  // The data are the indexes, and each value is looked up by the key of its series, so keys must
  // be unique. Values of 3 and 5 in one bucket become the spans 0 to 3 and 3 to 8.
  const layers = stack<number>()
    .keys(series.map(({ key }) => key))
    .value((index, key) => series.find((each) => each.key === key)?.values[index] ?? 0)(
    keys.map((_key, index) => index),
  )
  // Turned upside down, as y grows downwards: with a highest total of 8, a boundary at 3 lies at
  // 62.5.
  const path = area<[number, number]>()
    .x((_point, index) => (index / last) * 100)
    .y0(([from]) => height - (from / highest) * height)
    .y1(([, to]) => height - (to / highest) * height)
    .curve(curveMonotoneX)
  const labelOf = (index: number) => formatBucketLabel(keys[index] ?? '', unit, t.locale)
  // Series without a value at this point are left out of the tip.
  const detailsOf = (index: number) =>
    series
      .filter(({ values }) => (values[index] ?? 0) > 0)
      .map(({ label: name, values }) => ({ label: name, value: format(values[index]!) }))
  // With nothing shown yet, either arrow lands on the last bucket. Of 7 buckets, left goes from 7
  // to 6, and right from 6 to 7, which is held at 6.
  const move = (by: number) =>
    setShown((at) => Math.min(Math.max((at ?? keys.length - (by > 0 ? 1 : 0)) + by, 0), keys.length - 1))

  return (
    <div className={styles.chart}>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the figures of a point in time */}
      <div
        role="img"
        aria-label={`${label}. ${shown === null ? format(Math.max(...totals)) : `${labelOf(shown)}: ${format(totals[shown] ?? 0)}`}`}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- arrow keys walk along it
        tabIndex={0}
        className={styles.plot}
        onPointerMove={({ clientX, currentTarget }) => {
          // Takes the nearest bucket: 210 pixels into a width of 600, with 7 buckets, is 2.1 and
          // so index 2. Beyond the edges it stays at the first or last.
          const { left, width } = currentTarget.getBoundingClientRect()
          setShown(Math.min(Math.max(Math.round(((clientX - left) / width) * last), 0), keys.length - 1))
        }}
        onPointerLeave={() => setShown(null)}
        onBlur={() => setShown(null)}
        onKeyDown={(event) => {
          // Other keys keep their own effect, so Tab still leaves the chart.
          const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
          if (by === undefined) return
          event.preventDefault()
          move(by)
        }}
      >
        <svg aria-hidden viewBox={`0 0 100 ${height}`} preserveAspectRatio="none">
          {layers.map((layer, index) => (
            <path key={layer.key} d={path(layer as unknown as [number, number][]) ?? ''} fill={seriesColour(index)} />
          ))}
        </svg>
        {shown !== null && (
          <>
            <span aria-hidden className={styles.cursor} style={{ left: `${(shown / last) * 100}%` }} />
            <div
              aria-hidden
              className={styles.tip}
              data-side={shown > last / 2 ? 'left' : 'right'}
              style={{ left: `${(shown / last) * 100}%` }}
            >
              <KeyValueTable title={labelOf(shown)} layout="table" details={detailsOf(shown)} />
            </div>
          </>
        )}
      </div>
      <div aria-hidden className={styles.axis}>
        {axisMarks(keys.length).map((index) => (
          <span key={index}>{labelOf(index)}</span>
        ))}
      </div>
    </div>
  )
}

/** First, last, and what lies evenly between. */
function axisMarks(count: number): number[] {
  // At most seven labels. Up to seven buckets are all named; 30 buckets give the marks 0, 5, 10,
  // 15, 19, 24 and 29.
  const marks = Math.min(count, 7)
  return [
    ...new Set(
      Array.from({ length: marks }, (_mark, index) => Math.round((index / Math.max(marks - 1, 1)) * (count - 1))),
    ),
  ]
}
