import type { EventSlot } from './foundation/events/event-bridge.ts'
import { filesByName } from './foundation/slots/found-files.ts'

/** Every `NAME.events.ts`. */
export const eventSlots = [
  ...filesByName(import.meta.glob<{ default: EventSlot }>('./**/*.events.ts', { eager: true })).values(),
].map((module) => module.default)
