import type { GroundPart } from '../manager-ground.ts'

export const historyGround = [
  'db',
  'feeds',
  'launching',
  'live',
  'logger',
  'observed',
  'operations',
  'orbiters',
  'proveConversation',
  'storedLogs',
  'times',
  'transcripts',
] as const

/** What the functions of this folder work with, and only they. */
export type HistoryRoom = GroundPart<typeof historyGround>
