import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { SessionState } from '#common/session/state.ts'
import { later } from '../registry/ownership.ts'
import type { LimitsRoom } from './limits-room.ts'

/** How whoever watches the usage of accounts holds back the prompts of chats. */
export interface QuotaHoldPort {
  /** Undefined when no chat is live under the id. */
  getSession(id: string): QuotaHoldSession | undefined
}

export interface QuotaHoldSession {
  readonly state: SessionState
  readonly hasExitedOrbiterAgent: boolean
  hasParkedPrompts(): boolean
  applyQuotaHold(hold: QuotaHold): void
  /** `reset`: the account's usage has. Every other reason is somebody's decision. */
  releaseQuotaHold(reason: 'reset' | (string & {}), detail?: string): void
}

export function createQuotaHoldPort(room: LimitsRoom): QuotaHoldPort {
  const { inbox, live } = room
  return {
    getSession(id) {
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
          later(room, id, () => inbox.stateChanged(id, { state, landedQuietly }))
        },
      }
    },
  }
}
