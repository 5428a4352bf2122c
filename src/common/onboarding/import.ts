/** What people bring over from other agent tools, as pages and back end see it. Times are milliseconds. */

export interface ImportSourceInfo {
  id: string
  label: string
}

export interface ListedImportChat {
  /** Null: its agent program is none that Orvane runs. */
  adapterId: string | null
  /** The agent program's own id of the conversation. */
  sessionId: string
  title: string | null
  resumable: boolean
}

export type ImportWorkspaceStatus = 'ready' | 'imported' | 'missing-folder' | 'archived'

/** A folder in which the person worked with agents in another tool. */
export interface ImportWorkspace {
  /** Unique within its source. */
  key: string
  repoRoot: string
  repoName: string
  worktreePath: string
  branch: string | null
  title: string
  notes: string | null
  mergeTarget: string | null
  sessions: readonly ListedImportChat[]
  /** Null unless it is ready. */
  lastActiveAt: number | null
  status: ImportWorkspaceStatus
  /** The task that holds the workspace already. */
  importedTask?: { id: string; name: string }
}

export type ImportItemKind = 'workspace' | 'automation'

export interface ImportRequest {
  origin: 'onboarding' | 'dialog'
  sources: readonly {
    sourceId: string
    workspaceKeys: readonly string[]
    automationKeys: readonly string[]
  }[]
}

export interface ImportRunApp {
  sourceId: string
  label: string
  total: number
  done: number
  state: 'waiting' | 'running' | 'done'
}

export interface ImportFailure {
  sourceId: string
  kind: ImportItemKind
  key: string
  title: string
  message: string | null
}

/** The one current import of a back end. Every announcement carries it whole. */
export interface ImportRun {
  id: string
  /** Grows with every announcement of this run. */
  seq: number
  state: 'running' | 'stopped' | 'finished'
  stopRequested: boolean
  apps: readonly ImportRunApp[]
  /** Failures that no retry has mended. */
  failures: readonly ImportFailure[]
  skipped: number
  tasksCreated: number
  chatsResumed: number
  automationsAdded: number
  /** Retries don't count again. */
  done: number
  total: number
  startedAt: number
  finishedAt: number | null
  /** The person has seen its end: pages show it no more. */
  dismissed?: true
}

/** Answers and events overtake each other: a page keeps the later run, and of one run what was announced last. */
export function newerImportRun(known: ImportRun | null | undefined, heard: ImportRun): ImportRun {
  if (!known) return heard
  const isNewer = known.id === heard.id ? heard.seq >= known.seq : heard.startedAt >= known.startedAt
  return isNewer ? heard : known
}
