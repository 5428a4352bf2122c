/*
 * Types the dependencies that the launch functions of this folder share. A list of names picks
 * what they take from the manager's ground; to that come narrow picks of the neighbouring
 * services' methods and, in the room itself, access to the chat callbacks. Only the name list
 * exists at runtime, the rest is checked by the compiler and then gone.
 */
import type { ChatSessionCallbacks } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { Prompts } from '../prompts/prompts.ts'
import type { Records } from '../records/records.ts'
import type { Stopping } from '../stopping/stopping.ts'
import type { Stream } from '../stream/stream.ts'
import type { FirstTurnPort, LimitsPort } from '../upward-ports.ts'

/**
 * `as const` keeps each name a literal type, so `GroundPart` can be given exactly these names
 * through `typeof`. Without it the list would widen to `string[]`, and the names would be lost to
 * the type.
 */
export const startingGround = [
  'agentVersions',
  'chat',
  'db',
  'events',
  'finishCheckout',
  'inbox',
  'launching',
  'live',
  'logger',
  'observeChats',
  'operations',
  'places',
  'placeTrust',
  'roster',
  'states',
  'terminals',
  'times',
  'unseen',
] as const

export interface StartingNeighbours extends GroundPart<typeof startingGround> {
  records: Pick<Records, 'broadcastSession' | 'forgetLaunchFailure' | 'rememberLaunchFailure'>
  stream: Pick<
    Stream,
    | 'forgetLastState'
    | 'handleChatState'
    | 'handleChatUpdate'
    | 'handleFreshConversation'
    | 'handleReplacedConversation'
    | 'publishSession'
    | 'readStoredLog'
  >
  stopping: Pick<Stopping, 'hasRunningOrbiter'>
  prompts: Pick<
    Prompts,
    | 'attachReferenceSnapshots'
    | 'handFirstPrompt'
    | 'holdsWords'
    | 'noteContextDelivered'
    | 'promptContextOf'
    | 'readSourceSession'
    | 'restoreQueuedPrompts'
    | 'returnSubagentMessage'
  >
  delivery: FirstTurnPort
  limits: Pick<LimitsPort, 'continuesAfterLimit' | 'decideAfterLimitCutoff' | 'noteTurnFailed'>
}

/** What the functions of this folder work with, and only they. */
export interface StartingRoom extends StartingNeighbours {
  /** The callbacks of chats. A function, because they lead back into this room: a lost link launches the chat again. */
  chatCallbacks: () => ChatSessionCallbacks
}
