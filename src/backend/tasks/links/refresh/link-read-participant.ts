import type { LinkReadScope } from './link-reader.ts'

export interface LinkReadRequest {
  linkId: string
  taskId: string
  bindingId: string
  provider: string
  read: LinkReadScope
}

/** Something that waits for changes of pull requests, so that the background reads include these in every pass. */
export interface LinkReadParticipant {
  /** Whether it waits for something. Passes then run although nobody is looking. */
  standing(): boolean
  reads(): LinkReadRequest[]
  /** Called after the reads of a pass. */
  onPass(): Promise<void>
}
