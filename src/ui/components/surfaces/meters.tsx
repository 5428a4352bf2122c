import { mergeClassNames } from '../primitives/class-names.ts'
import styles from './meters.module.css'

/** Whatever a measurement says, a meter shows something between empty and full. */
export const normalizePercent = (percent: number): number =>
  Number.isNaN(percent) ? 0 : Math.min(100, Math.max(0, percent))

export interface UsageRingProps {
  percent: number
  /** `usage` is a bolder ring in the colours of used-up room. */
  variant?: 'default' | 'usage'
  /** An explicit colour of the arc. */
  stroke?: string | undefined
  strokeClassName?: string
  trackClassName?: string
  strokeWidth?: number
  linecap?: 'round' | 'butt' | 'square'
  className?: string
}

/** A circle of this radius is 100 long: a dash covers as many per cent. */
const ringRadius = 15.9155

export function UsageRing({
  percent,
  variant = 'default',
  stroke,
  strokeClassName = styles.brandStroke,
  trackClassName = styles.edgeStroke,
  strokeWidth = 4,
  linecap = 'round',
  className,
}: UsageRingProps) {
  const shown = normalizePercent(percent)
  const isUsage = variant === 'usage'
  const circle = { cx: 18, cy: 18, r: ringRadius, fill: 'none', strokeWidth: isUsage ? 5 : strokeWidth }
  return (
    <svg aria-hidden viewBox="0 0 36 36" className={mergeClassNames(styles.ring, className)}>
      <circle {...circle} className={isUsage ? styles.usageTrack : trackClassName} />
      {shown > 0 && (
        <circle
          {...circle}
          className={isUsage ? styles.usageArc : strokeClassName}
          style={stroke ? { stroke } : undefined}
          strokeLinecap={isUsage ? 'butt' : linecap}
          strokeDasharray={`${shown} ${100 - shown}`}
          transform="rotate(-90 18 18)"
        />
      )}
    </svg>
  )
}

export interface ProgressBarProps {
  percent: number
  /** `info` is for progress that a program reports in a terminal. */
  tone?: 'brand' | 'info' | 'success' | 'warning' | 'danger'
  label: string
  className?: string
}

export function ProgressBar({ percent, tone = 'brand', label, className }: ProgressBarProps) {
  const shown = normalizePercent(percent)
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={shown}
      className={mergeClassNames(styles.bar, className)}
    >
      <div className={mergeClassNames(styles.fill, styles[tone])} style={{ transform: `scaleX(${shown / 100})` }} />
    </div>
  )
}

export interface UsageBarsProps {
  /** In per cent. The first two are drawn. */
  bars: readonly number[]
  ariaLabel: string
  /** A text beside the meter says the same, so assistive technology skips the meter. */
  decorative?: boolean
  className?: string
}

const barWidth = 5
const barStep = 7

export function UsageBars({ bars, ariaLabel, decorative = false, className }: UsageBarsProps) {
  const shown = bars.slice(0, 2).map(normalizePercent)
  const width = shown.length === 2 ? barStep + barWidth : barWidth
  return (
    <svg
      {...(decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': ariaLabel })}
      viewBox={`0 0 ${width} 14`}
      className={mergeClassNames(styles.bars, shown.length < 2 && styles.single, className)}
    >
      {shown.map((percent, index) => {
        const height = (percent / 100) * 14
        return (
          <g key={index} transform={`translate(${index * barStep})`}>
            <rect width={barWidth} height={14} rx={1.5} className={styles.barTrack} />
            <rect width={barWidth} height={height} y={14 - height} rx={1.5} className={styles.barFill} />
          </g>
        )
      })}
    </svg>
  )
}
