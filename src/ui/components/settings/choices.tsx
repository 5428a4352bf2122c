/*
 * Turns a list of options into a single-choice control of one of three looks: picture cards, cards
 * with a title and a sentence, or segments. The caller holds the choice: it passes `value` in, and
 * a pick is only reported back through the callback. The two that take an `id` share it with the
 * field around them, which is how they find its help text, while the picture cards are named by
 * `ariaLabel` alone.
 */
import { useId, type ReactNode } from 'react'
import { useFieldAttachment } from '../inputs/field-context.ts'
import { RadioGroup, RadioOption } from '../inputs/radio-groups.tsx'
import { SegmentedControl } from '../inputs/segmented-control.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { fieldLabelId } from './setting-field.tsx'
import styles from './settings.module.css'

export interface ChoiceCardsProps<Value extends string> {
  value: Value
  options: readonly { value: Value; label: string; preview: ReactNode }[]
  onChange: (value: Value) => void
  ariaLabel: string
}

/** Choices that are easier seen than said: each card has a small drawing of what it does. */
export function ChoiceCards<Value extends string>({ value, options, onChange, ariaLabel }: ChoiceCardsProps<Value>) {
  // Radios of one name exclude each other across the page, so each group needs a name of its own,
  // or two groups on a page would clear each other's choice.
  const name = useId()
  return (
    <div role="radiogroup" aria-label={ariaLabel} className={styles.cards}>
      {options.map((option) => (
        <label key={option.value} className={styles.choice}>
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            onChange={() => onChange(option.value)}
            className={styles.choiceInput}
          />
          <span aria-hidden className={styles.preview}>
            {option.preview}
          </span>
          {option.label}
        </label>
      ))}
    </div>
  )
}

export interface RadioCardGroupProps<Value extends string> {
  /** The id of the `SettingField` around the choices, which names them. */
  id: string
  value: Value
  options: readonly { value: Value; title: string; description?: string }[]
  onValueChange: (value: Value) => void
  className?: string
}

/** Choices that need a sentence each. */
export function RadioCardGroup<Value extends string>({
  id,
  value,
  options,
  onValueChange,
  className,
}: RadioCardGroupProps<Value>) {
  // `id` does three jobs: it identifies the group, is the shared `name` of its radios, and leads
  // to the label, as 'size' gives 'size-label', the id that `ControlRow` puts on its label. It
  // must therefore be unique on the page.
  const { describedBy } = useFieldAttachment(id)
  return (
    <RadioGroup
      id={id}
      aria-labelledby={fieldLabelId(id)}
      aria-describedby={describedBy}
      className={mergeClassNames(styles.radioCards, className)}
    >
      {options.map((option) => (
        <RadioOption
          key={option.value}
          name={id}
          title={option.title}
          description={option.description}
          checked={option.value === value}
          onChange={() => onValueChange(option.value)}
        />
      ))}
    </RadioGroup>
  )
}

export interface SegmentedChoiceProps<Value extends string> {
  id: string
  value: Value
  options: readonly { value: Value; label: string }[]
  onChange: (value: Value) => void
  ariaLabel: string
  className?: string
}

/** A few choices of a word or two each. */
export function SegmentedChoice<Value extends string>({ ariaLabel, ...props }: SegmentedChoiceProps<Value>) {
  // `id` stays in `props`, so the control gets it too and the field's label can point at it.
  const { describedBy } = useFieldAttachment(props.id)
  return <SegmentedControl {...props} aria-label={ariaLabel} aria-describedby={describedBy} />
}
