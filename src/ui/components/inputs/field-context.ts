import { createContext, use } from 'react'

export type FieldTone = 'error' | 'warning' | 'success' | 'info'

/** What a form field says about the control in it. */
export interface FieldContextValue {
  controlId: string
  helpId?: string | undefined
  messageId: string
  /** The tone of the field's message, while it shows one. */
  tone?: FieldTone | undefined
}

export const FieldContext = createContext<FieldContextValue | null>(null)

export interface FieldAttachment {
  status?: FieldTone | undefined
  describedBy?: string | undefined
  invalid?: true | undefined
  /** Whether the field shows a message with a tone for this control. */
  attached?: boolean
}

/** What the field around a control says about it; nothing for a control that the field isn't for. */
export function useFieldAttachment(controlId: string | undefined): FieldAttachment {
  const field = use(FieldContext)
  if (!field || !controlId || field.controlId !== controlId) return {}
  const { tone, helpId, messageId } = field
  return {
    status: tone,
    describedBy: joinIds(helpId, tone && messageId),
    invalid: tone === 'error' || undefined,
    attached: tone !== undefined,
  }
}

export const joinIds = (...ids: (string | undefined)[]): string | undefined =>
  ids.filter(Boolean).join(' ') || undefined
