import type { ComposerDraft } from '#common/session/session-requests.ts'
import type { History } from '../history/history.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { Stream } from '../stream/stream.ts'
import type { LimitsPort } from '../upward-ports.ts'

export const promptsGround = [
  'attachmentRootOf',
  'chat',
  'db',
  'events',
  'inbox',
  'launching',
  'listTaskResources',
  'live',
  'logger',
  'states',
  'storedLogs',
  'submissions',
  'taskContext',
  'terminals',
  'unseen',
] as const

export interface PromptsNeighbours extends GroundPart<typeof promptsGround> {
  history: Pick<History, 'getSessionHistory'>
  stream: Pick<Stream, 'publishSession' | 'recordUpdates' | 'watchSession'>
  limits: Pick<LimitsPort, 'noteAcceptedSend'>
}

export const createPromptsMemory = (states: SessionStates) => ({
  /** The last held prompts that were taken back, and the draft that they became. */
  confirmedRestores: states.field<{ restoreId: string; draft: ComposerDraft }>('confirmedRestores'),
  /** Whether the agent itself looks up what a prompt refers to in Orvane. */
  readsReferences: states.field<boolean>('readsReferences'),
})

/** What the functions of this folder work with, and only they. */
export interface PromptsRoom extends PromptsNeighbours {
  memory: ReturnType<typeof createPromptsMemory>
}
