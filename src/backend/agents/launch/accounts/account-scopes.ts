import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { AgentAdapterId, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AgentAccountRow, AgentAccountStore } from '#backend/storage/tables/agent-accounts.ts'
import { LaunchNotReadyError } from '../launch-errors.ts'

type AccountId = string | null | undefined
/** `own`: the program's own login. An account that was removed is never taken for that. */
export type ChosenAccount = { is: 'own' } | { is: 'named'; accountId: string } | { is: 'gone'; accountId: string }
export type AccountListener = (adapterId: AgentAdapterId, accountId: string | null) => void

/** Turns an account id into the account that applies, and keeps sessions off an account that is being removed. */
export interface AccountScopes {
  row: (id: string) => AgentAccountRow | undefined
  owned: (adapterId: AgentAdapterId, id: AccountId) => AgentAccountRow | undefined
  choose: (adapterId: AgentAdapterId, id: AccountId) => ChosenAccount
  /**
   * The id of the account that applies; null for the program's own login. An account that is gone keeps its id, under
   * which nothing is found.
   */
  scope: (adapterId: AgentAdapterId, id: AccountId) => string | null
  /** Like `scope`, but fails for an account that is gone. */
  forWrite: (adapterId: AgentAdapterId, id: AccountId) => string | null
  cliSlot: (adapterId: AgentAdapterId) => AgentAccountRow | undefined
  /** The named accounts that can be picked. */
  selectable: (adapterId: AgentAdapterId) => AgentAccountRow[]
  /**
   * Keeps sessions off an account that is being removed. The result ends one removal, and the account is free again
   * when all have ended.
   */
  beginRemoval: (id: string) => () => void
  isRemoving: (id: string) => boolean
  /** Whether the account is being removed, or is gone. */
  isFenced: (id: string) => boolean
  /** Fails when nothing may be launched under the account, also when it is gone. */
  assertUsable: (adapterId: AgentAdapterId, id: AccountId) => void
  /** Calls the listener when an account may be signed in as somebody else. @uncalled */
  onIdentityMaybeChanged: (listener: AccountListener) => () => void
  identityMaybeChanged: AccountListener
}

export const goneAccount = {
  fact: 'account',
  reason: 'The account that was chosen no longer exists. Pick another account.',
} as const satisfies LaunchObstacle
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
  const listeners = new Set<AccountListener>()

  const row = (id: string) => db.listAccountRows().find((account) => account.id === id)
  const rowsOf = (adapterId: string) => db.listAccountRows().filter(({ baseAdapterId }) => baseAdapterId === adapterId)
  const owned = (adapterId: string, id: AccountId) => (id ? rowsOf(adapterId).find((one) => one.id === id) : undefined)
  const applies = (adapterId: string, id: AccountId) =>
    Boolean(id && getAdapterMap().get(adapterId)?.supportsMultiAccount)
  const isRemoving = (id: string) => removals.values().some((removal) => removal.id === id)
  const isFenced = (id: string) => isRemoving(id) || row(id) === undefined

  function choose(adapterId: string, id: AccountId): ChosenAccount {
    if (!id || !applies(adapterId, id)) return { is: 'own' }
    const account = owned(adapterId, id)
    if (!account) return { is: 'gone', accountId: id }
    return account.isCli ? { is: 'own' } : { is: 'named', accountId: id }
  }
  function scope(adapterId: string, id: AccountId): string | null {
    const account = choose(adapterId, id)
    return account.is === 'own' ? null : account.accountId
  }

  return {
    row,
    owned,
    choose,
    scope,
    forWrite(adapterId, id) {
      if (choose(adapterId, id).is !== 'gone') return scope(adapterId, id)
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
    isFenced,
    assertUsable(adapterId, id) {
      if (choose(adapterId, id).is === 'gone') throw new LaunchNotReadyError([goneAccount])
      if (!id || !isRemoving(id)) return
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
