/*
 * Lays out a label, a control, and the message and help below it, and passes their ids and the
 * message's tone down through `FieldContext`. A control whose id equals `htmlFor` can then
 * describe itself by these texts. Without `htmlFor` the context is null, and the texts are shown
 * but not tied to the control.
 */
import { useEffect, useId, useMemo, type ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { FieldControlContext } from '../primitives/layers/layer-contexts.ts'
import { FieldContext, type FieldTone } from './field-context.ts'
import styles from './field.module.css'

export interface FieldMessage {
  /**
   * Without a tone the message is shown as a status, but `useFieldAttachment` leaves it out of the
   * control's description.
   */
  tone?: FieldTone | undefined
  text: string
  /** The control takes the focus when this message comes: for what is wrong with a form that was sent. */
  focus?: boolean | undefined
}

export interface FieldProps {
  label: ReactNode
  /** The id of the control. */
  htmlFor?: string | undefined
  optional?: boolean
  message?: FieldMessage | null | undefined
  help?: ReactNode
  /** At the end of the label's line, such as a `SaveIndicator`. */
  aside?: ReactNode
  className?: string
  children: ReactNode
}

/** `<Field label="Name" htmlFor={id} help="…"><Input id={id} /></Field>` */
export function Field({ label, htmlFor, optional = false, message, help, aside, className, children }: FieldProps) {
  const t = useTranslation()
  const messageId = useId()
  const helpId = help && htmlFor ? `${htmlFor}-help` : undefined
  const tone = message?.tone
  // Kept the same between renders, so that a new `message` object with the same tone doesn't
  // redraw the controls that read the context.
  const field = useMemo(
    () => (htmlFor ? { controlId: htmlFor, helpId, messageId, tone } : null),
    [htmlFor, helpId, messageId, tone],
  )

  // The effect depends on the text, not on the object: the same error passed again leaves the
  // focus alone, until the text differs or has been gone in between.
  const focusingText = message?.focus ? message.text : undefined
  useEffect(() => {
    if (focusingText !== undefined && htmlFor) document.getElementById(htmlFor)?.focus()
  }, [focusingText, htmlFor])

  return (
    <div data-slot="field" className={mergeClassNames(styles.field, className)}>
      <div className={styles.labelLine}>
        <label htmlFor={htmlFor} className={styles.label}>
          {label} {optional && <span className={styles.optional}>{t('common.optional')}</span>}
        </label>
        {aside}
      </div>
      <FieldControlContext value="field">
        <FieldContext value={field}>{children}</FieldContext>
      </FieldControlContext>
      {message && (
        <p id={messageId} role={tone === 'error' ? 'alert' : 'status'} data-tone={tone} className={styles.caption}>
          {message.text}
        </p>
      )}
      {help && (
        <p id={helpId} className={styles.caption}>
          {help}
        </p>
      )}
    </div>
  )
}
