import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export interface RewindRequest {
  epoch: string
  beforeSeq: number
  promptId: string
  text: string
  keepAttachments: number[]
}

/** Edits an earlier prompt and goes on from there. */
export async function rewindSession(_context: ManagerContext, _id: string, _request: RewindRequest): Promise<void> {
  return unfinished('rewindSession')
}
