/*
 * Decides whether an agent has to be asked for its default effort, and puts the question through a
 * probe session. A target carries a fingerprint of all inputs, which is compared with that of the
 * stored answer and of the last failure, and is saved along with a new answer. Failures live in
 * memory only, so a restart forgets them. The login is compared again once the agent has replied,
 * since it can change during the request.
 */
import { homedir } from 'node:os'
import { recordOf } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { within } from '#backend/agents/sessions/chat/within.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'
import { modelIdsOf } from '#common/agents/selection/config-options.ts'
import { readEffortFingerprint, type EffortTarget } from './effort-target.ts'
import { isNeverProbed, slotOf, type Validity } from './validity.ts'

/** `login-changed`: the answer was for another login, and the question is still open. */
export type EffortOutcome = 'settled' | 'login-changed'

/** The stored default efforts: which question is open, and how a probe session answers it. */
export interface EffortAnswers {
  /**
   * The question for an account and a repository. Undefined when there is nothing to ask, or no way to tell how long an
   * answer would hold.
   */
  targetOf(scope: AgentScope, repoId: string | null): EffortTarget | undefined
  /** Whether to ask: the question was neither answered for this fingerprint, nor failed a moment ago. */
  isDue(target: EffortTarget): boolean
  /** Asks the agent of a probe session. Never fails. */
  ask(session: AcpAgentSession, target: EffortTarget): Promise<EffortOutcome>
  /**
   * Holds the question back for five minutes, unless its fingerprint changes before that.
   */
  markFailed(target: EffortTarget): void
}

const effortRequestMs = 30_000
const failureBackOffMs = 5 * 60_000

export function createEffortAnswers(
  { db, events, logger, accountEnv, now }: CatalogueGround,
  validity: Validity,
): EffortAnswers {
  const failures = new Map<string, { fingerprint: string; at: number }>()
  const markFailed = ({ id, fingerprint }: EffortTarget) => void failures.set(id, { fingerprint, at: now() })

  async function request(session: AcpAgentSession, target: EffortTarget): Promise<EffortOutcome> {
    const { adapter, account, repoId, report, fingerprint, identityHash } = target
    const adapterId = adapter.id
    const offered = modelIdsOf(session.getCapabilitiesSnapshot().configOptions)
    // The report may pick from the offered models; if it has no such function, the request names
    // all of them.
    const params = { sessionId: session.getAcpSessionId(), models: report.askedModels?.(offered) ?? offered }
    const answer = report.parse(
      await within(effortRequestMs, 'default effort', session.extMethod(report.extMethod, params)),
    )
    if (!answer) {
      logger.warn('default effort probe: malformed answer', { adapterId })
      markFailed(target)
      return 'settled'
    }
    // The answer is dropped without counting as a failure, because there is nothing left to store
    // it for.
    if (db.isClosed() || validity.isAccountGone(target)) return 'settled'
    // `identityHash` was read when the target was made. An answer for another login is neither
    // stored nor marked as failed, so the caller can ask again at once with a new target.
    if (validity.identityHashOf(target) !== identityHash) return 'login-changed'
    failures.delete(target.id)
    const at = new Date().toISOString()
    if (db.saveDefaultEffortAnswer(adapterId, account, repoId, answer, fingerprint, identityHash, at)) {
      events.emit('agent-defaults-changed', { adapterId })
    }
    return 'settled'
  }

  return {
    markFailed,
    targetOf(scope, repoId) {
      const { adapter, account } = scope
      const report = adapter.appliedEffortReport
      if (!report || isNeverProbed(adapter)) return undefined
      // Without a repository, the question is asked in the home folder. An unknown repository has
      // no folder, so there is no target.
      const cwd = repoId === null ? homedir() : db.getRepos().find(({ id }) => id === repoId)?.path
      if (cwd === undefined) return undefined
      try {
        const identityHash = validity.identityHashOf(scope)
        // Thrown inside the `try`, so that an unknown login ends like unreadable inputs: with a
        // warning and no target.
        if (identityHash === null) throw new Error('The login is unknown')
        const inputs = { env: accountEnv(adapter.id, account), cwd, stamp: validity.stampOf(adapter), identityHash }
        const fingerprint = readEffortFingerprint(report, inputs)
        return {
          adapter,
          account,
          id: `${slotOf(scope)}\0${repoId ?? ''}`,
          repoId,
          cwd,
          report,
          identityHash,
          fingerprint,
        }
      } catch (err) {
        logger.warn('default effort probe: inputs unreadable', { adapterId: adapter.id, err })
        return undefined
      }
    },
    isDue({ id, adapter, account, repoId, fingerprint }) {
      const failure = failures.get(id)
      // A failure counts only for the fingerprint it happened with. After one at 0 ms, a check at
      // 299,999 ms says no; at 300,000 ms the stored answer's fingerprint decides again.
      if (failure?.fingerprint === fingerprint && now() - failure.at < failureBackOffMs) return false
      return db.getAgentDefaults(adapter.id, account, repoId)?.defaultEffort?.fingerprint !== fingerprint
    },
    async ask(session, target) {
      const adapterId = target.adapter.id
      try {
        return await request(session, target)
      } catch (err) {
        markFailed(target)
        // An agent that doesn't know the method can't confirm an earlier answer, so that answer is
        // cleared, and listeners hear of it only if there was something to clear. As the failure
        // is marked as well, the question comes up again after the back-off.
        if (recordOf(err)?.code !== rpcCodes.methodNotFound)
          logger.warn('default effort probe failed', { adapterId, err })
        else if (!db.isClosed() && db.clearDefaultEffortAnswer(adapterId, target.account, target.repoId)) {
          events.emit('agent-defaults-changed', { adapterId })
        }
        return 'settled'
      }
    },
  }
}
