/*
 * Lists, creates, changes and deletes the accounts of the adapters that support several. Rows in
 * the database decide which accounts exist; `describe` joins them with the login states of
 * `createAccountLogins` and the differences held in `drifts`. Creating an account and changing its
 * history or shared configuration run through `accounts.changeHome`, so that they take turns with
 * launches under that account. A deletion first bars new sessions, then removes sessions and rows,
 * and ends the program's sign-in and removes the home last.
 */
import type { AccountRemovalSummary, ConfigDrift, HistoryMode, ListedAgentAccount } from '#common/agents/accounts.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { AccountRemovalImpact } from '#common/session/session-requests.ts'
import type { AgentAdapterId, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AgentAccountRow } from '#backend/storage/tables/agent-accounts.ts'
import type { AgentAuthEnvStore } from '../auth-environment.ts'
import type { AdapterAuthService } from '../sign-in/auth-service.ts'
import { createAccountLogins } from './account-logins.ts'
import type { AccountPlaces } from './account-places.ts'
import { summariseRemoval } from './removal-summary.ts'

/** The list of accounts of the agents that can have several. Every change is announced with the whole list. */
export interface ClaudeAccountService {
  listClaudeAccounts: () => Promise<ListedAgentAccount[]>
  /** The accounts as they were last read; logins that were never read are read soon. */
  listKnown: (adapterId: AgentAdapterId) => ListedAgentAccount[]
  /** Reads who the account is signed in as, so that `listKnown` tells it. */
  readLogin: (adapterId: AgentAdapterId, accountId: string | null) => Promise<void>
  scheduleLoginRefresh: (adapterId: AgentAdapterId, accountId: string | null) => void
  createClaudeAccount: (adapterId: AgentAdapterId, label?: string, mode?: HistoryMode) => Promise<ListedAgentAccount>
  renameClaudeAccount: (id: string, label: string) => void
  setClaudeAccountColor: (id: string, color: string | null) => void
  setClaudeAccountHistoryMode: (id: string, mode: HistoryMode) => Promise<void>
  relinkClaudeAccountSharedConfig: (id: string, name: string) => Promise<void>
  keepClaudeAccountOwnConfig: (id: string, name: string) => Promise<void>
  getClaudeAccountRemovalImpact: (id: string) => Promise<AccountRemovalSummary>
  /** Deletes an account. Refused when a session would go whose id is not among `allowedDeletions`. */
  deleteClaudeAccount: (id: string, allowedDeletions: readonly string[]) => Promise<void>
  dispose: () => void
}

export interface AccountSessions {
  hasRunningSessions(accountId: string): boolean
  accountRemovalImpact(accountId: string): Promise<AccountRemovalImpact>
  /**
   * The service deletes the account's row and stored variables inside `commit`, so until that is
   * called the account still exists.
   */
  removeAccountSessions(accountId: string, impact: AccountRemovalImpact, commit: () => void): Promise<unknown>
}

export interface ClaudeAccountServiceOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  accounts: AccountPlaces
  authEnv: Pick<AgentAuthEnvStore, 'clear'>
  signIns: AdapterAuthService
  sessions: AccountSessions
  cancelSignIns: (adapterId: AgentAdapterId, accountId: string) => Promise<void>
  trash: Trash | undefined
}

const conflict = (code: string, message: string) => new CodedError(code, message, { kind: 'conflict' })

export function createClaudeAccountService(options: ClaudeAccountServiceOptions): ClaudeAccountService {
  const { db, events, logger, getAdapterMap, accounts, authEnv, signIns, sessions, cancelSignIns, trash } = options
  const { scopes } = accounts
  // What `readDrifts` last found for each named account. Entries the account keeps as its own are
  // in here too; `describe` leaves them out.
  const drifts = new Map<string, ConfigDrift[]>()
  const announce = () => void events.emit('claude-accounts-changed', listRows().map(describe))
  const logins = createAccountLogins({ getAdapterMap, scopes, signIns, listRows, onRosterChanged: announce, logger })
  const stopListening = [
    signIns.onObserved(logins.scheduleLoginRefresh),
    accounts.onDrift(() => {
      readDrifts(listRows()).then(announce, (err: unknown) => logger.warn('configuration drift not read', { err }))
    }),
  ]

  function listRows(): AgentAccountRow[] {
    const adapters = [...getAdapterMap().values()].filter(({ supportsMultiAccount }) => supportsMultiAccount)
    // Listing can therefore insert rows. Afterwards each of these adapters has a CLI slot, on
    // which the sort order in `createClaudeAccount` depends.
    for (const { id } of adapters) ensureCliSlot(id)
    const rows = db.listAccountRows()
    return adapters.flatMap(({ id }) => rows.filter(({ baseAdapterId }) => baseAdapterId === id))
  }

  function ensureCliSlot(baseAdapterId: AgentAdapterId): void {
    if (scopes.cliSlot(baseAdapterId)) return
    try {
      db.insertClaudeAccount({ baseAdapterId, label: '', isCli: true, sortOrder: -1, historyMode: 'isolated' })
    } catch (err) {
      // The insert may have failed because the slot came into being after the check above. Then
      // the goal is reached; any other failure is passed on.
      if (!scopes.cliSlot(baseAdapterId)) throw err
    }
  }

  // The null login is a default that a state already read overrides; an undefined state adds
  // nothing. Optional fields are left out when they have no content. With drift in entries a and
  // b, and b among `ownConfigEntries`, only a is reported.
  function describe(row: AgentAccountRow): ListedAgentAccount {
    const { id, label, baseAdapterId, isCli, historyMode, color, ownConfigEntries } = row
    const configDrift = drifts.get(id)?.filter(({ name }) => !ownConfigEntries.includes(name)) ?? []
    return {
      id,
      label,
      baseAdapterId,
      isCli,
      login: null,
      ...logins.stateOf(id),
      ...(!isCli && { historyMode, ...(color && { color }) }),
      ...(configDrift.length > 0 && { configDrift }),
    }
  }

  async function readDrifts(rows: readonly AgentAccountRow[]): Promise<void> {
    for (const { id, baseAdapterId } of rows.filter(({ isCli }) => !isCli)) {
      // An agent without known homes has nothing to compare and gets an empty list.
      drifts.set(id, (await accounts.accountHomesFor(baseAdapterId)?.sharedConfigDrift(id)) ?? [])
    }
  }

  function requireRow(id: string): AgentAccountRow {
    const row = scopes.row(id)
    if (!row) throw new CodedError('unknown_account', `Unknown Claude account: ${id}`, { kind: 'not-found' })
    return row
  }

  /** Answers a named account; fails for one that is being removed, and for the program's own login. */
  function requireChangeable(id: string, cliRefusal: string): AgentAccountRow {
    const row = requireRow(id)
    // The row stays in the database for much of a removal, so finding it doesn't yet mean that the
    // account may be changed.
    if (scopes.isRemoving(id)) throw conflict('account_removing', 'This account is being removed.')
    if (row.isCli) throw invalidRequest(cliRefusal)
    return row
  }

  function assertMayShare(adapterId: AgentAdapterId, mode: HistoryMode): void {
    // An isolated history needs no support from the adapter, so it is allowed for each of them.
    if (mode === 'isolated' || getAdapterMap().get(adapterId)?.supportsSharedHistory) return
    throw invalidRequest(`Adapter ${adapterId} does not support shared history`)
  }

  // Runs a change of the shared configuration and stores the own entries it answers with. The row
  // is checked inside the queue, because the account may have been changed or deleted while this
  // waited. Drift is read again before the announcement, so that the list sent out shows the
  // result. When `change` fails, the stored entries stay as they were.
  const changeConfig = (id: string, change: (row: AgentAccountRow) => Promise<string[]>) =>
    accounts.changeHome(id, async () => {
      const row = requireChangeable(id, 'The CLI slot is the shared config')
      db.updateClaudeAccountOwnConfigEntries(id, await change(row))
      await readDrifts([row])
      announce()
    })

  return {
    async listClaudeAccounts() {
      const rows = listRows()
      const [hasChanged] = await Promise.all([logins.readAll(rows), readDrifts(rows)])
      if (hasChanged) announce()
      // Fetches the rows again, since accounts may have been added, renamed or deleted during the
      // reads.
      return listRows().map(describe)
    },

    readLogin: logins.readLogin,
    scheduleLoginRefresh: logins.scheduleLoginRefresh,
    listKnown(adapterId) {
      const rows = listRows().filter(({ baseAdapterId }) => baseAdapterId === adapterId)
      // Without an account id the refresh reads the CLI slot and then sweeps up all accounts that
      // have no state, so one call is enough for several unread accounts.
      if (rows.some(({ id }) => !logins.stateOf(id))) logins.scheduleLoginRefresh(adapterId)
      return rows.map(describe)
    },

    async createClaudeAccount(baseAdapterId, label = '', wanted) {
      const adapter = getAdapterMap().get(baseAdapterId)
      if (!adapter?.supportsMultiAccount) {
        throw invalidRequest(`Adapter ${baseAdapterId} does not support multiple accounts`)
      }
      const homes = accounts.accountHomesFor(baseAdapterId)
      // Without a wish from the caller, a new account follows the way histories are already kept
      // for this agent.
      const historyMode = wanted ?? (homes?.sharedHistoryInPlace ? 'shared' : 'isolated')
      assertMayShare(baseAdapterId, historyMode)
      const orders = listRows().flatMap((row) => (row.baseAdapterId === baseAdapterId ? [row.sortOrder] : []))
      const account = { baseAdapterId, label: label.trim(), isCli: false, historyMode }
      // `listRows` made sure of the CLI slot with order -1, so `orders` is never empty. The first
      // named account gets -1 + 1 = 0; with orders -1, 0 and 3 the next one gets 4.
      const { id } = db.insertClaudeAccount({ ...account, sortOrder: Math.max(...orders) + 1 })
      // The home is made under the id of the row, so the row has to come first.
      await accounts.changeHome(id, async () => {
        try {
          await homes?.materializeAccountSandbox(id, historyMode, announce)
        } catch (err) {
          // Without a home the account couldn't be used, so its row goes again and the caller gets
          // the original failure.
          db.deleteClaudeAccount(id)
          throw err
        }
        if (historyMode === 'isolated' || !homes || (await homes.setHistoryMode(id, 'shared'))) return
        // Sharing didn't succeed, so both the home and the row go back to isolated; otherwise the
        // row would claim a shared history that isn't there.
        await homes.setHistoryMode(id, 'isolated')
        db.updateClaudeAccountHistoryMode(id, 'isolated')
      })
      announce()
      // Reads the row again, as its history mode may have fallen back since the insert.
      return describe(requireRow(id))
    },

    renameClaudeAccount(id, label) {
      requireChangeable(id, 'Cannot rename the CLI slot')
      db.updateClaudeAccountLabel(id, label.trim())
      announce()
    },

    setClaudeAccountColor(id, color) {
      requireChangeable(id, "Cannot change the CLI slot's color")
      db.updateClaudeAccountColor(id, color)
      announce()
    },

    setClaudeAccountHistoryMode: (id, mode) =>
      accounts.changeHome(id, async () => {
        const { baseAdapterId, label, historyMode } = requireChangeable(id, "Cannot change the CLI slot's history mode")
        assertMayShare(baseAdapterId, mode)
        // Nothing has to be moved, so running sessions are no obstacle and nothing is announced.
        if (mode === historyMode) return
        const named = label || logins.stateOf(id)?.login
        const account = named ? `"${named}"` : 'this account'
        if (sessions.hasRunningSessions(id)) {
          throw conflict('account_in_use', `Stop the running sessions on ${account} before changing its history`)
        }
        // Only an explicit false counts as failure; an agent without homes answers undefined, and
        // just the row changes. The row is written after the home, so a refused switch leaves the
        // old mode stored.
        if ((await accounts.accountHomesFor(baseAdapterId)?.setHistoryMode(id, mode)) === false) {
          throw conflict(
            'history_not_switched',
            mode === 'shared'
              ? `Unable to share the conversation history of ${account}. Conversations already moved stay in the CLI history.`
              : `Unable to stop sharing the conversation history of ${account}`,
          )
        }
        db.updateClaudeAccountHistoryMode(id, mode)
        announce()
      }),

    relinkClaudeAccountSharedConfig: (id, name) =>
      changeConfig(id, async ({ baseAdapterId, ownConfigEntries }) => {
        await accounts.accountHomesFor(baseAdapterId)?.relinkSharedConfig(id, name)
        // A relinked entry follows the shared one again, so it must leave the own entries;
        // otherwise later drift in it would stay hidden.
        return ownConfigEntries.filter((entry) => entry !== name)
      }),

    keepClaudeAccountOwnConfig: (id, name) =>
      changeConfig(id, async (row) => {
        // Compares afresh, since the last reading may be older than the latest change to the
        // files.
        await readDrifts([row])
        if (!drifts.get(id)?.some((drift) => drift.name === name)) {
          throw conflict('no_drift', `"${name}" already follows the shared one`)
        }
        // Drift is recorded for kept entries too, so the name may be in the list already; the set
        // prevents a duplicate.
        return [...new Set([...row.ownConfigEntries, name])]
      }),

    async getClaudeAccountRemovalImpact(id) {
      requireRow(id)
      return summariseRemoval(await sessions.accountRemovalImpact(id), (taskId) => db.getTask(taskId)?.name)
    },

    async deleteClaudeAccount(id, allowedDeletions) {
      const { baseAdapterId } = requireChangeable(id, 'Cannot remove the CLI slot')
      // From here on `assertUsable` refuses launches under the account, and `requireChangeable`
      // refuses other changes and a second deletion.
      const endRemoval = scopes.beginRemoval(id)
      try {
        // A history that is just being moved decides which sessions can stay.
        const impact = await accounts.changeHome(id, () => sessions.accountRemovalImpact(id))
        // Consent covers particular sessions, not their number. If only a was allowed and a and b
        // would now go, the deletion stops before anything is removed; if fewer would go than were
        // allowed, it continues.
        if (impact.purge.some((session) => !allowedDeletions.includes(session.id))) {
          throw conflict(
            'removal_impact_changed',
            'More sessions would be deleted than you agreed to. Review them again.',
          )
        }
        await cancelSignIns(baseAdapterId, id)
        // Read while the account's variables are still there.
        const signOut = signIns.prepareProgramSignOut(baseAdapterId, id)
        // The row and all that is stored under the account's id go together in the callback, at
        // the moment the session removal chooses.
        await sessions.removeAccountSessions(id, impact, () => {
          authEnv.clear(baseAdapterId, id)
          db.deleteClaudeAccount(id)
          db.deletePromptCacheObservationsForAccount(id)
          db.deleteTranscriptFeedCheckpointsForAccount(id)
          db.deleteTranscriptPathsForAccount(id)
        })
        logins.forget(id)
        drifts.delete(id)
        announce()
        // The account is already gone from the database and the list, so a failure from here on is
        // logged instead of reported as a failed deletion. A sign-out that fails doesn't keep the
        // home from being removed.
        const warn = (err: unknown) => logger.warn('account removal: a leftover stays', { accountId: id, err })
        await signOut().catch(warn)
        await accounts.accountHomesFor(baseAdapterId)?.removeHome(id, trash).catch(warn)
      } finally {
        // After a failure before the commit, this makes the account usable again. After a deletion
        // the missing row keeps it fenced.
        endRemoval()
      }
    },

    dispose() {
      for (const stop of stopListening) stop()
      logins.dispose()
    },
  }
}
