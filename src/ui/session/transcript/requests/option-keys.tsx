import type { KeyboardEvent as PageKeyboardEvent } from 'react'
import styles from './option-keys.module.css'

const numberedOptions = 9

/** Shows the key that picks an option; only the first nine have one. */
export const OptionKeyBadge = ({ index }: { index: number }) =>
  index < numberedOptions ? (
    <kbd aria-hidden className={styles.key}>
      {index + 1}
    </kbd>
  ) : null

export type NumberKeyEvent = KeyboardEvent | PageKeyboardEvent

/**
 * The index of the option that a key picks. Undefined for other keys, for a held key, and for numbers that are typed
 * into a field.
 */
export function optionIndexOf(event: NumberKeyEvent): number | undefined {
  const { key, target } = event
  const isWriting =
    target instanceof HTMLElement && target.matches('input:not([type=radio], [type=checkbox]), textarea')
  // Shift is allowed: French keyboards type their digits with it.
  const isPlain = !(event.altKey || event.ctrlKey || event.metaKey || event.repeat || isWriting)
  return isPlain && /^[1-9]$/.test(key) ? Number(key) - 1 : undefined
}
