/*
 * Builds two kinds of radio choice on the browser's own radio inputs. In a `RadioGroup` the caller
 * gives each option its name, checked state and handler; a `RadioList` takes these once and passes
 * them through a context, from which each `RadioListOption` fills in a `RadioOption`. The list
 * holds no state, so a pick shows once the caller passes the new `value`.
 */
import { createContext, use, useId, type ComponentProps, type ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { joinIds } from './field-context.ts'
import styles from './radio-groups.module.css'

/**
 * The union makes the compiler insist on an accessible name, by text or by reference.
 */
export type RadioGroupProps = ComponentProps<'div'> & { layout?: 'stack' | 'row' } & (
    | { 'aria-label': string }
    | { 'aria-labelledby': string }
  )

/** Holds `RadioOption`s of one `name`, each a card of its own. */
export const RadioGroup = ({ layout = 'stack', className, ...props }: RadioGroupProps) => (
  <div data-slot="radio-group" role="radiogroup" {...props} className={mergeClassNames(styles[layout], className)} />
)

/**
 * The native `title` is a string, so it is left out to make room for one that can hold elements.
 */
export interface RadioOptionProps extends Omit<ComponentProps<'input'>, 'type' | 'title' | 'children'> {
  title: ReactNode
  description?: ReactNode
}

/** The browser's own radio button, which brings the arrow keys and the single tab stop. */
export function RadioOption({ title, description, className, ...props }: RadioOptionProps) {
  // Ties title and description to the input separately. Otherwise the wrapping label would make
  // the description part of the name.
  const id = useId()
  return (
    <label data-slot="radio-option" className={mergeClassNames(styles.option, className)}>
      <input
        {...props}
        type="radio"
        aria-labelledby={`${id}-title`}
        aria-describedby={joinIds(props['aria-describedby'], description ? `${id}-description` : undefined)}
        className={styles.radio}
      />
      <span id={`${id}-title`} className={styles.title}>
        {title}
      </span>
      {description && (
        <span id={`${id}-description`} className={styles.description}>
          {description}
        </span>
      )}
    </label>
  )
}

interface RadioListChoice {
  name: string
  /**
   * While undefined, no option of the list is checked.
   */
  value: string | undefined
  onValueChange: (value: string) => void
}

const RadioListContext = createContext<RadioListChoice | null>(null)

export interface RadioListProps extends RadioListChoice {
  'aria-label': string
  children: ReactNode
}

/** Holds `RadioListOption`s, as the rows of one card. */
export const RadioList = ({ 'aria-label': label, children, ...choice }: RadioListProps) => (
  <div data-slot="radio-list" role="radiogroup" aria-label={label} className={styles.list}>
    <RadioListContext value={choice}>{children}</RadioListContext>
  </div>
)

/**
 * The three omitted props come from the list, so an option can't contradict it. With the list at
 * a, choosing c calls `onValueChange` with c.
 */
export function RadioListOption(props: Omit<RadioOptionProps, 'name' | 'checked' | 'onChange'> & { value: string }) {
  const list = use(RadioListContext)
  // Outside a list the option would have no name and no handler, so it fails at the first render.
  if (!list) throw new Error('A RadioListOption stands in a RadioList')
  return (
    <RadioOption
      {...props}
      name={list.name}
      checked={list.value === props.value}
      onChange={() => list.onValueChange(props.value)}
    />
  )
}
