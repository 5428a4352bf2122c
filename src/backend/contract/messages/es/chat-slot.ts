/*
 * Supplies the Spanish name of a conversation region, typed from the English entry.
 */
import type { TranslationOf } from '../catalog.ts'
import type { chatSlot as english } from '../en/chat-slot.ts'

export const chatSlot: TranslationOf<typeof english> = {
  'chatSlot.region': 'Conversación',
}
