/*
 * The name of the region that holds the chat.
 */
import type { MessageCatalog } from '../catalog.ts'

export const chatSlot = {
  'chatSlot.region': 'Chat',
} as const satisfies MessageCatalog
