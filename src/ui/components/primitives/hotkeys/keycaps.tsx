/*
 * Draws a key combination as a row of `kbd` elements, either by itself or behind a label. For a
 * label, the combination in effect for a command is looked up, split into parts for the current
 * platform and handed to the plain row.
 */
import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../class-names.ts'
import { VisuallyHidden } from '../visually-hidden.tsx'
import { comboKeycaps, type KeycapPart } from './combo-text.ts'
import { useEffectiveCombo } from './hotkeys-context.ts'
import { isMacPlatform } from './key-combo.ts'
import styles from './keycaps.module.css'

/**
 * A symbol that differs from its label is hidden from assistive technology and the label read
 * instead. Labels are also the React keys, so they must differ within one combination.
 */
export function Keycaps({ parts, size = 'md' }: { parts: readonly KeycapPart[]; size?: 'xs' | 'sm' | 'md' }) {
  return (
    <span className={mergeClassNames(styles.keycaps, styles[size])}>
      {parts.map(({ symbol, label }) => (
        <kbd key={label}>
          {symbol === label ? (
            symbol
          ) : (
            <>
              <span aria-hidden>{symbol}</span>
              <VisuallyHidden>{label}</VisuallyHidden>
            </>
          )}
        </kbd>
      ))}
    </span>
  )
}

export interface ShortcutLabelProps {
  children: ReactNode
  /** A command, whose combination follows the label. */
  shortcut?: string | undefined
  /** Shown when the command has none. */
  combo?: string | undefined
}

export function ShortcutLabel({ children, shortcut, combo }: ShortcutLabelProps) {
  const t = useTranslation()
  const shown = useEffectiveCombo(shortcut) ?? combo
  // The keycaps are hidden as a whole here, so their spoken labels stay silent too and only the
  // children are read.
  return (
    <span className={styles.label}>
      {children}
      {shown && (
        <span aria-hidden>
          <Keycaps parts={comboKeycaps(shown, { isMac: isMacPlatform(), t })} size="sm" />
        </span>
      )}
    </span>
  )
}
