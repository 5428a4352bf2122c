import type { UsageScope } from '#common/agents/usage.ts'
import { recordOf } from '#common/json/read.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { SessionState } from '#common/session/state.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** How the prompts of chats are held back, as the watcher of usage sees it. */
export interface QuotaHoldPort {
  /** The live chat of this id, if there is one. */
  getSession(id: string): QuotaHoldSession | undefined
  /** The ids of live chats that have prompts waiting, or a hold. */
  listWaitingChats(): string[]
  /** Whether a session may go on by itself now. `onTurn` is called when it may ask again. */
  mayGoOn(id: string, onTurn: () => unknown): boolean
  /** Whether the session has no running agent, has prompts waiting, and can be started again. */
  isResumableDormant(id: string): boolean
  reconnectSession(id: string): Promise<unknown>
  sessionScope(id: string): UsageScope | null
  getQuotaHeldSessions(): (QuotaHold & { sessionId: string })[]
  /** Turns in terminals that a limit cut off, and that go on at the reset. */
  listResetWaits(): (QuotaHold & { sessionId: string })[]
  continueResetWaits(scope: UsageScope): Promise<'ok' | 'failed'>
}

export interface QuotaHoldSession {
  readonly state: SessionState
  readonly hasExitedOrbiterAgent: boolean
  hasAgentProcess(): boolean
  hasParkedPrompts(): boolean
  applyQuotaHold(hold: QuotaHold): void
  /** Lets the prompts go. `reset`: the account's usage was reset. Every other reason is somebody's decision. */
  releaseQuotaHold(reason: 'reset' | (string & {}), detail?: string): void
}

export type ReleaseAnswer = 'ok' | 'failed' | 'refused'

/**
 * When a release at a reset must stop: it goes on only while `isCurrent`. `generation` tells the releases of one login
 * from those of the next.
 */
export interface ReleaseCondition {
  isCurrent(): boolean
  generation: object
}

export interface SessionReleases {
  /** Lets go of a session's prompts, and starts its agent first where that is needed. Never fails. */
  release(sessionId: string, reason: string, condition?: ReleaseCondition): Promise<ReleaseAnswer>
  listInFlight(): string[]
}

export function createSessionReleases(port: QuotaHoldPort, logger: ScopedLogger): SessionReleases {
  const inFlight = new Map<string, { answer: Promise<ReleaseAnswer>; condition?: ReleaseCondition }>()

  async function run(sessionId: string, reason: string, condition?: ReleaseCondition): Promise<ReleaseAnswer> {
    try {
      if (condition?.isCurrent() === false) return 'ok'
      const live = port.getSession(sessionId)
      const isAwaited = live ? live.hasParkedPrompts() : port.isResumableDormant(sessionId)
      // The session's prompts stay held, and say so, until one of the agents that work by themselves is done.
      const onTurn = () => releases.release(sessionId, reason, condition)
      if (reason === 'reset' && isAwaited && !port.mayGoOn(sessionId, onTurn)) return 'ok'
      const isAway = live ? live.hasParkedPrompts() && lacksAgent(live) : port.isResumableDormant(sessionId)
      if (isAway) await port.reconnectSession(sessionId)
      const session = port.getSession(sessionId)
      if (condition?.isCurrent() !== false) session?.releaseQuotaHold(reason)
      return session || !isAway ? 'ok' : 'failed'
    } catch (err) {
      const orgName = recordOf(recordOf(err)?.data)?.orgName
      if (orgName !== undefined) {
        logger.info('quota-schedule: a held session is blocked by its organization', { sessionId, orgName })
        return 'refused'
      }
      logger.warn('quota-schedule: failed to release a held session', { sessionId, err })
      return 'failed'
    }
  }

  const releases: SessionReleases = {
    listInFlight: () => [...inFlight.keys()],
    release(sessionId, reason, condition) {
      const before = inFlight.get(sessionId)
      // One that may yet give up cannot stand for a release that is wanted for another cause.
      const mayGiveUp =
        before?.condition && (before.condition.generation !== condition?.generation || !before.condition.isCurrent())
      if (before && !mayGiveUp) return before.answer
      const answer: Promise<ReleaseAnswer> = Promise.resolve(before?.answer)
        .then(() => run(sessionId, reason, condition))
        .finally(() => inFlight.get(sessionId)?.answer === answer && inFlight.delete(sessionId))
      inFlight.set(sessionId, { answer, condition })
      return answer
    },
  }
  return releases
}

/** Whether the session's agent has ended, or could not be started the last time. */
const lacksAgent = (session: QuotaHoldSession) =>
  session.state === 'disconnected' ||
  session.hasExitedOrbiterAgent ||
  (session.state === 'errored' && !session.hasAgentProcess())
