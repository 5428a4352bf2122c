import { EventEmitter } from 'node:events'
import type { BackendEventPayloads } from '#contract/events.ts'

/** Events that services announce to each other and that never leave the back end. */
export interface InternalEventPayloads {
  /** Each list is present only when it changed, and then whole. */
  'catalog-changed': {
    repos?: readonly unknown[]
    fsResources?: readonly unknown[]
    projects?: readonly unknown[]
  }
}

type BusPayloads = BackendEventPayloads & InternalEventPayloads
export type BusEvents = { [Name in keyof BusPayloads]: [payload: BusPayloads[Name]] }

/** The one event bus of the back end, handed to every service as `events`. */
export class BackendEventEmitter extends EventEmitter<BusEvents> {}
