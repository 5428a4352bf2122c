/*
 * Wraps a labelled input whose trimmed text goes to `save` once `useDraftField` hands it over,
 * with an indicator for the state of that save. `check` is used twice: to hold back a bad text and
 * to explain it below the field.
 */
import { useId, type ReactNode } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { SaveIndicator } from '#ui/components/save-status/save-indicator.tsx'
import { useSaveStatus } from '#ui/components/save-status/use-save-status.ts'
import { Field, type FieldMessage } from '#ui/components/inputs/field.tsx'
import { useDraftField } from '#ui/settings/frame/setting-text.tsx'

interface SaveFieldProps {
  label: string
  value: string
  placeholder?: string | undefined
  help?: ReactNode
  /** What is wrong with a text, which then isn't saved. */
  check?: (text: string) => string | undefined
  save: (text: string) => Promise<unknown>
}

/** A text that is saved when the person leaves it. */
export function SaveField({ label, value, placeholder, help, check, save }: SaveFieldProps) {
  const id = useId()
  const { run, status } = useSaveStatus(save, { label })
  // Trimming comes before the check, so a text of only spaces is judged as empty. If `check`
  // returns a message, `run` isn't called.
  const { value: shown, ...draft } = useDraftField(value, (text) => !check?.(text.trim()) && run(text.trim()))
  // The value as stored is never marked wrong, even if it would fail the check; the message
  // appears once the text differs from it.
  const problem = shown === value ? undefined : check?.(shown.trim())
  const message: FieldMessage | null = problem ? { tone: 'error', text: problem } : null
  return (
    <Field
      label={label}
      htmlFor={id}
      help={help}
      message={message}
      aside={<SaveIndicator status={status} label={label} />}
    >
      <Input {...draft} id={id} value={shown} placeholder={placeholder} autoComplete="off" spellCheck={false} />
    </Field>
  )
}
