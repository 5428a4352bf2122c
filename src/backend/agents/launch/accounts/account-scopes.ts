import { CodedError } from '#common/server/coded-error.ts'
import type { AgentAdapterId, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AgentAccountRow, AgentAccountStore } from '#backend/storage/tables/agent-accounts.ts'

type AccountId = string | null | undefined
export type AccountListener = (adapterId: AgentAdapterId, accountId: string | null) => void

/** Turns an account id into the account that applies, and keeps sessions off an account that is being removed. */
export interface AccountScopes {
  row: (id: string) => AgentAccountRow | undefined
  owned: (adapterId: AgentAdapterId, id: AccountId) => AgentAccountRow | undefined
  /** Null for the program's own login, and for an id that is none of the agent's. */
  scope: (adapterId: AgentAdapterId, id: AccountId) => string | null
  /** As `scope`, but what was meant for an account that is gone must not reach the program's own login. */
  forWrite: (adapterId: AgentAdapterId, id: AccountId) => string | null
  cliSlot: (adapterId: AgentAdapterId) => AgentAccountRow | undefined
  /** The named accounts. */
  selectable: (adapterId: AgentAdapterId) => AgentAccountRow[]
  /** The fence holds until every removal has called what it got. */
  beginRemoval: (id: string) => () => void
  isRemoving: (id: string) => boolean
  markRemoved: (id: string) => void
  isFenced: (id: string) => boolean
  assertNotRemoving: (id: AccountId) => void
  onIdentityMaybeChanged: (listener: AccountListener) => () => void
  identityMaybeChanged: AccountListener
}

const removalCode = 'account_removing'

export function createAccountScopes({
  db,
  getAdapterMap,
  logger,
}: {
  db: Pick<AgentAccountStore, 'listAccountRows'>
  getAdapterMap: GetAdapterMap
  logger: ScopedLogger
}): AccountScopes {
  const removals = new Set<{ id: string }>()
  const removed = new Set<string>()
  const listeners = new Set<AccountListener>()

  const row = (id: string) => db.listAccountRows().find((account) => account.id === id)
  const rowsOf = (adapterId: string) => db.listAccountRows().filter(({ baseAdapterId }) => baseAdapterId === adapterId)
  const owned = (adapterId: string, id: AccountId) => (id ? rowsOf(adapterId).find((one) => one.id === id) : undefined)
  const applies = (adapterId: string, id: AccountId) =>
    Boolean(id && getAdapterMap().get(adapterId)?.supportsMultiAccount)
  const isRemoving = (id: string) => removals.values().some((removal) => removal.id === id)
  const isFenced = (id: string) => removed.has(id) || isRemoving(id)

  function scope(adapterId: string, id: AccountId): string | null {
    const account = applies(adapterId, id) ? owned(adapterId, id) : undefined
    return account && !account.isCli ? account.id : null
  }

  return {
    row,
    owned,
    scope,
    forWrite(adapterId, id) {
      if (!applies(adapterId, id) || owned(adapterId, id)) return scope(adapterId, id)
      throw new CodedError('account_gone', 'This account no longer exists.', { kind: 'not-found' })
    },
    cliSlot: (adapterId) => rowsOf(adapterId).find(({ isCli }) => isCli),
    selectable: (adapterId) => rowsOf(adapterId).filter(({ isCli }) => !isCli),
    beginRemoval(id) {
      const removal = { id }
      removals.add(removal)
      return () => void removals.delete(removal)
    },
    isRemoving,
    markRemoved: (id) => void removed.add(id),
    isFenced,
    assertNotRemoving(id) {
      if (!id || !isFenced(id)) return
      logger.info('session start refused: account is being removed', { accountId: id })
      const message = `${removalCode}: This account is being removed. Pick another account.`
      throw new CodedError(removalCode, message, { kind: 'conflict' })
    },
    onIdentityMaybeChanged(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    identityMaybeChanged(adapterId, accountId) {
      for (const listener of listeners) listener(adapterId, accountId)
    },
  }
}
