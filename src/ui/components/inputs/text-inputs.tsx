import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react'
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { joinIds, useFieldAttachment, type FieldTone } from './field-context.ts'
import styles from './text-inputs.module.css'

interface TextControlProps {
  /** 24, 28 and 32 pixels high, or the text's size in a `TextArea`. */
  size?: 'xs' | 'sm' | 'md'
  /** Instead of what the form field says. */
  status?: FieldTone | undefined
}

export interface InputProps extends Omit<ComponentProps<'input'>, 'size'>, TextControlProps {
  /** `plain` has no frame of its own, for a field inside of something that has one. */
  variant?: 'default' | 'plain'
}

/** A line of text. In a form field with the same id, it takes its description and errors from there. */
export function Input({ size = 'sm', variant = 'default', status, className, ...props }: InputProps) {
  const field = useFieldAttachment(props.id)
  return (
    <span className={styles.control}>
      <input
        {...props}
        {...describeControl(props, field)}
        className={mergeClassNames(styles.input, styles[variant], styles[size], getTone(status, field), className)}
      />
      <FieldStatusAdornment controlId={props.id} numeric={props.type === 'number'} />
    </span>
  )
}

export interface TextAreaProps extends ComponentProps<'textarea'>, TextControlProps {}

export function TextArea({ size = 'sm', status, rows = 3, className, ...props }: TextAreaProps) {
  const field = useFieldAttachment(props.id)
  return (
    <span className={styles.control}>
      <textarea
        {...props}
        {...describeControl(props, field)}
        rows={rows}
        className={mergeClassNames(
          styles.input,
          styles.default,
          styles[size],
          styles.area,
          getTone(status, field),
          className,
        )}
      />
      <FieldStatusAdornment controlId={props.id} multiline />
    </span>
  )
}

const getTone = (status: FieldTone | undefined, field: { status?: FieldTone | undefined }) => {
  const tone = status ?? field.status
  return tone && styles[tone]
}

const describeControl = (
  props: Pick<ComponentProps<'input'>, 'aria-describedby' | 'aria-invalid'>,
  field: ReturnType<typeof useFieldAttachment>,
) => ({
  'data-attached': field.attached || undefined,
  'aria-describedby': joinIds(props['aria-describedby'], field.describedBy),
  'aria-invalid': props['aria-invalid'] ?? field.invalid,
})

export const fieldToneIcons = { error: CircleAlert, warning: TriangleAlert, success: CircleCheck, info: Info }

export interface FieldStatusAdornmentProps {
  controlId: string | undefined
  multiline?: boolean
  numeric?: boolean
}

/** The state that the form field gives its control, at the control's end. */
export function FieldStatusAdornment({ controlId, multiline = false, numeric = false }: FieldStatusAdornmentProps) {
  const { status } = useFieldAttachment(controlId)
  if (!status || !controlId) return null
  const Icon = fieldToneIcons[status]
  return (
    <span
      aria-hidden
      data-slot="field-status"
      className={mergeClassNames(styles.status, styles[status], multiline && styles.top, numeric && styles.numeric)}
      onMouseDown={(event) => {
        // The person means the field.
        event.preventDefault()
        document.getElementById(controlId)?.focus()
      }}
    >
      <Icon />
    </span>
  )
}
