/*
 * Sets the bounds of what the reconnect code may reach: chosen parts of the manager's ground,
 * chosen methods of its neighbours, and a small memory of its own. The list of ground names is a
 * value from which the type is derived, so the two cannot drift apart. The room joins neighbours
 * and memory into the one object that the functions here work with.
 */
import type { GroundPart } from '../manager-ground.ts'
import type { Prompts } from '../prompts/prompts.ts'
import type { Records } from '../records/records.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { Starting } from '../start/starting.ts'
import type { Stopping } from '../stopping/stopping.ts'
import type { Stream } from '../stream/stream.ts'
import type { LimitsPort } from '../upward-ports.ts'

/**
 * `as const` keeps the names as literal types; as plain strings they could not select parts of the
 * ground. To use another part here, add its name to this list.
 */
export const reconnectingGround = [
  'attachmentRootOf',
  'catchUpWorktree',
  'db',
  'finishCheckout',
  'insights',
  'launching',
  'live',
  'logger',
  'observed',
  'operations',
  'orbiters',
  'places',
  'placeTrust',
  'proveConversation',
  'roster',
  'search',
  'states',
  'storedLogs',
  'terminals',
  'times',
  'transcripts',
  'unseen',
] as const

export interface ReconnectingNeighbours extends GroundPart<typeof reconnectingGround> {
  records: Pick<
    Records,
    | 'broadcastSession'
    | 'dropSignInFailures'
    | 'forgetLaunchFailure'
    | 'launchFailureOf'
    | 'rememberLaunchFailure'
    | 'setAuthRecovered'
  >
  stream: Pick<
    Stream,
    'bindTerminalConversation' | 'handleFreshConversation' | 'publishSession' | 'recordUpdates' | 'reportHeldEnd'
  >
  stopping: Pick<Stopping, 'endUnconfirmedStop' | 'hasRunningOrbiter' | 'isKeptAwake' | 'keepPicks' | 'stop'>
  prompts: Pick<Prompts, 'handFirstPrompt' | 'handToChat' | 'withWaitingPrompts'>
  starting: Pick<Starting, 'launchChat' | 'launchTerminal' | 'readRestoredSession' | 'reattachChatToOrbiter'>
  limits: Pick<LimitsPort, 'noteAcceptedSend'>
}

/**
 * The fields are made from the states passed in, so nothing is held at module level. A rewind
 * under way is kept with its prompt id and its promise, so a repeated request can be recognised
 * and given the same result.
 */
export const createReconnectingMemory = (states: SessionStates) => ({
  /** The check for what was said outside, while it is under way. */
  outdatedChecks: states.field<Promise<void>>('outdatedChecks'),
  /** The rewind that is under way. */
  rewinds: states.field<{ promptId: string; result: Promise<void> }>('rewinds'),
  /** The prompt id of the last rewind that succeeded. */
  finishedRewinds: states.field<string>('finishedRewinds'),
})

/** What the functions of this folder work with, and only they. */
export interface ReconnectingRoom extends ReconnectingNeighbours {
  /**
   * Derived from the factory, so a field added there appears here without a second declaration.
   */
  memory: ReturnType<typeof createReconnectingMemory>
}
