import type { GroundPart } from '../manager-ground.ts'
import type { Records } from '../records/records.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { Stream } from '../stream/stream.ts'

export const stoppingGround = [
  'agentTerminals',
  'agentVersions',
  'background',
  'db',
  'events',
  'hostAgents',
  'inbox',
  'launching',
  'live',
  'logger',
  'operations',
  'orbiters',
  'roster',
  'states',
  'terminals',
  'times',
  'track',
] as const

export interface StoppingNeighbours extends GroundPart<typeof stoppingGround> {
  records: Pick<Records, 'broadcastSession' | 'dropLaunchFailure' | 'launchFailureOf'>
  stream: Pick<Stream, 'persistSession' | 'watchSession'>
}

export const createStoppingMemory = (states: SessionStates) => ({
  /** Why the session was not put to sleep when it last could have been. */
  sleepBlocks: states.field<string>('sleepBlocks'),
})

/** What the functions of this folder work with, and only they. */
export interface StoppingRoom extends StoppingNeighbours {
  memory: ReturnType<typeof createStoppingMemory>
}
