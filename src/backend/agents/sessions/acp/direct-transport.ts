import { persistOrbiterRecovery, type RecoveryHost } from '#backend/terminals/orbiter-link/recovery.ts'
import type { AgentTransport, PromptDispatch } from './agent-transport.ts'

/** The session, as its transport calls back into it. */
export interface TransportHost<Entry> extends RecoveryHost {
  /** Notes that the prompt's context blocks reached the agent. The result runs what their sources still have to do. */
  commitInjectedBlocks(entry: Entry, options: { mark: boolean; report: boolean }): () => void
  settleAbsorbed(entry: Entry): void
}

/**
 * The transport for an agent that runs as a child of the back end. Nothing outlives that agent, so nothing is staged.
 */
export class DirectTransport<Entry> implements AgentTransport<Entry> {
  readonly ledgered = false
  readonly ledger = undefined
  readonly host: TransportHost<Entry>

  constructor(host: TransportHost<Entry>) {
    this.host = host
  }

  captureUpdate(): boolean {
    return false
  }

  captureEffect(): boolean {
    return false
  }

  runSettlement<T>(settle: () => T): T {
    return settle()
  }

  persistRecovery(): void {
    persistOrbiterRecovery(this.host)
  }

  persistPromotion(): void {
    this.persistRecovery()
  }

  /** False: a pipe takes lines of any length. */
  oversizeRequest(): boolean {
    return false
  }

  /** Only applies the answer, which reaches the agent as the result of the handler that waits for it. */
  commitDecision(_requestId: string, _response: unknown, apply: () => void): void {
    apply()
  }

  openPromptDispatch(): PromptDispatch<Entry> {
    return {
      handOver: (entry) => {
        const committed = this.host.commitInjectedBlocks(entry, { mark: true, report: true })
        this.host.settleAbsorbed(entry)
        return committed
      },
      send: (run) => run(),
      undelivered: false,
    }
  }

  detach(): void {}
}
