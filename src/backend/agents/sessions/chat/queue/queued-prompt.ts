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
  /** The text as the user or the sender wrote it. */
  text: string
  attachments?: PromptAttachment[]
  status: QueuedPromptStatus
  dropReason?: string
  /** Who wrote the prompt; absent when it was the person. */
  origin?: SessionOrigin
  /** The prompt only points the agent at its inbox: no row is shown for it, and its end is not announced. */
  inboxWake?: boolean
  /** A `prompt_queued` update has announced the prompt. */
  queueRow?: boolean
  /** Resolves once it is known whether the agent gets the prompt. */
  earlyDelivery?: PromiseWithResolvers<EarlyDelivery>
  quotaHold?: QuotaHold
  /** The usage must be checked before this prompt is sent. */
  awaitingOwnQuotaCheck?: boolean
  /** The prompt is for a sub-agent, whose address is set once it is known. */
  relay?: { address?: string }
  /** The prompt lets the agent go on with a turn that a usage limit has cut off. */
  limitContinue?: boolean
  /** The prompt is sent again after a usage limit. */
  limitResent?: boolean
  limitResends?: number
  /** The prompt is never handed over into a running turn. */
  afterTurn?: boolean
  /**
   * The prompt is being handed over into the running turn. With a `dropReason`, it is dropped unless the agent takes
   * it.
   */
  handOver?: { dropReason?: string }
  turnRetry?: TurnRetryMark
  /** Why a held prompt was not sent. */
  notSent?: PromptHoldDetail
  /** What is sent in place of the prompt's own content, when others go with it. */
  merged?: PromptContent
  /** What the agent is told beside the prompt, once that is known. */
  injected?: InjectedReceipts
  /** The sources of the prompt's context blocks. */
  sources?: PromptContextSources
}

/** The prompt sends a failed turn again. */
export interface TurnRetryMark {
  attempt: number
  /** How many tries there are; absent when this is the last one, whatever comes of it. */
  maxAttempts?: number
  /** The user asked for the retry. */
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
  /** Resolves with false when the turn was cancelled before the agent had read the prompt. */
  read: PromiseWithResolvers<boolean>
}

/** The prompt of the running turn. */
export interface InFlightPrompt {
  entry: QueuedPromptEntry
  /** The prompts that were handed over into the turn, in this order. */
  steered: SteeredPrompt[]
  cancelRequested: boolean
  /** The cancellation of this turn, as the session counts them. */
  cancelEpoch?: number
  /** When the prompt was sent, in milliseconds. */
  sentAt: number
  /** The agent has said or done something in the turn. */
  producedOutput: boolean
  /** The agent's words for why the turn failed, when it ends such a turn without an error. */
  failure?: string
  /** The ledger's id of the request, on a ledgered transport. */
  rpcId?: string | number
  /** An earlier back end has sent the prompt. */
  isRecovered?: true
  /** The turn has failed, and no queue has what came into it. */
  hasFailed?: true
  /** The agent will write down nothing more of the turn. */
  hasAgentEnded?: true
  /** Resolves when nobody waits for the agent's answer any more. */
  givenUp: PromiseWithResolvers<undefined>
  /** Resolves at the end of the turn; with false when the agent ended before it got the prompt. */
  written: PromiseWithResolvers<boolean>
  /** Whether the agent ended before the prompt reached it. */
  isUndelivered?(): boolean
}

/** Prompts that go to the agent as one turn. */
export interface MergedPromptBatch extends PromptContent {
  head: QueuedPromptEntry
  /** The prompts that are sent inside the head, in queue order. */
  absorbed: QueuedPromptEntry[]
}

/** A prompt that is handed over into a running turn through the ledger. */
export interface SteeringOperation {
  promptId: string
  /** The ids of prompts that go along inside it. */
  absorbedIds: string[]
  /** `requested` once the request is in the ledger. */
  phase: 'parked' | 'requested'
  rpcId?: string | number
}

/** A queued prompt as it moves to another session. */
export type TransferredPrompt = Omit<PendingPromptRow, 'position'>
