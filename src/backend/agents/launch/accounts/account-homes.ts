import { mkdir, readdir, rename } from 'node:fs/promises'
import { join } from 'node:path'
import type { ConfigDrift, HistoryMode } from '#common/agents/accounts.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { HomeLayout } from '#backend/agents/adapters/members/account-homes.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import { applyHistoryMode } from './history-links.ts'
import { writeLoginPointer } from './login-pointer.ts'
import { backupPathOf, entryAt, hasDrifted, isBackupOf, linkSharedEntry, type HomePair } from './shared-entries.ts'

/** The homes of one agent's named accounts. */
export interface AccountHomes {
  readonly sharedHistoryInPlace: boolean
  /** @uncalled */
  accountConfigDirFor(accountId: string): string
  /**
   * The variables that point the program at an account's home. With null, at the home that is set for the program's own
   * login, if any.
   */
  accountSpawnEnv(accountId: string | null): Environment
  /** Creates the home and its links, or mends them. `onDrift` runs once when an entry begins to differ. */
  materializeAccountSandbox(accountId: string, mode: HistoryMode, onDrift: () => void): Promise<void>
  /** Shares the account's history, or gives it one of its own. Answers whether every entry followed. */
  setHistoryMode(accountId: string, mode: HistoryMode): Promise<boolean>
  /** Links an entry to the shared one again. The account's own copy stays beside the link, as a backup. */
  relinkSharedConfig(accountId: string, name: string): Promise<void>
  sharedConfigDrift(accountId: string): Promise<ConfigDrift[]>
  historyFolders(accountId: string): string[]
  /**
   * Removes an account's home. The configuration that the account had of its own, and its backups, go to the trash
   * where there is one.
   */
  removeHome(accountId: string, trash: Trash | undefined): Promise<void>
}

export interface AccountHomesOptions {
  layout: HomeLayout
  /** The folder that holds one folder for each account. */
  root: string
  /** The home that is set for the program's own login. */
  chosenHome: () => string | null | undefined
  /** The whole environment of an account. */
  envOf: (accountId: string | null) => Environment
  logger: ScopedLogger
}

export function createAccountHomes({ layout, root, chosenHome, envOf, logger }: AccountHomesOptions): AccountHomes {
  /** Whether each account's own copy of a shared entry was known to differ, by the path of the copy. */
  const ownCopies = new Map<string, boolean>()

  const accountConfigDirFor = (accountId: string) => join(root, accountId)
  const homesOf = (accountId: string): HomePair => ({
    own: layout.configDir({ ...envOf(null), ...layout.envFor(accountConfigDirFor(accountId)) }),
    normal: layout.configDir(envOf(null)),
  })
  const setHistoryMode = (accountId: string, mode: HistoryMode) =>
    applyHistoryMode(homesOf(accountId), layout.historyEntries, mode, logger)

  async function noteOwnCopy(homes: HomePair, name: string, onDrift: () => void) {
    const path = join(homes.own, name)
    const before = ownCopies.get(path)
    if (before === undefined) logger.warn('sandbox: shared entry is a real file, not relinking', { entry: name })
    const differs = await hasDrifted(homes, name)
    ownCopies.set(path, differs)
    if (differs && !before) onDrift()
  }

  return {
    sharedHistoryInPlace: layout.sharedHistoryInPlace === true,
    accountConfigDirFor,
    accountSpawnEnv(accountId) {
      const home = accountId === null ? chosenHome() : accountConfigDirFor(accountId)
      return home ? layout.envFor(home) : {}
    },
    async materializeAccountSandbox(accountId, mode, onDrift) {
      const homes = homesOf(accountId)
      await mkdir(homes.own, { recursive: true, mode: 0o700 })
      for (const entry of layout.sharedEntries) {
        const path = join(homes.own, entry.name)
        if ((await linkSharedEntry(homes, entry, logger)) === 'own-copy') await noteOwnCopy(homes, entry.name, onDrift)
        else if (ownCopies.has(path)) ownCopies.set(path, false)
      }
      await setHistoryMode(accountId, mode)
      if (layout.carriesLoginPointer) await writeLoginPointer(homes, logger)
      await layout
        .prepareHome?.({ normalEnv: envOf(null), accountEnv: envOf(accountId), logger })
        .catch((err: unknown) => logger.warn('sandbox: home not prepared', { accountId, err }))
    },
    setHistoryMode,
    async relinkSharedConfig(accountId, name) {
      // The name comes from a page, and must not lead to a login or out of the home.
      const entry = layout.sharedEntries.find((shared) => shared.name === name)
      if (!entry) throw invalidRequest(`"${name}" is not part of the shared configuration`)
      const homes = homesOf(accountId)
      const own = join(homes.own, name)
      const backup = (await entryAt(own))?.isSymbolicLink() === false ? backupPathOf(own) : undefined
      if (backup) await rename(own, backup)
      if ((await linkSharedEntry(homes, entry, logger)) === 'linked') return
      if (backup) await rename(backup, own)
      throw new CodedError('relink_failed', `"${name}" could not be linked to the shared one`, { kind: 'conflict' })
    },
    async sharedConfigDrift(accountId) {
      const homes = homesOf(accountId)
      const drift = layout.sharedEntries.map(async ({ name }) =>
        (await hasDrifted(homes, name)) ? [{ name, sharedPath: join(homes.normal, name) }] : [],
      )
      return (await Promise.all(drift)).flat()
    },
    historyFolders: (accountId) => layout.historyEntries.map((name) => join(homesOf(accountId).own, name)),
    async removeHome(accountId, trash) {
      const { own } = homesOf(accountId)
      const shared = layout.sharedEntries.map(({ name }) => name)
      const isOfPerson = (name: string) =>
        shared.includes(name) || [...shared, ...layout.historyEntries].some((entry) => isBackupOf(entry, name))
      const entries = (await unlessMissing(readdir(own, { withFileTypes: true }))) ?? []
      const kept = entries.filter((entry) => !entry.isSymbolicLink() && isOfPerson(entry.name))
      const refusal = kept.length > 0 && (await trash?.(kept.map(({ name }) => join(own, name))))?.failure
      if (refusal) throw new Error(`The trash refused what an account had of its own: ${refusal}`)
      // Links are removed, never followed: the shared history and configuration stay.
      await removeWhenFree(accountConfigDirFor(accountId))
    },
  }
}
