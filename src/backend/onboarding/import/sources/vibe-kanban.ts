/*
 * Reads workspaces, their repositories and their agent conversations from a task tool's database
 * and joins them in memory. Ids pass through hexId before they are compared or used as map keys,
 * because stores differ in how they write them. Repositories are loaded first, since nothing can
 * be listed without one; pull requests and sessions only add to the result, and their absence
 * leaves the workspaces intact. readTurns condenses the turns of each session, readSessions
 * attaches that to the session, and toChat makes a chat of it if an agent conversation is known.
 */
import { existsSync } from 'node:fs'
import { isAbsolute, join, normalize } from 'node:path'
import { clipText } from '#common/text/clip-text.ts'
import {
  findDatabaseWith,
  listDatabaseFiles,
  readExternalDatabase,
  type ExternalDatabase,
  type StoredValue,
} from '../external-database.ts'
import {
  hasColumns,
  selectList,
  type ImportListOptions,
  type ImportSource,
  type RawImportChat,
  type RawImportWorkspace,
} from '../import-source.ts'
import { lastSegment, latestOf, storedFlag, storedId, storedText, toEpochMillis } from '../stored-values.ts'

type Report = ImportListOptions['onUnrecognized']

/**
 * Limits chat titles only; workspace titles are passed on uncut.
 */
const maxTitleLength = 80
/** The name that the tool gave repositories which it made before it knew names. */
const placeholderName = '__NEEDS_BACKFILL__'

/** An id as hexadecimal text. Newer stores keep ids as bytes, older ones as text with dashes. */
const hexId = (value: StoredValue | undefined) => storedId(value)?.replaceAll('-', '').toLowerCase() ?? null

export function createVibeKanbanSource({
  folder,
  databasePath,
}: {
  folder: string
  /**
   * When set, this path is used alone and the folder is not searched, neither to detect nor to
   * list.
   */
  databasePath: string | undefined
}): ImportSource {
  return {
    id: 'vibe-kanban',
    label: 'Vibe Kanban',
    detect: () => (databasePath ? existsSync(databasePath) : listDatabaseFiles(folder).length > 0),
    async list({ onUnrecognized } = {}) {
      const path = databasePath ?? findDatabaseWith(folder, ['workspaces', 'repos'])
      return (path && readExternalDatabase(path, (db) => readWorkspaces(db, onUnrecognized))) || []
    },
  }
}

/**
 * Lists a workspace for each of its repositories. The first one has the chats, since a conversation goes on in one task
 * only.
 */
function readWorkspaces(db: ExternalDatabase, report: Report): RawImportWorkspace[] {
  const repos = readRepos(db, report)
  const required = { workspaces: ['id'], workspace_repos: ['workspace_id', 'repo_id'] }
  // With no usable repository the read ends here, before the workspace tables are checked or
  // reported on.
  if (repos.size === 0 || !hasColumns(db, required, report)) return []
  const pullRequests = readPullRequests(db)
  const sessions = readSessions(db, report)
  // Row order matters: the first known repository of a workspace is the one that receives its
  // chats.
  const places = Map.groupBy(
    db.rows(
      `SELECT ${selectList(db.columnsOf('workspace_repos'), ['workspace_id', 'repo_id', 'target_branch'])}
      FROM workspace_repos ORDER BY rowid`,
    ),
    (row) => hexId(row.workspace_id),
  )
  const wanted = ['id', 'container_ref', 'branch', 'name', 'archived', 'created_at', 'updated_at']
  const rows = db.rows(`SELECT ${selectList(db.columnsOf('workspaces'), wanted)} FROM workspaces ORDER BY rowid`)

  return rows.flatMap((row) => {
    const [id, folder, branch] = [hexId(row.id), storedText(row.container_ref), storedText(row.branch)]
    // A workspace without a stored folder has no place to point to and is skipped.
    if (!id || !folder) return []
    // Links to unknown repositories are removed before counting, so they affect neither the
    // single-or-several choice below nor which entry is first. A workspace left with none yields
    // no entry.
    const held = (places.get(id) ?? []).flatMap(({ repo_id, target_branch }) => {
      const repo = repos.get(hexId(repo_id) ?? '')
      return repo ? [{ repo, mergeTarget: storedText(target_branch) }] : []
    })
    const own = sessions.get(id) ?? []
    // Turn times outrank the row's own times rather than competing with them: turns at 1000 and
    // 3000 with an update at 9000 give 3000. The row's times serve only when no session has a turn
    // time.
    const lastActiveAt =
      latestOf(...own.map((session) => session.lastTurnAt)) ??
      latestOf(toEpochMillis(row.updated_at), toEpochMillis(row.created_at))
    return held.map(({ repo, mergeTarget }, at) => {
      const inFolder = join(folder, repo.folderName)
      // Several repositories share one workspace id, so the repository id is added to keep keys
      // distinct, and each sits in its own subfolder. A single repository may be in a subfolder or
      // in the workspace folder itself, which is why the disk is checked for it. Notes prefer the
      // repository's own pull request over one stored for the workspace as a whole.
      return {
        key: held.length > 1 ? `${id}:${repo.id}` : id,
        repoRoot: repo.path,
        repoName: repo.displayName,
        worktreePath: held.length > 1 || existsSync(inFolder) ? inFolder : folder,
        branch,
        title: storedText(row.name) ?? branch ?? lastSegment(folder),
        notes: pullRequests.get(`${id}:${repo.id}`) ?? pullRequests.get(`${id}:`) ?? null,
        mergeTarget,
        archived: storedFlag(row.archived),
        ...(lastActiveAt !== undefined && { lastActiveAt }),
        sessions: at === 0 ? own.flatMap((session) => toChat(session, folder)) : [],
      }
    })
  })
}

interface StoredRepo {
  id: string
  path: string
  /**
   * Names the repository's subfolder inside a workspace, so it must come from the stored name or
   * path, not from the display name.
   */
  folderName: string
  displayName: string
}

function readRepos(db: ExternalDatabase, report: Report): Map<string, StoredRepo> {
  if (!hasColumns(db, { repos: ['id', 'path'] }, report)) return new Map()
  // Treats the placeholder as no name, so that the fallbacks apply: a placeholder name with path
  // /src/app gives the folder name app, which also serves as display name if that is missing too.
  const named = (value: StoredValue | undefined) => (value === placeholderName ? null : storedText(value))
  const rows = db.rows(`SELECT ${selectList(db.columnsOf('repos'), ['id', 'path', 'name', 'display_name'])} FROM repos`)
  return new Map(
    rows.flatMap((row) => {
      const [id, path] = [hexId(row.id), storedText(row.path)]
      if (!id || !path) return []
      const folderName = named(row.name) ?? lastSegment(path)
      return [[id, { id, path, folderName, displayName: named(row.display_name) ?? folderName }]]
    }),
  )
}

/** Addresses of pull requests, by workspace, a colon, and the repository where it is known. */
function readPullRequests(db: ExternalDatabase): Map<string, string> {
  // Gives an empty map if the table lacks the needed columns. When two rows share a key, the later
  // one wins.
  function read(table: string, isWanted: (type: StoredValue | undefined) => boolean) {
    const columns = db.columnsOf(table)
    if (!columns.has('workspace_id') || !columns.has('pr_url')) return new Map<string, string>()
    const rows = db.rows(
      `SELECT ${selectList(columns, ['workspace_id', 'pr_url', 'repo_id', 'merge_type'])} FROM ${table}`,
    )
    return new Map(
      rows.flatMap((row) => {
        const [workspaceId, url] = [hexId(row.workspace_id), storedText(row.pr_url)]
        // The type filter applies only where the column exists; a table without merge_type has its
        // rows accepted whatever isWanted says.
        if (!workspaceId || !url || (columns.has('merge_type') && !isWanted(row.merge_type))) return []
        // An unknown repository leaves the part after the colon empty, which is the key that
        // readWorkspaces tries second.
        return [[`${workspaceId}:${hexId(row.repo_id) ?? ''}`, url]]
      }),
    )
  }
  const own = read('pull_requests', () => true)
  // The choice is made for the whole database: a single usable row in pull_requests means merges
  // is not consulted, even for workspaces that have no entry.
  return own.size > 0 ? own : read('merges', (type) => type === 'pr')
}

interface StoredSession {
  agent: string | null
  name: string | null
  workingDir: string | null
  agentSessionId: string | null
  firstPrompt: string | null
  lastTurnAt: number | null
}

/**
 * The part of a session that is worked out from its turns; readSessions spreads it into the
 * session, or nulls if there were no turns.
 */
type Turns = Pick<StoredSession, 'agentSessionId' | 'firstPrompt' | 'lastTurnAt'>

/** Sessions by the id of their workspace. */
function readSessions(db: ExternalDatabase, report: Report): Map<string, StoredSession[]> {
  const turns = readTurns(db, report)
  const byWorkspace = new Map<string, StoredSession[]>()
  if (!hasColumns(db, { sessions: ['id', 'workspace_id'] }, report)) return byWorkspace
  const columns = db.columnsOf('sessions')
  // Sets the order in which chats appear in a workspace, with rowid settling equal creation times.
  const order = columns.has('created_at') ? 'created_at, rowid' : 'rowid'
  const wanted = ['id', 'workspace_id', 'executor', 'name', 'agent_working_dir']
  for (const row of db.rows(`SELECT ${selectList(columns, wanted)} FROM sessions ORDER BY ${order}`)) {
    const [id, workspaceId] = [hexId(row.id), hexId(row.workspace_id)]
    if (!id || !workspaceId) continue
    // The executor may carry a variant after a colon, and only the part before it names the agent:
    // 'x : y' becomes 'x'.
    byWorkspace
      .getOrInsertComputed(workspaceId, () => [])
      .push({
        agent: storedText(storedText(row.executor)?.split(':')[0]?.trim()),
        name: storedText(row.name),
        workingDir: storedText(row.agent_working_dir),
        ...(turns.get(id) ?? { agentSessionId: null, firstPrompt: null, lastTurnAt: null }),
      })
  }
  return byWorkspace
}

/**
 * Conversations by the id of their session. An agent that began anew has another conversation since, so the last one
 * counts.
 */
function readTurns(db: ExternalDatabase, report: Report): Map<string, Turns> {
  const bySession = new Map<string, Turns>()
  const required = {
    coding_agent_turns: ['execution_process_id', 'agent_session_id'],
    execution_processes: ['id', 'session_id'],
  }
  if (!hasColumns(db, required, report)) return bySession
  const columns = db.columnsOf('coding_agent_turns')
  // Turns are tied to sessions only through their process, so the join drops a turn whose process
  // is gone. They must arrive oldest first, because the loop below keeps the first prompt and the
  // last conversation id.
  const rows = db.rows(`
    SELECT p.session_id, ${selectList(columns, ['agent_session_id', 'prompt', 'created_at'], { from: 't' })}
    FROM coding_agent_turns t JOIN execution_processes p ON p.id = t.execution_process_id
    ORDER BY ${columns.has('created_at') ? 't.created_at, t.rowid' : 't.rowid'}`)
  for (const row of rows) {
    const sessionId = hexId(row.session_id)
    if (!sessionId) continue
    const before = bySession.get(sessionId)
    // Folds each turn into what came before. Turns (s1, 'Add login'), (s2, 'Go on') and (no id,
    // 'Test') end with s2 and 'Add login': a turn without an id keeps the previous one, and a
    // later prompt doesn't replace the first.
    bySession.set(sessionId, {
      agentSessionId: storedId(row.agent_session_id) ?? before?.agentSessionId ?? null,
      firstPrompt: before?.firstPrompt ?? storedText(row.prompt),
      lastTurnAt: latestOf(before?.lastTurnAt, toEpochMillis(row.created_at)) ?? null,
    })
  }
  return bySession
}

function toChat(
  { agent, name, workingDir, agentSessionId, firstPrompt }: StoredSession,
  folder: string,
): RawImportChat[] {
  // Without the agent's own id there is no conversation to refer to; the empty array lets flatMap
  // drop the session.
  if (!agentSessionId) return []
  // Trimming comes before splitting, or a prompt that starts with a blank line would give an empty
  // title.
  const title = name ?? firstPrompt?.trim().split('\n')[0] ?? null
  // A relative directory is resolved against the workspace folder, not the repository's: /w/a with
  // app gives /w/a/app. If none is stored, cwd is left out of the chat.
  const cwd = workingDir && (isAbsolute(workingDir) ? normalize(workingDir) : join(folder, workingDir))
  return [{ agent, sessionId: agentSessionId, title: title && clipText(title, maxTitleLength), ...(cwd && { cwd }) }]
}
