/*
 * Keeps the catalogue of repositories in the `repos` table and turns its rows into the records
 * that callers see. A place is identified by the key that `locationKey` derives from its path, and
 * both adding and moving look a repository up by that key. Trust and the Windows drive mark are
 * worked out on every read from the path and the trusted folders. Writes that change a record call
 * `markCatalog`, while git directory ids and commands are stored without it. Removing a repository
 * also clears its places and commands, and notes its path for discovery.
 */
import { randomUUID } from 'node:crypto'
import { isRecord } from '#common/json/read.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { RepoCommand } from '#common/repositories/commands.ts'
import type { SettingsStore } from '../settings.ts'
import type { TableContext } from '../table-context.ts'
import { isOnWindowsDrive, locationKey, normalizeLocation } from './location-keys.ts'
import { createRecordTable, flag, nullable, number, oneOf, text, textList, type Changes } from './record-table.ts'
import type { RemovedLocationStore } from './removed-locations.ts'
import type { TrustedFolderStore } from './trusted-folders.ts'

/** A repository as it is stored. */
type RepoColumns = Omit<RepoRecord, 'trustedVia' | 'onWindowsDrive'> & { pathKey: string }

/**
 * The members left out change in other ways: `path` and `pathKey` must move together in
 * `relocateRepo`, and `useCount` grows in `recordRepoUse`.
 */
type Editable = Omit<RepoColumns, 'id' | 'path' | 'pathKey' | 'useCount'>

export type NewRepo = Pick<RepoRecord, 'path' | 'name'> & Partial<Editable>

export interface RepoStore {
  getRepos(): RepoRecord[]
  /** Adds a repository and answers the stored one. A place that is in the catalogue already stays unchanged. */
  addRepo(repo: NewRepo, id?: string): RepoRecord
  updateRepo(id: string, patch: Partial<Editable>): RepoRecord | undefined
  /** Moves a repository. False when it doesn't exist, or another one is at the new path. */
  relocateRepo(id: string, path: string, name: string): boolean
  /**
   * Notes the id of the repository's git directory in the file system, by which it is found again after it was moved.
   */
  recordRepoGitDirId(id: string, gitDirId: string): void
  getRepoGitDirId(id: string): string | null
  /**
   * Removes a repository from the catalogue. Its worktrees leave their tasks, and discovery will not add it again.
   * Nothing on the disk changes.
   */
  removeRepo(id: string): boolean
  recordRepoUse(id: string, at: string): void
  /** How worktrees of the repository are brought up to date. Members that are left out follow the general settings. */
  syncPreferences(repoId: string): { operation?: 'rebase' | 'merge'; push?: boolean }
  listRepoCommands(repoId: string): RepoCommand[]
  setRepoCommands(repoId: string, commands: RepoCommand[]): void
}

interface Neighbours {
  settings: SettingsStore
  trustedFolders: TrustedFolderStore
  removedLocations: RemovedLocationStore
}

export function createRepoStore(
  context: TableContext,
  { settings, trustedFolders, removedLocations }: Neighbours,
): RepoStore {
  const { db, transaction, markCatalog } = context
  // The column `git_dir_id` is not declared here, so records don't carry it; it has its own two
  // statements below.
  const repos = createRecordTable<RepoColumns>(
    context,
    'repos',
    {
      id: text,
      path: text,
      pathKey: text,
      name: text,
      customName: nullable(text),
      description: nullable(text),
      addedAt: text,
      lastActivityAt: text,
      useCount: number,
      branchPrefix: nullable(text),
      aliases: textList,
      trusted: flag,
      syncMethod: nullable(oneOf('rebase', 'merge')),
      syncPush: { ...flag, absent: () => false },
    },
    ['id'],
  )
  const selectAll = repos.select('ORDER BY added_at, id')
  const selectOne = repos.select('WHERE id = ?')
  const selectByKey = repos.select('WHERE path_key = ?')
  const deleteOne = db.prepare<{ path: string }>('DELETE FROM repos WHERE id = ? RETURNING path')
  const deletePlaces = ['task_worktrees', 'task_planned_places', 'worktrees'].map((table) =>
    db.prepare(`DELETE FROM ${table} WHERE repo_id = ?`),
  )
  // A use that is reported late still counts, but can't turn the activity back: with 2026-03-02
  // stored and 2026-03-01 given, the count rises by one and the date stays. The times are compared
  // as text, so `at` must have the same ISO format as the stored ones.
  const recordUse = db.prepare(
    'UPDATE repos SET use_count = use_count + 1, last_activity_at = max(last_activity_at, ?) WHERE id = ?',
  )
  // `IS NOT` also compares with NULL. With `<>`, a row that has no id yet would never match, and
  // its first id would be lost. An equal id writes nothing.
  const recordGitDirId = db.prepare('UPDATE repos SET git_dir_id = ?1 WHERE id = ?2 AND git_dir_id IS NOT ?1')
  const selectGitDirId = db.prepare<{ git_dir_id: string | null }>('SELECT git_dir_id FROM repos WHERE id = ?')
  const commandsKey = (repoId: string) => `repos.commands.${repoId}`

  function toRecords(rows: RepoColumns[]): RepoRecord[] {
    // One finder serves all rows of this call, and a new one is made for the next, so nothing here
    // holds on to folders between reads.
    const findTrustedFolder = trustedFolders.createTrustedFolderFinder()
    return rows.map(({ pathKey: _, ...repo }) => {
      const trustedVia = findTrustedFolder(repo.path)
      // A repository with its own flag off still reads as trusted when a trusted folder covers its
      // path. `trustedVia` is filled in either way, so it may be set beside an own flag.
      const trusted = repo.trusted || trustedVia !== null
      return { ...repo, trusted, trustedVia, onWindowsDrive: isOnWindowsDrive(repo.path) }
    })
  }

  function update(id: string, changes: Changes<RepoColumns>): boolean {
    const changed = repos.update({ id }, changes)
    if (changed) markCatalog('repos')
    return changed
  }

  return {
    getRepos: () => toRecords(selectAll.all()),
    addRepo(repo, id = randomUUID()) {
      const path = normalizeLocation(repo.path)
      const pathKey = locationKey(path)
      const now = new Date().toISOString()
      return transaction(() => {
        // The order of the spreads matters: given dates replace `now`, but `id`, `path` and
        // `pathKey` come last, so that nothing in `repo` can replace them.
        if (repos.insert({ addedAt: now, lastActivityAt: now, ...pickEditable(repo), id, path, pathKey })) {
          removedLocations.clearRemovedLocations([path])
          markCatalog('repos')
        }
        // Looked up by key and not by `id`: when the place was there already, the stored record
        // has another id than the one made for this call.
        return toRecords(selectByKey.all(pathKey))[0]!
      })
    },
    updateRepo(id, patch) {
      update(id, pickEditable(patch))
      return toRecords(selectOne.all(id))[0]
    },
    relocateRepo(id, path, name) {
      const pathKey = locationKey(path)
      return transaction(() => {
        const present = selectByKey.get(pathKey)
        // Finding the repository itself is no conflict, so a move to a path with the same key, or
        // a mere change of name, goes through.
        if (present && present.id !== id) return false
        return update(id, { path: normalizeLocation(path), pathKey, name })
      })
    },
    recordRepoGitDirId: (id, gitDirId) => void recordGitDirId.run(gitDirId, id),
    getRepoGitDirId: (id) => selectGitDirId.get(id)?.git_dir_id ?? null,
    removeRepo: (id) =>
      transaction(() => {
        // Deleting first tells whether the repository exists and yields its path, which can't be
        // read from the row afterwards. An unknown id leaves everything else untouched.
        const removed = deleteOne.get(id)
        if (!removed) return false
        for (const deletion of deletePlaces) deletion.run(id)
        removedLocations.recordRemovedLocations([removed.path])
        settings.deleteSetting(commandsKey(id))
        markCatalog('repos')
        return true
      }),
    recordRepoUse(id, at) {
      if (recordUse.run(at, id).changes > 0) markCatalog('repos')
    },
    syncPreferences(repoId) {
      const repo = selectOne.get(repoId)
      // A stored `syncPush` of false is left out and not answered as false. With `merge` and false
      // stored, the answer is `{ operation: 'merge' }`; an unknown repository gives an empty
      // object.
      return {
        ...(repo?.syncMethod && { operation: repo.syncMethod }),
        ...(repo?.syncPush && { push: true }),
      }
    },
    listRepoCommands(repoId) {
      const stored = settings.getSettingParsed(commandsKey(repoId))
      // Entries that lack one of the four strings are dropped one by one, so a single malformed
      // command doesn't cost the others.
      return Array.isArray(stored) ? stored.filter(isRepoCommand) : []
    },
    setRepoCommands: (repoId, commands) => settings.setSetting(commandsKey(repoId), JSON.stringify(commands)),
  }
}

/**
 * `satisfies` rejects names that aren't in `Editable`, but doesn't notice a missing one: a new
 * member that isn't added here is silently not written.
 */
const editableMembers = [
  'name',
  'customName',
  'description',
  'addedAt',
  'lastActivityAt',
  'branchPrefix',
  'aliases',
  'trusted',
  'syncMethod',
  'syncPush',
] as const satisfies (keyof Editable)[]

/** Picks the members that a page may write. Pages send whole records as they read them. */
function pickEditable(repo: Partial<Editable>): Partial<Editable> {
  // Undefined members are dropped, so they neither replace the defaults in `addRepo` nor touch a
  // column. Null is kept, which is how a nullable member such as `customName` is cleared.
  return Object.fromEntries(
    editableMembers.filter((member) => repo[member] !== undefined).map((member) => [member, repo[member]]),
  )
}

function isRepoCommand(value: unknown): value is RepoCommand {
  return (
    isRecord(value) &&
    [value.id, value.name, value.command, value.trigger].every((member) => typeof member === 'string')
  )
}
