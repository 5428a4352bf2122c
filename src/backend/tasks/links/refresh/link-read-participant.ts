import type { LinkReadScope } from './link-reader.ts'

export interface LinkReadRequest {
  linkId: string
  taskId: string
  bindingId: string
  provider: string
  read: LinkReadScope
}

/** Something that waits for pull requests to change, and has the background reads look at them in every pass. */
export interface LinkReadParticipant {
  /** It waits for something, so passes run although nobody looks. */
  standing(): boolean
  reads(): LinkReadRequest[]
  /** After the reads of a pass. */
  onPass(): Promise<void>
}
