import type { ReactNode } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { ResourceTone } from '../menus/resource-row-model.ts'
import styles from './rows.module.css'

interface ToneTileProps {
  tone: ResourceTone
  children: ReactNode
  /** The resource is archived, or no longer exists. */
  dim?: boolean
  className?: string
}

/** The coloured square behind an icon. */
export const ToneTile = ({ tone, children, dim = false, className }: ToneTileProps) => (
  <span data-tone={tone} data-dim={dim || undefined} className={mergeClassNames(styles.tile, className)}>
    {children}
  </span>
)
