import type { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/**
 * How a chat session reaches its agent. The session never asks which road it has, except through `ledgered`.
 *
 * On the ledgered road everything that a line changes is stored with the line, in four steps:
 * 1. Capture. While a message is applied, or a settlement runs, the session offers each update and each outside effect.
 *    The transport takes them (`true`) and keeps them in order; the session changes nothing but its own memory.
 * 2. Commit. The batch is stored in one transaction with the line, the session's queue and its recovery snapshot.
 * 3. Publish. One frame with one number for each update as it was stored, then the captured effects.
 * 4. Only then is the line sent, answered or acknowledged.
 * Nothing in steps 1 and 2 may wait. Streamed text is joined before it is stored and so before it gets its number: a
 * stored row, a published frame and a number are always the same thing.
 *
 * What has no line of its own in the ledger (error output, the agent's exit) is not captured: it takes the ordinary way.
 */
export interface AgentTransport<Entry = unknown> {
  readonly ledgered: boolean
  readonly ledger?: DurableOrbiterRpc
  /** True when the transport stores and publishes the update; otherwise the session does so now. */
  captureUpdate(update: SessionUpdate): boolean
  /** True when the transport runs the effect after the commit; otherwise the session does so now. */
  captureEffect(effect: () => void): boolean
  /** Runs a step whose updates and effects belong together. */
  runSettlement<T>(settle: () => T): T
  /** Stores what the next back end needs to take the session up again. */
  persistRecovery(): void
  /** Like `persistRecovery`, after a queued prompt has become the running turn. */
  persistPromotion(): void
  /** Whether a request is too large to be sent. */
  oversizeRequest(method: string, params: unknown): boolean
  /** Stores the answer to a question of the agent, then runs what follows from it. */
  commitDecision(requestId: string, response: unknown, apply: () => void): void
  openPromptDispatch(): PromptDispatch<Entry>
  /** Ends the connection without stopping the agent. */
  detach(): void
}

/** Hands one prompt to the agent. */
export interface PromptDispatch<Entry> {
  /**
   * Notes that the agent gets the prompt: its context counts as told. The result finishes that once the prompt is
   * stored.
   */
  handOver(entry: Entry): () => void
  send<T>(run: () => T): T
  /** The prompt was stored and never reached the agent. */
  readonly undelivered: boolean
}
