/*
 * Joins a text input with a list of half hours. Typed text is kept as a draft until Enter, leaving
 * the field or choosing an entry commits it; a commit closes the list, drops the draft and reports
 * a time only if it differs from `value`. The focus stays in the input, which names the
 * highlighted entry through `aria-activedescendant`.
 */
import { useId, useMemo, useState, type KeyboardEvent } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { Popover, PopoverAnchor } from '#ui/components/primitives/popover/popover.tsx'
import { Input, type InputProps } from '../text-inputs.tsx'
import styles from './time-field.module.css'
import { TimeList } from './time-list.tsx'
import { dayPeriodWords, parseTimeText, timeValue } from './time-text.ts'

export interface TimeFieldProps extends Omit<InputProps, 'value' | 'defaultValue' | 'onChange' | 'type'> {
  /** `HH:MM` of a 24-hour clock, or empty. */
  value: string
  onValueChange: (value: string) => void
}

/** Every half hour. */
const times = Array.from({ length: 48 }, (_, index) => timeValue(Math.floor(index / 2), (index % 2) * 30))

/** A time of day, typed in nearly any way or picked from a list. What is no time gives way to the value before it. */
export function TimeField({ value, onValueChange, onKeyDown, onBlur, onClick, className, ...props }: TimeFieldProps) {
  const { locale } = useTranslation()
  const listId = useId()
  /** What is typed and not committed. */
  const [draft, setDraft] = useState<string | null>(null)
  const [isOpen, setOpen] = useState(false)
  const [highlighted, setHighlighted] = useState<string | null>(null)
  // The time is both read and written as UTC, so the person's time zone can't shift it. The date
  // only carries the time.
  const label = useMemo(() => {
    const format = new Intl.DateTimeFormat(locale, { hour: 'numeric', minute: '2-digit', timeZone: 'UTC' })
    return (time: string) => format.format(new Date(`2026-01-01T${time}Z`))
  }, [locale])

  const stored = parseTimeText(value, dayPeriodWords(locale)) ?? ''
  // Null is text that can't be read, and the empty string is a field that was cleared; `commit`
  // treats the two differently.
  const typed = draft === null ? stored : parseTimeText(draft, dayPeriodWords(locale))
  // `||` also passes over the empty string, so an empty field starts from 09:00.
  const around = typed || stored || '09:00'
  // With two digits in each part, times sort as text: 09:10 gives 09:30, and 23:45, which has
  // nothing after it, gives 23:30.
  const nearest = times.find((time) => time >= around) ?? '23:30'

  function close() {
    setOpen(false)
    setHighlighted(null)
  }
  // Null reports nothing, so that the field falls back to the stored time; the empty string is
  // passed on and clears it.
  function commit(time: string | null) {
    close()
    setDraft(null)
    if (time !== null && time !== value) onValueChange(time)
  }
  function handleKey(event: KeyboardEvent<HTMLInputElement>) {
    onKeyDown?.(event)
    // The caller's handler ran first and may have claimed the key. While text is being composed,
    // Enter and the arrows belong to the input method.
    if (event.defaultPrevented || event.nativeEvent.isComposing) return
    // With one of these modifiers the arrows keep what they do in a text input, such as selecting.
    const step = event.ctrlKey || event.metaKey || event.shiftKey ? undefined : { ArrowDown: 1, ArrowUp: -1 }[event.key]
    // Arrow down also opens a closed list, without highlighting anything yet; arrow up works only
    // in an open one.
    if (step && (isOpen || step === 1)) {
      event.preventDefault()
      if (isOpen) setHighlighted(stepFrom(highlighted ?? around, step))
      setOpen(true)
    } else if (event.key === 'Enter' && (isOpen || draft !== null)) {
      event.preventDefault()
      // A highlighted entry goes before the typed text.
      commit(highlighted ?? typed)
    }
  }

  return (
    <Popover open={isOpen} onOpenChange={close}>
      <PopoverAnchor data-slot="time-field" className={mergeClassNames(styles.field, className)}>
        <Input
          autoComplete="off"
          spellCheck={false}
          {...props}
          role="combobox"
          aria-expanded={isOpen}
          aria-controls={isOpen ? listId : undefined}
          aria-activedescendant={highlighted ? `${listId}-${highlighted}` : undefined}
          value={draft ?? (stored && label(stored))}
          onChange={(event) => {
            setDraft(event.target.value)
            // Otherwise Enter would commit the old highlight instead of the new text.
            setHighlighted(null)
          }}
          onClick={(event) => {
            onClick?.(event)
            setOpen(true)
          }}
          onKeyDown={handleKey}
          onBlur={(event) => {
            // Takes the text and not the highlight, so leaving the field doesn't choose an entry
            // that was only passed over.
            commit(typed)
            onBlur?.(event)
          }}
        />
      </PopoverAnchor>
      <TimeList
        id={listId}
        entries={times}
        label={label}
        chosen={stored}
        highlighted={highlighted}
        inView={highlighted ?? nearest}
        onChoose={commit}
      />
    </Popover>
  )
}

/** The list's next time after or before one, which need not be in the list. It stops at the ends. */
const stepFrom = (from: string, step: number): string =>
  step > 0 ? (times.find((time) => time > from) ?? '23:30') : (times.findLast((time) => time < from) ?? '00:00')
