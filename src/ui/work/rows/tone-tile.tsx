import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { ResourceTone } from '../menus/resource-row-model.ts'
import styles from './rows.module.css'

interface ToneTileProps {
  tone: ResourceTone
  children: ReactNode
  /** It is no longer there, or set aside. */
  dim?: boolean
  className?: string
}

/** The square behind an icon. */
export const ToneTile = ({ tone, children, dim = false, className }: ToneTileProps) => (
  <span data-tone={tone} data-dim={dim || undefined} className={mergeClassNames(styles.tile, className)}>
    {children}
  </span>
)
