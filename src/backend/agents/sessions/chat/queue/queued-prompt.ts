import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { PendingPromptRow, QuotaHold } from '#common/session/pending-prompts.ts'
import type { PromptHoldDetail } from '#common/session/updates.ts'
import type { InjectedReceipts } from '#backend/agents/sessions/tracking/injected-blocks.ts'
import type { PromptContextSources } from './prompt-sources.ts'

/** `held`: a send failed, and the user decides. `transferred`: it went to another session. */
export type QueuedPromptStatus = 'pending' | 'held' | 'dropped' | 'transferred'

/** A prompt on its way to the agent. It is parked while it waits in the queue. */
export interface QueuedPromptEntry {
  promptId: string
  /** As the user or the sender wrote it. */
  text: string
  attachments?: PromptAttachment[]
  status: QueuedPromptStatus
  dropReason?: string
  /** Absent when the person wrote it. */
  origin?: SessionOrigin
  /** Only points the agent at its inbox: no row is shown for it, and none of its ends is announced. */
  inboxWake?: boolean
  /** A `prompt_queued` update told of it. */
  queueRow?: boolean
  /** Settled once it is known whether the agent gets it. */
  earlyDelivery?: PromiseWithResolvers<EarlyDelivery>
  quotaHold?: QuotaHold
  /** Its own usage check has to pass before it is sent. */
  awaitingOwnQuotaCheck?: boolean
  /** For a sub-agent; the address is set once it is known. */
  relay?: { address?: string }
  /** The agent goes on with a turn that a usage limit cut off. */
  limitContinue?: boolean
  /** Sent again after a usage limit. */
  limitResent?: boolean
  limitResends?: number
  /** Never handed over into a running turn. */
  afterTurn?: boolean
  /** It is being handed over into the running turn, and is dropped for this reason unless the agent takes it. */
  handOver?: { dropReason?: string }
  turnRetry?: TurnRetryMark
  /** Why a held prompt was not sent. */
  notSent?: PromptHoldDetail
  /** What is sent in place of its own content, when others go with it. */
  merged?: PromptContent
  /** What the agent is told beside it, once that is known. */
  injected?: InjectedReceipts
  /** What the context blocks are made from. */
  sources?: PromptContextSources
}

/** The prompt sends a failed turn again. */
export interface TurnRetryMark {
  attempt: number
  /** Absent when this is the last one, whatever comes of it. */
  maxAttempts?: number
  /** The user asked for it. */
  manual?: boolean
}

export interface PromptContent {
  text: string
  attachments?: PromptAttachment[]
}

export interface EarlyDelivery {
  dispatched: boolean
}

/** A prompt that was handed over into a running turn. */
export interface SteeredPrompt {
  entry: QueuedPromptEntry
  /** Settled with false when the turn was cancelled before the agent had read it. */
  read: PromiseWithResolvers<boolean>
}

/** The prompt of the running turn. */
export interface InFlightPrompt {
  entry: QueuedPromptEntry
  /** What was handed over into the turn since, in this order. */
  steered: SteeredPrompt[]
  cancelRequested: boolean
  /** Names its cancellation. */
  cancelEpoch?: number
  /** Milliseconds. */
  sentAt: number
  /** The agent has said or done something since. */
  producedOutput: boolean
  /** The agent's words for why the turn failed, when it ends such a turn without an error. */
  failure?: string
  /** The ledger's id of the request, on a ledgered transport. */
  rpcId?: string | number
  /** An earlier back end sent it. */
  isRecovered?: true
  /** It failed, and no queue has what came into it. */
  hasFailed?: true
  /** What the agent has written down of the turn is all there will be. */
  hasAgentEnded?: true
  /** Settled when nobody waits for the agent's answer any more. */
  givenUp: PromiseWithResolvers<undefined>
  /** False when the agent ended before it got the prompt. Settled at the end of the turn. */
  written: PromiseWithResolvers<boolean>
  /** The agent ended before the prompt reached it. */
  isUndelivered?(): boolean
}

/** Prompts that go to the agent as one turn. */
export interface MergedPromptBatch extends PromptContent {
  head: QueuedPromptEntry
  /** Sent inside the head, in queue order. */
  absorbed: QueuedPromptEntry[]
}

/** A prompt that is handed over into a running turn through the ledger. */
export interface SteeringOperation {
  promptId: string
  /** Prompts that go along inside it. */
  absorbedIds: string[]
  /** `requested` once the request is in the ledger. */
  phase: 'parked' | 'requested'
  rpcId?: string | number
}

/** A queued prompt as it moves to another session. */
export type TransferredPrompt = Omit<PendingPromptRow, 'position'>
