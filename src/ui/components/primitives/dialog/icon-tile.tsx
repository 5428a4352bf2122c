/*
 * Draws an icon on a coloured tile, hidden from screen readers, so the text beside it must carry
 * the meaning.
 */
import { mergeClassNames } from '../class-names.ts'
import { iconClass, type IconComponent } from '../icons/icon-class.ts'
import styles from './icon-tile.module.css'

export type IconTileTone = 'neutral' | 'brand' | 'info' | 'warning' | 'danger'

/**
 * Each tone is also a class name in the stylesheet.
 */
export function IconTile({ icon: Icon, tone = 'neutral' }: { icon: IconComponent; tone?: IconTileTone }) {
  return (
    <span aria-hidden className={mergeClassNames(styles.tile, styles[tone])}>
      <Icon className={iconClass('md')} />
    </span>
  )
}
