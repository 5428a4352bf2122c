import { createHash } from 'node:crypto'
import { customAgentAdapterId } from '#common/agents/custom-agents.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { offeredStrategies } from '#backend/agents/adapters/strategies.ts'
import { accountSlotOf } from '../accounts.ts'
import { readAgentSettings } from '../agent-settings.ts'
import { isAgentBlocked } from '../caps/org-policy.ts'
import { fileIdentity } from '../discovery/file-identity.ts'
import { isSameStamp, type BinaryStamp } from '../discovery/program-lookup.ts'
import type { AgentScope, CatalogueGround } from './catalogue-ground.ts'

/** The program and the login under which something was learned. It holds only as long as they do. */
export interface Circumstances {
  stamp: BinaryStamp
  /** A number that rises with every sign-in and sign-out. */
  epoch: number
  /** A hash of who is signed in; null for an agent that doesn't tell, or when it cannot be read. */
  identityHash: string | null
}

export const areSameCircumstances = (a: Circumstances, b: Circumstances) =>
  isSameStamp(a.stamp, b.stamp) && a.epoch === b.epoch && a.identityHash === b.identityHash

export const digestOf = (value: unknown) =>
  createHash('sha256')
    .update(JSON.stringify(value ?? null))
    .digest('hex')

export const slotOf = ({ adapter, account }: AgentScope) => accountSlotOf(adapter.id, account)

/** Whether an agent can't be probed: a program that runs only in terminals would wait for keys, and never answer. */
export const isNeverProbed = (adapter: AgentAdapter) => !offeredStrategies(adapter).includes('acp')

/** Tells whether what is known of an agent still holds, and whether the agent may be asked. */
export interface Validity {
  stampOf(adapter: AgentAdapter): BinaryStamp
  identityHashOf(scope: AgentScope): string | null
  circumstancesOf(scope: AgentScope): Circumstances
  /** Whether agent and account are still there, and nothing has changed about them. */
  stillHolds(scope: AgentScope, then: Circumstances): boolean
  isAccountGone(scope: AgentScope): boolean
  isProbingBlocked(adapter: AgentAdapter): boolean
}

export function createValidity(ground: CatalogueGround): Validity {
  const { db, logger, getAdapterMap, programs, accountEnv, isAccountUsable, signIns } = ground
  const logins = new Map<string, { fingerprint: string; hash: string }>()

  const isAccountGone = ({ adapter, account }: AgentScope) => account !== null && !isAccountUsable(adapter.id, account)

  function stampOf(adapter: AgentAdapter): BinaryStamp {
    const stamp = programs.stamp(adapter)
    if (stamp.path === null || !adapter.id.startsWith(customAgentAdapterId(''))) return stamp
    // The user's own agent may be `npx` or `node`, and then only its arguments say which program it is.
    return { ...stamp, identity: `${stamp.identity}:${digestOf([adapter.args, adapter.env])}` }
  }

  function readIdentityHash(scope: AgentScope): string | null {
    const { id, launchCatalogIdentity, appliedEffortReport: report } = scope.adapter
    if (launchCatalogIdentity) {
      const identity = launchCatalogIdentity(accountEnv(id, scope.account))
      return identity === null ? null : digestOf(identity)
    }
    if (!report) return null
    const env = accountEnv(id, scope.account)
    if (!report.loginInputs) return digestOf(report.loginIdentity(env))
    const slot = slotOf(scope)
    const fingerprint = digestOf([
      signIns.generation(slot),
      report.loginInputs(env).map((file) => [file, fileIdentity(file)]),
    ])
    if (logins.get(slot)?.fingerprint !== fingerprint) {
      logins.set(slot, { fingerprint, hash: digestOf(report.loginIdentity(env)) })
    }
    return logins.get(slot)!.hash
  }

  function identityHashOf(scope: AgentScope): string | null {
    try {
      return readIdentityHash(scope)
    } catch (err) {
      logger.warn('default effort probe: login unreadable', { adapterId: scope.adapter.id, err })
      return null
    }
  }

  const circumstancesOf = (scope: AgentScope): Circumstances => ({
    stamp: stampOf(scope.adapter),
    epoch: signIns.generation(slotOf(scope)),
    identityHash: identityHashOf(scope),
  })

  return {
    stampOf,
    identityHashOf,
    circumstancesOf,
    isAccountGone,
    stillHolds(scope, then) {
      const adapter = db.isClosed() ? undefined : getAdapterMap().get(scope.adapter.id)
      if (!adapter || isAccountGone(scope)) return false
      return areSameCircumstances(then, circumstancesOf({ ...scope, adapter }))
    },
    isProbingBlocked({ id }) {
      if (ground.isProbingSuspended()) return true
      const active = ground.activePolicy()
      return !readAgentSettings(db, id).enabled || (active !== null && isAgentBlocked(id, active.policy))
    },
  }
}
