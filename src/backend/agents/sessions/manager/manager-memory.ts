import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { LimitOutcome, SessionError } from '#common/session/record.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type { SessionState } from '#common/session/state.ts'
import type { ComposerDraft } from './delivery/held-prompts.ts'
import type { HeldPanelLocation } from './naming/panel-locations.ts'
import type { IdentityFailure } from './recovery/identity-failures.ts'
import type { DeferredMove } from './limits/automatic-moves.ts'
import type { TurnRetrySeries } from './limits/turn-retries.ts'
import { createKeyedRunQueue } from './registry/run-queue.ts'

/**
 * What the manager knows of sessions and doesn't store; all of it is gone with the back end. Each member belongs to the
 * folder in its heading, and whoever needs another one adds it there. Sets hold session ids unless said otherwise.
 */
export const createManagerMemory = () => ({
  /** From here on nothing is started. */
  isShuttingDown: false,

  /* stream */
  lastStates: new Map<string, SessionState>(),
  /** What has happened in them is news to the user. */
  unseen: new Set<string>(),
  /** Objects that make room for another one: what they still report of their state counts for nothing. */
  replaced: new WeakSet<object>(),
  /** They are to be stored and announced at the end of the current step. */
  unpublished: new Set<string>(),
  /** Their rows say that they have messages. */
  begun: new Set<string>(),
  sessionWatches: new WeakMap<AcpAgentSession, Set<() => void>>(),

  /* start */
  starts: new Map<string, { request: StartSessionRequest; result: Promise<StartSessionResult> }>(),
  /** Why the last start or resume failed. */
  spawnErrors: new Map<string, SessionError>(),
  /** What a missing worktree hides for as long as it is missing. */
  setAsideErrors: new Map<string, SessionError>(),
  /** Their unseen mark tells of a missing worktree. */
  unseenByMissingWorktree: new Set<string>(),
  /** They were started again because their account is signed in again. */
  recoveringSignIns: new Set<string>(),
  /** False: the session gets no task context. */
  taskContext: new Map<string, boolean>(),

  /* records */
  /** What pages offer the user in a session, until that is settled. */
  uiOffers: new Map<string, unknown>(),
  /** How full the context of their agents was when that was last told. */
  lastUsages: new Map<string, AcpSessionUpdate | null>(),

  /* stopping */
  /** Their stop only puts them to sleep. */
  sleepingStops: new Set<string>(),
  /** Why they were not put to sleep when they last could have been. */
  sleepBlocks: new Map<string, string>(),

  /* recovery */
  hasLookedForAgents: false,
  recoveryRun: undefined as Promise<boolean> | undefined,
  /** Their agents run on and are about to be found again. */
  awaitingReattach: new Set<string>(),
  identityFailures: new Map<string, IdentityFailure>(),
  /** When the next look outside of the sandbox is due, in milliseconds. */
  hostAgentChecks: new Map<string, number>(),
  /** Ends of Orbiters that no live object holds. */
  orbiterEnds: new Map<string, Promise<void>>(),

  /* delivery */
  /** The agent is being pointed at its inbox. */
  inboxDeliveries: new Set<string>(),
  inboxReads: new Set<string>(),
  /** Answers to one request come one after the other. */
  permissionAnswers: createKeyedRunQueue<'answer'>(),
  /** What is pasted into one terminal, too. */
  terminalInputs: createKeyedRunQueue<'paste'>(),
  /** By session, the last held prompts that were taken back, and what they became. */
  confirmedRestores: new Map<string, { restoreId: string; draft: ComposerDraft }>(),

  /* reconnect */
  rewinds: new Map<string, { promptId: string; result: Promise<void> }>(),
  /** By session, the prompt of the last one that succeeded. */
  finishedRewinds: new Map<string, string>(),

  /* limits */
  /** Failed turns that are tried again, until one of the retries ends well. */
  turnRetries: new Map<string, TurnRetrySeries>(),
  /** What becomes of the work that a usage limit cut off. */
  limitDecisions: new Map<string, LimitOutcome>(),
  /** The state of these was not told yet, for the decision may change what it means. */
  heldLimitStates: new Set<string>(),
  /** They go over to another account once their work in the background has ended. */
  deferredMoves: new Map<string, DeferredMove>(),
  /** The accounts that sessions are being moved to. */
  accountMoves: new Map<string, string | null>(),
  resetDeliveries: new Map<string, Promise<boolean>>(),
  /** Until when, in milliseconds, an agent that could not tell its plan usage is left alone. */
  usageBackOffs: new WeakMap<AcpAgentSession, number>(),

  /* options */
  /** They are started anew for changed MCP servers as soon as they rest. */
  mcpResets: new WeakMap<AcpAgentSession, { isRerunWanted: boolean }>(),

  /* naming */
  /** Whether their agents look up themselves what a prompt refers to in Orvane. */
  readsReferences: new Map<string, boolean>(),
  panelLocations: new Map<string, HeldPanelLocation>(),

  /* removal */
  terminations: new Map<string, Promise<unknown>>(),
})

export type ManagerMemory = ReturnType<typeof createManagerMemory>
