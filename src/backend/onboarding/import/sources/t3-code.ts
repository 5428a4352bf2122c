/*
 * Turns the threads stored in a tool's local databases into workspaces, one for each folder the
 * threads ran in. For each state folder, list finds a database, and readWorkspaces works out its
 * layout, then loads projects before threads because a thread is kept only if its project was.
 * Both thread readers produce the same Thread shape, so the later steps need not know the layout.
 * addNativeChats then fills the chats arrays of those Thread objects in place, and must run before
 * toWorkspace, which copies them out and falls back to time ranges for threads still without a
 * chat.
 */
import { basename } from 'node:path'
import { recordOf, textOf } from '#common/json/read.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import {
  findDatabaseWith,
  listDatabaseFiles,
  readExternalDatabase,
  type ExternalDatabase,
} from '../external-database.ts'
import {
  hasColumns,
  selectList,
  type ChatScopeRun,
  type ImportListOptions,
  type ImportSource,
  type PathMapper,
  type RawImportChat,
  type RawImportWorkspace,
} from '../import-source.ts'
import { lastSegment, latestOf, storedId, storedObject, storedText, toEpochMillis } from '../stored-values.ts'

const newerThreads = 'orchestration_v2_projection_threads'
const olderThreads = 'projection_threads'
const olderDatabaseName = 'state.sqlite'

export function createT3CodeSource({
  stateFolders,
  mapPath,
}: {
  stateFolders: readonly string[]
  mapPath: PathMapper
}): ImportSource {
  return {
    id: 't3-code',
    label: 'T3 Code',
    // Looks only for database files and opens none, so a source can be detected here and still
    // list nothing.
    detect: () => stateFolders.some((folder) => listDatabaseFiles(folder).length > 0),
    async list({ onUnrecognized } = {}) {
      const byFolder = new Map<string, RawImportWorkspace>()
      for (const folder of stateFolders) {
        const path = findDatabaseWith(folder, [newerThreads, olderThreads])
        // The file name is only a hint for which layout to name when neither is recognized; the
        // layout actually read is chosen from the columns.
        const isOlder = path !== undefined && basename(path) === olderDatabaseName
        const found = path && readExternalDatabase(path, (db) => readWorkspaces(db, isOlder, mapPath, onUnrecognized))
        for (const workspace of found || []) {
          const key = locationKey(workspace.worktreePath)
          // State folders come in order of preference: when two databases hold the same worktree,
          // the workspace from the earlier folder stays and the later one is dropped whole, not
          // merged.
          if (!byFolder.has(key)) byFolder.set(key, workspace)
        }
      }
      return [...byFolder.values()]
    },
  }
}

/**
 * A project's folder is kept twice: root has been through mapPath and goes into the result, while
 * storedRoot stays as the tool wrote it, so that it can be compared with the equally unmapped
 * worktree paths of threads.
 */
interface Project {
  root: string
  storedRoot: string
  name: string
  archived: boolean
}

interface Thread {
  id: string
  project: Project
  title: string | null
  branch: string | null
  /** The path as the tool stored it; null for a thread in the project's root. */
  worktreePath: string | null
  archived: boolean
  /**
   * Used only for the chat scope of a thread that has no chat of its own.
   */
  provider: string | null
  createdAt: number | null
  lastActiveAt: number | undefined
  /**
   * Starts empty in both readers and is filled by addNativeChats.
   */
  chats: RawImportChat[]
}

function readWorkspaces(
  db: ExternalDatabase,
  isOlder: boolean,
  mapPath: PathMapper,
  onUnrecognized: ImportListOptions['onUnrecognized'],
): RawImportWorkspace[] {
  // Passing undefined as the reporter makes this a silent probe, so trying one layout after the
  // other raises no notice for the one that isn't there.
  const has = (table: string, ...columns: string[]) => hasColumns(db, { [table]: columns }, undefined)
  const isNewerLayout = has(newerThreads, 'thread_id', 'project_id', 'payload_json')
  // The newer layout wins when a database has both thread tables, and the older table is then not
  // read.
  const isOlderLayout = !isNewerLayout && has(olderThreads, 'thread_id', 'project_id')
  const projectColumns = { projection_projects: ['project_id', 'workspace_root'] }
  if ((!isNewerLayout && !isOlderLayout) || !hasColumns(db, projectColumns, undefined)) {
    // Runs the check again, this time with the reporter, purely for its notice. The thread table
    // is named only if neither layout matched; when just the project columns are missing, the
    // notice is confined to those.
    const threads: Record<string, string[]> = isOlder
      ? { [olderThreads]: ['thread_id', 'project_id'] }
      : { [newerThreads]: ['thread_id', 'project_id', 'payload_json'] }
    hasColumns(db, { ...projectColumns, ...(!isNewerLayout && !isOlderLayout && threads) }, onUnrecognized)
    return []
  }

  const projects = readProjects(db, mapPath)
  const threads = isNewerLayout ? readNewerThreads(db, projects) : readOlderThreads(db, projects)
  // The map holds the same Thread objects as the array, so chats pushed through it show up in the
  // groups below.
  addNativeChats(db, new Map(threads.map((thread) => [thread.id, thread])))
  // Grouping uses stored paths on both sides. A thread without a worktree path falls under its
  // project's stored root, and so joins a thread that names that root explicitly.
  const byFolder = Map.groupBy(threads, ({ project, worktreePath }) => locationKey(worktreePath ?? project.storedRoot))
  return [...byFolder.values()].flatMap((group) => toWorkspace(group, mapPath) ?? [])
}

function readProjects(db: ExternalDatabase, mapPath: PathMapper): Map<string, Project> {
  const wanted = ['project_id', 'workspace_root', 'title', 'archived_at', 'deleted_at']
  const rows = db.rows(`SELECT ${selectList(db.columnsOf('projection_projects'), wanted)} FROM projection_projects`)
  // A project is left out when it has no id, is deleted, or has a root that mapPath can't place;
  // its threads then find no project and vanish with it. A repeated id keeps the last row.
  return new Map(
    rows.flatMap((row) => {
      const [id, storedRoot] = [storedId(row.project_id), storedText(row.workspace_root)]
      const root = storedRoot && mapPath(storedRoot)
      // The strict test counts undefined as deleted, so deleted_at has to be present in the row,
      // as null, for a live project. The archived_at test below works the same way.
      if (!id || !root || row.deleted_at !== null) return []
      const name = storedText(row.title) ?? lastSegment(root)
      return [[id, { root, storedRoot, name, archived: row.archived_at !== null }]]
    }),
  )
}

function readNewerThreads(db: ExternalDatabase, projects: ReadonlyMap<string, Project>): Thread[] {
  const wanted = [
    'thread_id',
    'project_id',
    'payload_json',
    'title',
    'archived_at',
    'deleted_at',
    'default_provider',
    'created_at',
    'updated_at',
  ]
  return db.rows(`SELECT ${selectList(db.columnsOf(newerThreads), wanted)} FROM ${newerThreads}`).flatMap((row) => {
    // An unreadable project id is looked up as an empty string, which readProjects never stores as
    // a key, so the thread is dropped.
    const [id, project] = [storedId(row.thread_id), projects.get(storedId(row.project_id) ?? '')]
    // In this layout the branch, worktree path and parent are inside the JSON payload rather than
    // in columns; without a readable payload the thread still counts, as one in the project's
    // root.
    const payload = storedObject(row.payload_json)
    // A thread with a parent is the work of a helper of that one.
    if (!id || !project || row.deleted_at !== null || textOf(recordOf(payload?.lineage)?.parentThreadId)) return []
    const createdAt = toEpochMillis(row.created_at)
    return {
      id,
      project,
      title: storedText(row.title),
      branch: storedText(payload?.branch),
      worktreePath: storedText(payload?.worktreePath),
      archived: row.archived_at !== null,
      provider: storedText(row.default_provider),
      createdAt,
      lastActiveAt: latestOf(toEpochMillis(row.updated_at), createdAt),
      chats: [],
    }
  })
}

function readOlderThreads(db: ExternalDatabase, projects: ReadonlyMap<string, Project>): Thread[] {
  const sessions = 'projection_thread_sessions'
  // Providers by thread id. The session table is optional: without it the map is empty and the
  // provider comes from the thread's model selection.
  const providers = new Map(
    hasColumns(db, { [sessions]: ['thread_id', 'provider_name'] }, undefined)
      ? db
          .rows(`SELECT thread_id, provider_name FROM ${sessions}`)
          .map((row) => [storedId(row.thread_id), storedText(row.provider_name)])
      : [],
  )
  const wanted = [
    'thread_id',
    'project_id',
    'title',
    'branch',
    'worktree_path',
    'archived_at',
    'deleted_at',
    'model_selection_json',
    'created_at',
    'updated_at',
    'latest_user_message_at',
  ]
  return db.rows(`SELECT ${selectList(db.columnsOf(olderThreads), wanted)} FROM ${olderThreads}`).flatMap((row) => {
    const [id, project] = [storedId(row.thread_id), projects.get(storedId(row.project_id) ?? '')]
    if (!id || !project || row.deleted_at !== null) return []
    const selection = storedObject(row.model_selection_json)
    const createdAt = toEpochMillis(row.created_at)
    return {
      id,
      project,
      title: storedText(row.title),
      branch: storedText(row.branch),
      worktreePath: storedText(row.worktree_path),
      archived: row.archived_at !== null,
      provider: providers.get(id) ?? storedText(selection?.instanceId) ?? storedText(selection?.provider),
      createdAt,
      lastActiveAt: latestOf(toEpochMillis(row.updated_at), toEpochMillis(row.latest_user_message_at), createdAt),
      chats: [],
    }
  })
}

/**
 * Collects conversation ids from two tables, each skipped if its columns are missing. Both go
 * through add, so a conversation recorded in both under the same agent appears once.
 */
function addNativeChats(db: ExternalDatabase, threads: ReadonlyMap<string, Thread>): void {
  const add = (thread: Thread | undefined, agent: string | null, sessionId: string | null) => {
    if (!thread || !sessionId) return
    // The agent is part of the identity: the same session id under another agent, or under null,
    // is kept as a second chat.
    if (thread.chats.some((chat) => chat.agent === agent && chat.sessionId === sessionId)) return
    thread.chats.push({ agent, sessionId, title: thread.title })
  }
  const natives = 'orchestration_v2_projection_provider_threads'
  const nativeColumns = db.columnsOf(natives)
  if (nativeColumns.has('thread_id') && nativeColumns.has('payload_json')) {
    const wanted = ['thread_id', 'provider', 'payload_json', 'owner_node_id']
    for (const row of db.rows(`SELECT ${selectList(nativeColumns, wanted)} FROM ${natives}`)) {
      const native = recordOf(storedObject(row.payload_json)?.nativeThreadRef)
      // A node's conversation is a helper's.
      if (!native || row.owner_node_id !== null) continue
      // The driver in the reference outranks the provider column, which only fills in for it.
      const agent = storedText(native.driver) ?? storedText(row.provider)
      add(threads.get(storedId(row.thread_id) ?? ''), agent, storedId(native.nativeId))
    }
  }
  const runtimes = 'provider_session_runtime'
  const runtimeColumns = db.columnsOf(runtimes)
  if (!runtimeColumns.has('thread_id') || !runtimeColumns.has('resume_cursor_json')) return
  const wanted = ['thread_id', 'provider_name', 'resume_cursor_json']
  for (const row of db.rows(`SELECT ${selectList(runtimeColumns, wanted)} FROM ${runtimes}`)) {
    const thread = threads.get(storedId(row.thread_id) ?? '')
    const cursor = storedObject(row.resume_cursor_json)
    const ownId = storedId(cursor?.threadId)
    // Takes resume, then sessionId, then threadId. A threadId equal to the tool's own thread id
    // names no agent conversation and is ignored: for thread t1, a cursor with only threadId t1
    // adds nothing, while one with threadId x9 adds x9.
    const sessionId = storedId(cursor?.resume) ?? storedId(cursor?.sessionId) ?? (ownId === thread?.id ? null : ownId)
    add(thread, storedText(row.provider_name), sessionId)
  }
}

/** Makes one workspace of all threads in the same folder; nothing when that can't be reached. */
function toWorkspace(group: readonly Thread[], mapPath: PathMapper): RawImportWorkspace | undefined {
  // Groups from Map.groupBy have at least one member. The first thread's project supplies the
  // repository, even if others in the folder belong to another project.
  const { project, worktreePath } = group[0]!
  const isRoot = !worktreePath || locationKey(worktreePath) === locationKey(project.storedRoot)
  // A root was mapped when projects were read; another worktree is mapped only here, and an
  // unreachable one drops the whole group.
  const folder = isRoot ? project.root : mapPath(worktreePath)
  if (!folder) return undefined

  // toSorted copies, leaving the group as it was. A thread without a creation time counts as 0 and
  // sorts first.
  const oldestFirst = group.toSorted((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))
  const latest = group.toSorted((a, b) => (b.lastActiveAt ?? 0) - (a.lastActiveAt ?? 0))[0]!
  // A lone thread gives the workspace its title, even in the root. With several, a root takes the
  // project name and a worktree the oldest title present: null, 'Fix login', 'Add tests' gives
  // 'Fix login'.
  const ownTitle = group.length === 1 ? latest.title : null
  const worktreeTitle = oldestFirst.find(({ title }) => title)?.title ?? latest.branch ?? lastSegment(folder)
  // Describes by agent, folder and time the threads whose conversation id is unknown. Created at
  // 1000 and last active at 5000 gives since 1000 and until 5000; without a provider or creation
  // time there is no run.
  const runs = oldestFirst.flatMap(({ chats, provider, createdAt: since, lastActiveAt: until }): ChatScopeRun[] =>
    chats.length === 0 && provider && since
      ? [{ agents: [provider], since, ...(until && { until }), folders: [folder] }]
      : [],
  )
  // One unarchived thread keeps the workspace open, unless the project itself is archived.
  return {
    key: folder,
    repoRoot: project.root,
    repoName: project.name,
    worktreePath: folder,
    branch: latest.branch,
    title: ownTitle ?? (isRoot ? project.name : worktreeTitle),
    notes: null,
    mergeTarget: null,
    archived: project.archived || group.every(({ archived }) => archived),
    ...(latest.lastActiveAt !== undefined && { lastActiveAt: latest.lastActiveAt }),
    sessions: oldestFirst.flatMap(({ chats }) => chats),
    chatScope: { runs },
  }
}
