/*
 * Binds the adapters, accounts and organisation rules into one check to run ahead of a start. It
 * finds the adapter, holds it to the rules and then waits for the account; the first step that
 * fails rejects the promise and skips the rest.
 */
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import {
  requireAdapter,
  type AgentAdapter,
  type AgentAdapterId,
  type GetAdapterMap,
} from '#backend/agents/adapters/agent-adapter.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { AgentAccounts } from './accounts.ts'
import type { OrganisationCaps } from './caps/organisation-caps.ts'

export interface AgentToPrepare {
  strategy?: SessionStrategy
  overrides?: LaunchOverrides
  accountId?: string | null
}

/** Makes sure, before a session is stopped for it, that an agent may be started and has what it needs. */
export type PrepareAgent = (adapterId: AgentAdapterId, launch?: AgentToPrepare) => Promise<AgentAdapter>

export function createPrepareAgent({
  getAdapterMap,
  accounts,
  organisation,
}: {
  getAdapterMap: GetAdapterMap
  accounts: AgentAccounts
  organisation: OrganisationCaps
}): PrepareAgent {
  return async (adapterId, { strategy, overrides, accountId = null } = {}) => {
    const adapter = requireAdapter(getAdapterMap(), adapterId)
    // The rules are applied to the strategy worked out for this adapter, as the caller may have
    // given none. Coming before the wait, a forbidden launch fails at once.
    organisation.assertAllowed(adapter, effectiveStrategy(adapter, strategy), overrides)
    await accounts.awaitReady(adapterId, accountId)
    return adapter
  }
}
