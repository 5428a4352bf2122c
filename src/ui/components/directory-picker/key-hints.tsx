/*
 * Shows the keys that work in the current mode as a row of keycaps with short labels. The mode
 * picks a fixed list of hints, and the whole row is hidden from assistive technology.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Keycaps } from '../primitives/hotkeys/keycaps.tsx'
import styles from './directory-picker.module.css'

type Hint = readonly [
  key: '↑↓' | '/' | 'Tab' | 'Enter' | 'Esc' | 'AltUp',
  label: 'choose' | 'complete' | 'open' | 'closeList' | 'move' | 'up' | 'typePath',
]

/**
 * The order here is the order on screen. A label may stand just once in a list, because it serves
 * as the React key.
 */
const hints: Readonly<Record<'list' | 'path' | 'suggestions', readonly Hint[]>> = {
  list: [
    ['↑↓', 'move'],
    ['Enter', 'open'],
    ['AltUp', 'up'],
    ['/', 'typePath'],
  ],
  path: [['Enter', 'open']],
  suggestions: [
    ['↑↓', 'choose'],
    ['Tab', 'complete'],
    ['Enter', 'open'],
    ['Esc', 'closeList'],
  ],
}

const labels = {
  choose: 'directoryPicker.hintChoose',
  complete: 'directoryPicker.hintComplete',
  open: 'directoryPicker.hintOpen',
  closeList: 'directoryPicker.hintCloseList',
  move: 'directoryPicker.hintMove',
  up: 'directoryPicker.hintUp',
  typePath: 'directoryPicker.hintTypePath',
} as const

/** What the keys do now. */
export function KeyHints({ mode }: { mode: keyof typeof hints }) {
  const t = useTranslation()
  return (
    <div aria-hidden className={styles.hints}>
      {hints[mode].map(([key, label]) => {
        // Symbols are drawn as they are, while named keys are translated: Tab is looked up as
        // directoryPicker.keyTab.
        const cap = key === '↑↓' || key === '/' ? key : t(`directoryPicker.key${key}`)
        return (
          <span key={label}>
            <Keycaps size="xs" parts={[{ symbol: cap, label: cap }]} />
            {t(labels[label])}
          </span>
        )
      })}
    </div>
  )
}
