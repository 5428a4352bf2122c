/*
 * Keeps the last read login state of each account in memory and finds out when it differs. Every
 * read ends in `refresh`, which lets only the newest read replace a known state, reports a changed
 * login name to the scopes and answers whether the state changed. `readAll` hands that answer to
 * its caller, while single and delayed reads call `onRosterChanged` themselves. Disposing stops
 * the timers and makes reads still under way end without storing or announcing anything.
 */
import { isDeepStrictEqual } from 'node:util'
import type { LoginState } from '#common/agents/accounts.ts'
import type { AgentAdapterId, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AgentAccountRow } from '#backend/storage/tables/agent-accounts.ts'
import type { AdapterAuthService } from '../sign-in/auth-service.ts'
import type { AccountScopes } from './account-scopes.ts'

/** Remembers who each account is signed in as. */
export interface AccountLogins {
  /** Who the account is signed in as; undefined until that has been read. */
  stateOf: (accountId: string) => LoginState | undefined
  /** Reads all accounts. Answers whether the list of accounts now looks different. */
  readAll: (rows: readonly AgentAccountRow[]) => Promise<boolean>
  /**
   * A null `accountId` means the adapter's CLI row. An id without a row is ignored.
   */
  readLogin: (adapterId: AgentAdapterId, accountId: string | null) => Promise<void>
  scheduleLoginRefresh: (adapterId: AgentAdapterId, accountId?: string | null) => void
  forget: (accountId: string) => void
  dispose: () => void
}

export interface AccountLoginsOptions {
  getAdapterMap: GetAdapterMap
  scopes: AccountScopes
  signIns: Pick<AdapterAuthService, 'readAccountIdentity' | 'readSignIn' | 'isSignedOut' | 'refusalOf'>
  listRows: () => AgentAccountRow[]
  onRosterChanged: () => void
  logger: ScopedLogger
}

const refreshDelayMs = 1000

export function createAccountLogins(options: AccountLoginsOptions): AccountLogins {
  const { getAdapterMap, scopes, signIns, listRows, onRosterChanged, logger } = options
  const states = new Map<string, LoginState>()
  const newestReads = new Map<string, object>()
  const timers = new Map<string, NodeJS.Timeout>()
  let sweep: Promise<boolean> | undefined
  let isDisposed = false

  async function readLogin({ id, baseAdapterId }: AgentAccountRow, mayReuse: boolean): Promise<LoginState> {
    if (!getAdapterMap().has(baseAdapterId)) return { login: null }
    const login = (await signIns.readAccountIdentity(baseAdapterId, id)).identity?.label ?? null
    const isRefused = signIns.refusalOf(baseAdapterId, id) !== undefined
    // The flags are present only when true, so that two equal states also compare as equal in
    // `refresh`.
    const state = { login, ...(isRefused && { refused: true }) }
    if (login) return { ...state, ...(signIns.isSignedOut(baseAdapterId, id) && { signedOut: true }) }
    const wasSignedIn = states.get(id)?.signedInWithoutLogin === true
    // Reads of the whole list may keep a known sign-in that has no login name, which spares the
    // question. Refreshes of a single account ask again.
    const signIn =
      mayReuse && wasSignedIn ? undefined : await signIns.readSignIn(baseAdapterId, id, { fresh: isRefused })
    // Without an answer, what was known stays.
    const isSignedIn = !signIn || signIn.is === 'yes' || (signIn.is === 'unknown' && wasSignedIn)
    return { ...state, ...(isSignedIn && { signedInWithoutLogin: true }) }
  }

  async function refresh(row: AgentAccountRow, mayReuse: boolean): Promise<boolean> {
    const read = {}
    // The object serves as a token: a later read of the same account replaces it, so an older read
    // can tell after its await that it was overtaken.
    newestReads.set(row.id, read)
    const state = await readLogin(row, mayReuse)
    const before = states.get(row.id)
    // An overtaken read is dropped only when a state is already there. A first read is stored even
    // then, so that `readUnknown` comes to an end.
    if (isDisposed || (before && newestReads.get(row.id) !== read)) return false
    states.set(row.id, state)
    if (before && before.login !== state.login)
      scopes.identityMaybeChanged(row.baseAdapterId, row.isCli ? null : row.id)
    // An account without a state is listed with `login: null`, so a first read that finds just
    // that is no change, while one that finds a name is.
    return !isDeepStrictEqual(before ?? { login: null }, state)
  }

  const readAll = async (rows: readonly AgentAccountRow[]) =>
    (await Promise.all(rows.map((row) => refresh(row, true)))).includes(true)

  // Looks again after each round, as accounts may be added while others are read. The array is
  // evaluated in order, so the second look starts once the first states are stored.
  async function readUnknown(): Promise<boolean> {
    const unknown = isDisposed ? [] : listRows().filter(({ id }) => !states.has(id))
    if (unknown.length === 0) return false
    return [await readAll(unknown), await readUnknown()].includes(true)
  }

  const rowOf = (adapterId: AgentAdapterId, accountId: string | null) =>
    listRows().find((one) => one.baseAdapterId === adapterId && (accountId ? one.id === accountId : one.isCli))

  async function refreshLater(adapterId: AgentAdapterId, accountId: string | null) {
    const row = rowOf(adapterId, accountId)
    if (!row) return
    const hasChanged = await refresh(row, false)
    // Refreshes that get here while a sweep is running share it instead of reading the same
    // accounts again.
    sweep ??= readUnknown().finally(() => (sweep = undefined))
    if (((await sweep) || hasChanged) && !isDisposed) onRosterChanged()
  }

  return {
    stateOf: (accountId) => states.get(accountId),
    readAll,
    async readLogin(adapterId, accountId) {
      const row = rowOf(adapterId, accountId)
      if (row && (await refresh(row, false)) && !isDisposed) onRosterChanged()
    },
    scheduleLoginRefresh(adapterId, accountId = null) {
      const adapter = getAdapterMap().get(adapterId)
      if (isDisposed || (!adapter?.readIdentity && !adapter?.isAuthenticated)) return
      const key = `${adapterId}\0${accountId ?? ''}`
      // A new request for the same account starts the wait again, so a burst of them leads to one
      // read, a second after the last.
      clearTimeout(timers.get(key))
      const run = () => {
        timers.delete(key)
        refreshLater(adapterId, accountId).catch((err: unknown) =>
          logger.warn('account login refresh failed', { adapterId, accountId, err }),
        )
      }
      timers.set(key, setTimeout(run, refreshDelayMs).unref())
    },
    forget(accountId) {
      states.delete(accountId)
      newestReads.delete(accountId)
    },
    dispose() {
      isDisposed = true
      for (const timer of timers.values()) clearTimeout(timer)
    },
  }
}
