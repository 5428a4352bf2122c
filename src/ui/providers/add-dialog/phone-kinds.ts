import { createContext, type ReactNode } from 'react'

/** On a phone, the kinds of resources are a screen of their own, from which one of them is opened. */
export interface PhoneKinds {
  /** The name of the open kind. */
  kindLabel: string
  onBackToKinds?: (() => void) | undefined
  backLabel?: string | undefined
}

export const PhoneKindsContext = createContext<PhoneKinds | null>(null)

/** What the dialog itself puts above the content of a kind. */
export const KindScreenContext = createContext<{ topSlot?: ReactNode; hidden?: boolean }>({})
