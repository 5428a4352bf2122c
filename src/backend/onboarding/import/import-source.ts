import type { ExternalDatabase } from './external-database.ts'

/** A chat as the other tool recorded it. */
export interface RawImportChat {
  /** The name that the other tool gives the agent program. */
  agent: string | null
  /** The agent program's own id of the conversation. */
  sessionId: string
  title: string | null
  /** The chat's folder, where it differs from the workspace's. */
  cwd?: string
}

/** When and where an agent program ran, for tools that don't name the chats themselves. Times are milliseconds. */
export interface ChatScopeRun {
  agents: readonly string[]
  since: number
  until?: number
  folders: readonly string[]
}

export interface RawImportWorkspace {
  /** Unique within the source. */
  key: string
  repoRoot: string
  repoName: string
  worktreePath: string
  branch: string | null
  title: string
  notes: string | null
  mergeTarget: string | null
  archived: boolean
  /** Milliseconds. */
  lastActiveAt?: number
  sessions: readonly RawImportChat[]
  chatScope?: { runs: readonly ChatScopeRun[] }
}

export interface ImportListOptions {
  /** Called for each piece of data that the reader can't understand and therefore passes over. */
  onUnrecognized?: (reason: string) => void
}

/** Reads the data of one other agent tool on this machine. It never writes there. */
export interface ImportSource {
  id: string
  label: string
  /** Whether the tool's data is here. Cheap, and never fails. */
  detect(): boolean
  /** Fails only for a database that is in use or can't be read. */
  list(options?: ImportListOptions): Promise<RawImportWorkspace[]>
}

/** What a source asks of git. Each call may fail, for a folder that is gone or not trusted. */
export interface SourceGit {
  currentBranch(folder: string): Promise<string | null>
  resolveRepoRoot(folder: string): Promise<string | undefined>
  resolveWorktreeRoot(folder: string): Promise<string | undefined>
}

/** Answers where a path that the tool stored is found on this side; null when it can't be reached. */
export type PathMapper = (path: string) => string | null

/** The wanted columns in a list for SELECT; those that the table lacks come as NULL. `from` is the table's name there. */
export function selectList(
  columns: ReadonlySet<string>,
  wanted: readonly string[],
  { from, prefix = '' }: { from?: string; prefix?: string } = {},
): string {
  const place = from ? `${from}.` : ''
  return wanted.map((name) => `${columns.has(name) ? `${place}"${name}"` : 'NULL'} AS "${prefix}${name}"`).join(', ')
}

/** Whether the tables have all columns that a reader can't do without. What is missing is reported. */
export function hasColumns(
  db: ExternalDatabase,
  required: Readonly<Record<string, readonly string[]>>,
  onUnrecognized: ImportListOptions['onUnrecognized'],
): boolean {
  const missing = Object.entries(required).flatMap(([table, columns]) => {
    const found = db.columnsOf(table)
    if (found.size === 0) return [`table ${table}`]
    return columns.filter((column) => !found.has(column)).map((column) => `column ${table}.${column}`)
  })
  if (missing.length > 0) onUnrecognized?.(`missing ${missing.join(', ')}`)
  return missing.length === 0
}
