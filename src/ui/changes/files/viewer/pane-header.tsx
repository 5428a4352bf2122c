import type { ReactNode } from 'react'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { FileGlyph } from '#ui/shell/marks/file-icons/file-glyph.tsx'
import styles from './viewer.module.css'

interface PaneHeaderProps {
  path: string
  name: string
  /** Stands before the name, in place of the file's glyph. */
  leading?: ReactNode
  toggles?: ReactNode
  actions?: ReactNode
  /** What the place around the viewer offers, such as closing it. */
  trailing?: ReactNode
}

/** One row: the file's name, how it is shown, and what can be done with it. */
export const PaneHeader = ({ path, name, leading, toggles, actions, trailing }: PaneHeaderProps) => (
  <PaneToolbar className={styles.header}>
    {leading ?? <FileGlyph path={path} />}
    <TruncationTooltip content={path}>
      <strong className={styles.name}>{name}</strong>
    </TruncationTooltip>
    {toggles}
    {actions}
    {trailing}
  </PaneToolbar>
)
