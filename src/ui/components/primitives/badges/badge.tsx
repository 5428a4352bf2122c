import type { ComponentProps, ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../class-names.ts'
import styles from './badges.module.css'

export interface BadgeProps extends ComponentProps<'span'> {
  variant?: 'neutral' | 'outline' | 'brand' | 'info' | 'success' | 'warning' | 'danger'
  size?: 'default' | 'compact'
}

export const Badge = ({ variant = 'neutral', size = 'default', className, ...props }: BadgeProps) => (
  <span {...props} className={mergeClassNames(styles.badge, styles[variant], styles[size], className)} />
)

/** A short word beside a name. */
export const InlineTag = ({ children, className }: { children: ReactNode; className?: string }) => (
  <span className={mergeClassNames(styles.badge, styles.neutral, styles.compact, className)}>{children}</span>
)

export interface StatusDotProps extends ComponentProps<'span'> {
  /** 6, 8 and 10 pixels. */
  size?: 'sm' | 'md' | 'lg'
  pulse?: boolean
  /** What a session or program does; null while it rests. */
  tone?: 'attention' | 'blocked' | 'danger' | 'error' | 'working' | 'done' | 'unread' | 'idle' | null | undefined
}

/** In the colour of the text around it, unless it has a tone. Hide it from assistive technology, or give it the role `img` and a name. */
export const StatusDot = ({ size = 'md', pulse = false, tone, className, ...props }: StatusDotProps) => (
  <span
    {...props}
    data-tone={tone === null ? 'idle' : tone}
    className={mergeClassNames(styles.dot, styles[`dot-${size}`], pulse && styles.pulse, className)}
  />
)

export interface ToneDotProps extends ComponentProps<'span'> {
  size?: 'sm' | 'md'
  tone?: 'neutral' | 'brand' | 'info' | 'success' | 'warning' | 'danger'
}

/** A coloured mark: a dot, or a pill around the text in it. */
export const ToneDot = ({ size = 'md', tone = 'neutral', className, ...props }: ToneDotProps) => (
  <span
    {...props}
    className={mergeClassNames(styles.toneDot, styles[`tone-${tone}`], size === 'sm' && styles.smallTone, className)}
  />
)

/** @uncalled */
export function LabelList({ labels, className }: { labels: readonly string[]; className?: string }) {
  const t = useTranslation()
  const shown = normalizeLabels(labels)
  if (shown.length === 0) return null
  return (
    <ul aria-label={t('common.labels')} className={mergeClassNames(styles.labels, className)}>
      {shown.map((label) => (
        <li key={label}>
          <Badge variant="outline" size="compact">
            {label}
          </Badge>
        </li>
      ))}
    </ul>
  )
}

/** As their host orders them, each once. */
export const normalizeLabels = (labels: readonly string[]): string[] => [
  ...new Set(labels.map((label) => label.trim()).filter(Boolean)),
]
