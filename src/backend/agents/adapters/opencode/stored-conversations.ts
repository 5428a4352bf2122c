/*
 * Finds OpenCode's stored conversations in the databases of one or more accounts, and decides
 * whether one may be resumed. Listings go from accounts to database paths to session rows, and
 * turn each row into an entry that names its database as the source. That source comes back on a
 * resume, where `checkResume` compares it with the database that the installed version would use.
 * Lookups keep `unknown` apart from `absent`, so a failed read isn't reported as a missing
 * conversation.
 */
import { basename, resolve } from 'node:path'
import { isRecord, textOf } from '#common/json/read.ts'
import type { ResumeSource } from '#common/session/record.ts'
import { LaunchConversationMissingError, LaunchRuntimeUnsupportedError } from '#backend/agents/launch/launch-errors.ts'
import type { Environment } from '../agent-adapter.ts'
import type { ConversationStore, StoredConversation } from '../members/history.ts'
import { folderForms, mostRecent, storedTitleOf } from '../shared/stored-files.ts'
import { databasePaths, openCodeId as adapterId, runtimeDatabase } from './home.ts'
import { listFolderSessions, listRecentSessions, lookUpSession, type SessionRow } from './session-rows.ts'

const currentFamily = 'opencode'
/** A family of sources that name a database, but not the format in which it holds the conversation. */
const otherFamily = 'opencode-legacy'

const sourceOf = (store: string): ResumeSource => ({ version: 1, store, family: currentFamily })

/** What a session is called until OpenCode has named it. */
const placeholderTitle = /^(New|Child) session - \d{4}-\d\d-\d\dT/

/**
 * A placeholder such as `New session - 2026-01-01T00:00:00Z` becomes null, so that it isn't shown
 * as a title.
 */
const entryOf = ({ id, title, time_updated, directory }: SessionRow, accountId: string | null) => ({
  adapterId,
  sessionId: id,
  title: placeholderTitle.test(title ?? '') ? null : storedTitleOf(title),
  lastActiveAt: time_updated,
  cwd: directory,
  accountId,
})

const resumableEntryOf = (row: SessionRow, path: string, accountId: string | null): StoredConversation => ({
  ...entryOf(row, accountId),
  resumeSource: sourceOf(path),
  sourceLabel: basename(path),
})

/** The paths of the databases, each with the first account that uses it. */
function databasesOf(stores: readonly ConversationStore[]): [path: string, accountId: string | null][] {
  // A map keeps the order in which paths were added, so databases are searched in the order of the
  // accounts. The first account to name a path keeps it.
  const owners = new Map<string, string | null>()
  for (const { env, accountId } of stores) {
    for (const path of databasePaths(env)) if (!owners.has(path)) owners.set(path, accountId)
  }
  return [...owners]
}

export async function listExternalSessions(cwd: string, stores: readonly ConversationStore[]) {
  return databasesOf(stores).flatMap(([path, accountId]) =>
    listFolderSessions(path, folderForms(cwd)).map((row) => resumableEntryOf(row, path, accountId)),
  )
}

export async function listExternalSessionsShallow(
  stores: readonly ConversationStore[],
  limits: { sinceMs: number; cap: number },
) {
  // Grouping by account first means that a database shared by two accounts is listed for both,
  // whereas `listExternalSessions` gives it to the first alone.
  const entries = [...Map.groupBy(stores, ({ accountId }) => accountId).values()].flatMap((ofAccount) =>
    databasesOf(ofAccount).flatMap(([filePath, accountId]) => {
      // With a cap of 5, up to 10 rows are read from each database. `mostRecent` then applies the
      // limits to the merged entries.
      const rows = listRecentSessions(filePath, limits.sinceMs, 2 * limits.cap)
      return rows.map((row) => ({ ...entryOf(row, accountId), filePath }))
    }),
  )
  return mostRecent(entries, limits)
}

export async function findExternalSession(sessionId: string, stores: readonly ConversationStore[]) {
  for (const [path, accountId] of databasesOf(stores)) {
    const found = lookUpSession(path, sessionId)
    // An archived session or a sub-agent's does not end the search: the next database is still
    // asked.
    if (found.status === 'found' && found.value.parent_id === null && found.value.time_archived === null) {
      return resumableEntryOf(found.value, path, accountId)
    }
  }
  return undefined
}

export function locateSession(sessionId: string, env: Environment, source?: ResumeSource): string | undefined {
  // A source comes from a page or an old record: only a database of the account is opened.
  const paths = databasePaths(env).filter((path) => !source || path === resolve(source.store))
  // A database that cannot answer reliably is passed over like one without the session. Use
  // `probeSession` where that difference matters.
  return paths.find((path) => lookUpSession(path, sessionId).status === 'found')
}

export function probeSession(sessionId: string, env: Environment): 'present' | 'absent' | 'unknown' {
  const answers = databasePaths(env).map((path) => lookUpSession(path, sessionId).status)
  // One database that has the session settles it. Absence is certain only when no answer was
  // `unknown`, as the session might be in the database that could not be read.
  return answers.includes('found') ? 'present' : answers.includes('unknown') ? 'unknown' : 'absent'
}

/** The source to resume with. Fails with a sentence for the user when OpenCode could not continue the conversation. */
export function checkResume(resume: {
  sessionId: string
  cwd: string
  env: Environment
  source?: unknown
  cliVersion: string | null
}): ResumeSource {
  const path = runtimeDatabase(resume.env, resume.cliVersion)
  // The source is checked before the session is looked up, so a wrong source is reported as such
  // and not as a missing conversation.
  const isSelected = checkSource(resume.source, path)
  // The runtime's database may be undetermined or not among those of the account. Then it is not
  // opened, and the session counts as absent.
  const exists = path !== undefined && databasePaths(resume.env).includes(path)
  const found = exists ? lookUpSession(path, resume.sessionId) : ({ status: 'absent' } as const)
  if (found.status === 'unknown') {
    throw new Error("Unable to read OpenCode's saved conversations reliably. Try resuming again.")
  }
  // Someone who selected a source is told about that source; otherwise the message names the
  // database or workspace that was searched.
  const missing = (message: string) =>
    new LaunchConversationMissingError(isSelected ? 'OpenCode session was not found in the selected source' : message)
  if (found.status !== 'found') throw missing('OpenCode session was not found in the runtime database')
  const { directory, time_archived, parent_id } = found.value
  // Folders are compared before the archive and parent marks, so an archived session of another
  // folder is reported as missing from this workspace.
  if (!folderForms(resume.cwd).includes(resolve(directory)))
    throw missing('OpenCode session was not found in the selected workspace')
  if (time_archived !== null) throw new LaunchConversationMissingError('OpenCode session is archived')
  if (parent_id !== null) {
    throw new LaunchConversationMissingError('OpenCode subagent sessions cannot be resumed directly')
  }
  // The path is defined here: `found` has a row only if `exists` was true. The result names the
  // current family, even if an older one was given.
  return sourceOf(path!)
}

/** Whether a source was chosen that says where the conversation is. */
function checkSource(source: unknown, runtimePath: string | undefined): boolean {
  if (source === undefined) return false
  const store = isRecord(source) && textOf(source.family) && textOf(source.store)
  // Family and store must be texts that are not empty. The version has to be 1, except for the
  // other family, which is accepted with any version.
  if (!store || (source.version !== 1 && source.family !== otherFamily))
    throw new Error('Invalid OpenCode resume source')
  if (source.family !== currentFamily && source.family !== otherFamily) {
    throw new LaunchRuntimeUnsupportedError('OpenCode resume source does not match the installed version')
  }
  // The stored path is made absolute before it is compared. When the runtime's database is
  // undetermined, any given source fails here.
  if (resolve(store) !== runtimePath) {
    throw new Error('OpenCode resume source does not match this runtime database; select a matching database/runtime')
  }
  // For the other family this is false, so `checkResume` words a missing session as if no source
  // had been selected.
  return source.family === currentFamily
}
