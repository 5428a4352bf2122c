import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { SessionState } from '#common/session/state.ts'
import type { ManagerContext } from '../manager-context.ts'
import { later } from '../ownership.ts'

/** A chat session, as whoever watches the usage of accounts holds its prompts back. */
export interface QuotaHoldSession {
  readonly state: SessionState
  readonly hasExitedOrbiterAgent: boolean
  hasParkedPrompts(): boolean
  applyQuotaHold(hold: QuotaHold): void
  /** `reset`: the account's usage has. Every other reason is somebody's decision. */
  releaseQuotaHold(reason: 'reset' | (string & {}), detail?: string): void
}

/** Undefined when no chat is live under the id. */
export function getQuotaHoldSession(context: ManagerContext, id: string): QuotaHoldSession | undefined {
  const { inbox, live } = context
  const session = live.acp.get(id)
  if (!session) return undefined
  return {
    get state() {
      return session.state
    },
    get hasExitedOrbiterAgent() {
      return session.hasExitedOrbiterAgent
    },
    hasParkedPrompts: () => session.hasParkedPrompts(),
    applyQuotaHold: (hold) => session.applyQuotaHold(hold),
    releaseQuotaHold(reason, detail) {
      session.releaseQuotaHold({ onReset: reason === 'reset', reason: detail ?? reason })
      const { state, quietLanding: landedQuietly } = session
      later(context, id, () => inbox.stateChanged(id, { state, landedQuietly }))
    },
  }
}
