/*
 * Turns the workspaces stored in a Conductor database into raw import entries. Listing opens one
 * database, either the given path or one in the folder that holds both the workspaces and repos
 * tables, and reads everything inside that one callback. Sessions are grouped by workspace id
 * first, and each joined workspace row then picks up its group, so chats of a skipped workspace
 * are dropped with it. Rows without a key, a repository root or a place on disk are left out
 * without a report.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import {
  listDatabaseFiles,
  findDatabaseWith,
  readExternalDatabase,
  type ExternalDatabase,
} from '../external-database.ts'
import {
  hasColumns,
  selectList,
  type ImportListOptions,
  type ImportSource,
  type RawImportChat,
  type RawImportWorkspace,
} from '../import-source.ts'
import {
  isFolderName,
  lastSegment,
  latestOf,
  storedFlag,
  storedId,
  storedText,
  toEpochMillis,
} from '../stored-values.ts'

const defaultAgent = 'claude'
/**
 * The pattern covers the whole trimmed title, so "Untitled" counts as a placeholder while
 * "Untitled invoice" stays a real title.
 */
const isDefaultTitle = (title: string) => /^(?:new chat|untitled)$/i.test(title.trim())

/**
 * These columns are optional. One that the table lacks still has to read as null, because the
 * checks further down compare with null and never ask first whether the column was there.
 */
const workspaceColumns = [
  'id',
  'local_id',
  'hosting_server_url',
  'workspace_path',
  'directory_name',
  'secondary_directory_name',
  'state',
  'archived',
  'branch',
  'workspace_name',
  'pr_title',
  'notes',
  'intended_target_branch',
]

/** `databasePath` names one file; otherwise the folder's database is looked for. */
export function createConductorSource({
  folder,
  workspacesBase,
  databasePath,
}: {
  folder: string
  workspacesBase: string
  databasePath: string | undefined
}): ImportSource {
  return {
    id: 'conductor',
    label: 'Conductor',
    // A given path only has to exist here. Whether it holds the right tables shows when it is
    // listed, so a detected source can still give an empty list.
    detect: () => (databasePath ? existsSync(databasePath) : listDatabaseFiles(folder).length > 0),
    async list(options = {}) {
      const path = databasePath ?? findDatabaseWith(folder, ['workspaces', 'repos'])
      return (path && readExternalDatabase(path, (db) => readWorkspaces(db, workspacesBase, options))) || []
    },
  }
}

interface WorkspaceSessions {
  chats: RawImportChat[]
  lastActiveAt: number | undefined
}

function readWorkspaces(
  db: ExternalDatabase,
  baseFolder: string,
  { onUnrecognized }: ImportListOptions,
): RawImportWorkspace[] {
  // The query joins on these columns, so a store without them is reported and given up before any
  // SQL names them.
  const required = { workspaces: ['repository_id'], repos: ['id', 'root_path'] }
  if (!hasColumns(db, required, onUnrecognized)) return []
  const sessions = readSessions(db, onUnrecognized)
  const columns = db.columnsOf('workspaces')
  const rows = db.rows(`
    SELECT ${selectList(columns, workspaceColumns, { from: 'w', prefix: 'w_' })},
      ${selectList(db.columnsOf('repos'), ['root_path', 'name', 'storage_version'], { from: 'r', prefix: 'r_' })}
    FROM workspaces w JOIN repos r ON r.id = w.repository_id`)

  return rows.flatMap((row) => {
    // Where the column local_id exists, it alone gives the key, and a row without a usable one is
    // skipped instead of falling back to id.
    const key = storedId(columns.has('local_id') ? row.w_local_id : row.w_id)
    const repoRoot = storedText(row.r_root_path)
    // A workspace with a hosting server lives there.
    if (storedText(row.w_hosting_server_url) || !key || !repoRoot) return []
    const name = storedText(row.r_name)
    const repoName = isFolderName(name) ? name : lastSegment(repoRoot)
    const directory = storedText(row.w_secondary_directory_name) ?? storedText(row.w_directory_name)
    // A stored path wins over a worked-out one. A null storage version becomes 0 through Number
    // and so ends in the last case of locateWorkspace.
    const worktreePath =
      storedText(row.w_workspace_path) ??
      locateWorkspace({ repoRoot, repoName, baseFolder, directory, storageVersion: Number(row.r_storage_version) })
    if (!worktreePath) return []

    const branch = storedText(row.w_branch)
    const titles = [row.w_workspace_name, row.w_pr_title, branch, row.w_directory_name].map(storedText)
    // Sessions refer to the workspace by its id, so the lookup uses that even where the key came
    // from local_id.
    const { chats = [], lastActiveAt } = sessions.get(storedId(row.w_id) ?? key) ?? {}
    // The state column decides alone where it exists: a row with state "ready" and archived 1 is
    // not archived. The older flag counts only in stores without that column.
    return {
      key,
      repoRoot,
      repoName,
      worktreePath,
      branch,
      title: titles.find((title) => title !== null) ?? lastSegment(worktreePath),
      notes: storedText(row.w_notes),
      mergeTarget: storedText(row.w_intended_target_branch),
      archived: columns.has('state') ? row.w_state === 'archived' : storedFlag(row.w_archived),
      ...(lastActiveAt !== undefined && { lastActiveAt }),
      sessions: chats,
    }
  })
}

/** Where a workspace is that names no path: each version of the tool's storage has its own place. */
function locateWorkspace({
  repoRoot,
  repoName,
  baseFolder,
  directory,
  storageVersion,
}: {
  repoRoot: string
  repoName: string
  baseFolder: string
  directory: string | null
  storageVersion: number
}): string | undefined {
  const isRoot = directory === '.'
  // The directory becomes a path segment, so null and names such as "../out" give no location. A
  // lone dot is let through because it stands for the root and is handled in each case below.
  if (!isRoot && !isFolderName(directory)) return undefined
  if (storageVersion === 1) return join(repoRoot, isRoot ? '.main' : directory)
  if (storageVersion === 2) return isRoot ? repoRoot : join(repoRoot, '.conductor', directory)
  return join(baseFolder, 'workspaces', repoName, directory)
}

/** Sessions by the id of their workspace. Hidden ones are read, too, since they tell when somebody worked there. */
function readSessions(
  db: ExternalDatabase,
  onUnrecognized: ImportListOptions['onUnrecognized'],
): Map<string, WorkspaceSessions> {
  const byWorkspace = new Map<string, WorkspaceSessions>()
  if (!hasColumns(db, { sessions: ['workspace_id', 'claude_session_id'] }, onUnrecognized)) return byWorkspace
  const wanted = [
    'workspace_id',
    'claude_session_id',
    'last_user_message_at',
    'updated_at',
    'is_hidden',
    'remote_archived_at',
    'agent_type',
    'title',
  ]
  for (const row of db.rows(`SELECT ${selectList(db.columnsOf('sessions'), wanted)} FROM sessions`)) {
    const workspaceId = storedId(row.workspace_id)
    if (!workspaceId) continue
    const sessions = byWorkspace.getOrInsertComputed(workspaceId, () => ({ chats: [], lastActiveAt: undefined }))
    // The time is noted before the checks below can skip the row, so a hidden session or one
    // without an id still moves lastActiveAt forward.
    const activity = [row.last_user_message_at, row.updated_at].map(toEpochMillis)
    sessions.lastActiveAt = latestOf(sessions.lastActiveAt, ...activity)

    const sessionId = storedId(row.claude_session_id)
    if (!sessionId || storedFlag(row.is_hidden) || row.remote_archived_at !== null) continue
    const title = storedText(row.title)
    // The agent name is lowered, so "CODEX" becomes "codex", and a row without one counts as the
    // default agent.
    sessions.chats.push({
      agent: storedText(row.agent_type)?.toLowerCase() ?? defaultAgent,
      sessionId,
      title: title && isDefaultTitle(title) ? null : title,
    })
  }
  return byWorkspace
}
