import type { CSSProperties, ReactNode } from 'react'
import type { TabStatus } from '#ui/shell/frame/tabs/strip-overflow.ts'
import styles from './tabs.module.css'

const working = '<path d="M1.5 1 7 4 1.5 7z"/>'

const sizesPx = { sm: 7, lg: 9 }
type BadgeScale = keyof typeof sizesPx
/** The width of the gap around the badge, through which the icon doesn't show. */
const gapPx = 2

const masks = new Map<string, string>()

/** The icon's mask: all of it, without the badge's shape and a small gap around that. */
export function tabStatusMask(status: TabStatus, scale: BadgeScale): string {
  return masks.getOrInsertComputed(`${status} ${scale}`, () => {
    const size = sizesPx[scale]
    const unit = size / 8
    const box = size + 2 * gapPx
    const shapes: Record<TabStatus, string> = {
      unread: `<circle cx="${box / 2}" cy="${box / 2}" r="${box / 2}"/>`,
      failed: `<rect width="${box}" height="${box}" rx="${2.5 * unit + gapPx}"/>`,
      answer: `<path d="M${box / 2} 0L${box} ${box / 2} ${box / 2} ${box} 0 ${box / 2}z"/>`,
      working: `<g transform="translate(${gapPx} ${gapPx}) scale(${unit})" stroke="#000" stroke-linejoin="round" stroke-width="${2 + (2 * gapPx) / unit}">${working}</g>`,
    }
    const image = `<svg xmlns="http://www.w3.org/2000/svg" width="${box}" height="${box}">${shapes[status]}</svg>`
    return `linear-gradient(#000 0 0), url("data:image/svg+xml,${encodeURIComponent(image)}")`
  })
}

/** The mark of a tab's status. Its shape tells what the colour does. */
export const TabStatusGlyph = ({ status }: { status: TabStatus }) => (
  <svg aria-hidden viewBox="0 0 8 8" data-tab-status={status} className={styles.glyph}>
    {status === 'answer' && <path d="M4-.6 8.6 4 4 8.6-.6 4z" />}
    {status === 'working' && <path d="M1.5 1 7 4 1.5 7z" strokeWidth="2" strokeLinejoin="round" />}
    {status === 'unread' && <rect width="8" height="8" rx="4" />}
    {status === 'failed' && <rect width="8" height="8" rx="2.5" />}
  </svg>
)

interface TabStatusBadgeProps {
  status: TabStatus | undefined
  scale?: BadgeScale
  /** The icon. */
  children: ReactNode
}

/** What a tab's tasks want, cut into the corner of its icon. */
export function TabStatusBadge({ status, scale = 'sm', children }: TabStatusBadgeProps) {
  if (!status) return children
  const style = { '--mask': tabStatusMask(status, scale), '--badge': `${sizesPx[scale]}px` } as CSSProperties
  return (
    <span style={style} className={styles.badged}>
      <span>{children}</span>
      <TabStatusGlyph status={status} />
    </span>
  )
}
