/*
 * Draws a row of native radio buttons, one for no colour and one for each of `taskGroupColors`,
 * and reports a pick through `onChange`. It keeps no choice of its own: `value` decides which
 * radio is checked, so the caller has to hand the new colour back before the row shows it.
 */
import { Ban, Check } from 'lucide-react'
import { useId, type CSSProperties } from 'react'
import { taskGroupColors } from '#common/tasks/organising.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { iconClass } from '../primitives/icons/icon-class.ts'
import styles from './color-choice.module.css'

export interface ColorChoiceProps {
  'aria-label': string
  /** One of `taskGroupColors`. */
  value: string | null
  /** The name of the choice of no colour. */
  noneLabel: string
  onChange: (color: string | null) => void
}

/** The colours by which people tell groups and profiles apart. */
export function ColorChoice({ value, noneLabel, onChange, ...props }: ColorChoiceProps) {
  const t = useTranslation()
  // The radios need one shared name to exclude each other, and a generated one keeps two rows on a
  // page from unchecking each other.
  const name = useId()
  return (
    <div role="radiogroup" {...props} className={styles.row}>
      {[null, ...taskGroupColors].map((color) => {
        const Mark = color === null ? Ban : Check
        // Serves as tooltip and as accessible name, since the swatch itself shows only an icon.
        const label = color === null ? noneLabel : t(`groupColor.${color}`)
        return (
          <label
            key={color}
            title={label}
            className={mergeClassNames(styles.swatch, color === null && styles.none)}
            style={
              color === null
                ? undefined
                : ({ '--swatch': `var(--group-${color})`, '--ink': `var(--group-ink-${color})` } as CSSProperties)
            }
          >
            <input
              type="radio"
              name={name}
              aria-label={label}
              checked={value === color}
              onChange={() => onChange(color)}
            />
            <Mark aria-hidden className={iconClass('sm')} />
          </label>
        )
      })}
    </div>
  )
}
