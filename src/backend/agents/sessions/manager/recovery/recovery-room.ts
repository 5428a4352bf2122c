/*
 * Defines what the recovery functions are handed as their first argument: shared ground, narrow
 * picks of the neighbouring services, and a memory of their own. `createRecovery` joins the three
 * into one room, so the functions share state through it and not through module variables.
 */
import type { GroundPart } from '../manager-ground.ts'
import type { Reconnecting } from '../reconnect/reconnecting.ts'
import type { Records } from '../records/records.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { Removal } from '../removal/removal.ts'
import type { Starting } from '../start/starting.ts'
import type { Stopping } from '../stopping/stopping.ts'
import type { Stream } from '../stream/stream.ts'
import type { IdentityFailure } from './identity-failures.ts'

/**
 * `as const` keeps the names as literals, from which `GroundPart` derives the types. A part has to
 * be named here before a function can take it from the room.
 */
export const recoveryGround = [
  'background',
  'db',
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
  'unseen',
] as const

export interface RecoveryNeighbours extends GroundPart<typeof recoveryGround> {
  records: Pick<Records, 'broadcastSession' | 'dropLaunchFailure'>
  stream: Pick<Stream, 'persistSession'>
  stopping: Pick<
    Stopping,
    'explainBusyOrbiter' | 'recordProcessStillRunning' | 'reportEndUnconfirmed' | 'stop' | 'sweepUnconfirmedStops'
  >
  starting: Pick<Starting, 'launchTerminal' | 'reattachChatToOrbiter'>
  reconnecting: Pick<Reconnecting, 'requestReconnect'>
  removal: Pick<Removal, 'deleteStoredSession'>
}

/**
 * The first two values count for the whole back end, the fields for single sessions.
 */
export const createRecoveryMemory = (states: SessionStates) => ({
  hasLookedForAgents: false,
  recoveryRun: undefined as Promise<boolean> | undefined,
  identityFailures: states.field<IdentityFailure>('identityFailures'),
  /** The end of an Orbiter that no live object holds, while it is under way. */
  orbiterEnds: states.field<Promise<void>>('orbiterEnds'),
})

/** What the functions of this folder work with, and only they. */
export interface RecoveryRoom extends RecoveryNeighbours {
  memory: ReturnType<typeof createRecoveryMemory>
}
