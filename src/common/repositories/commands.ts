/** A command line that belongs to a repository; the trigger `copy-created` runs it in every new worktree. */
export interface RepoCommand {
  id: string
  name: string
  /** May hold `{{worktree}}`, `{{source}}` (the folder it was made from), `{{repo}}` and `{{repoName}}`. */
  command: string
  trigger: string
  /** The person lets agents start it, with this very text. */
  agentsStartWithoutAsking?: boolean
}

export type RepoCommandFields = Pick<RepoCommand, 'name' | 'command'> & {
  trigger: 'copy-created' | 'manual'
  /** Takes the leave back, which is only given where an agent asks. */
  agentsStartWithoutAsking?: false | undefined
}

/** Edits, not a whole list, so that two pages don't undo each other. */
export type RepoCommandEdit =
  /** A page that edits the list names the command itself, and so knows it again once it is stored. */
  | { kind: 'add'; id?: string | undefined; command: RepoCommandFields }
  | { kind: 'update'; id: string; patch: Partial<RepoCommandFields> }
  | { kind: 'remove'; id: string }
  /** Null: to the end. */
  | { kind: 'move'; id: string; beforeId: string | null }

export interface CommandRunRequest {
  repoId: string
  commandId: string
  worktreePath: string
  worktreeId?: string
  taskId?: string | null
}

export interface StartedCommandRun {
  runId: string
  repoId: string
  worktreePath: string
  commandId: string
  name: string
  /** The command line with its placeholders filled. */
  command: string
  terminalId: string
}

export interface CommandResult extends Pick<StartedCommandRun, 'commandId' | 'name' | 'command'> {
  exitCode: number
  /** The end of its output; empty where that stayed in a terminal. */
  stdout: string
  stderr: string
  durationMs: number
  error?: string
  stopped?: true
  /** Nobody knows how it ended. */
  lost?: true
}

export interface CommandsExecutedEvent {
  repoId: string
  worktreePath: string
  invocation: 'onWorktreeCreate' | 'manual'
  results: CommandResult[]
  /** How many commands did not run, because one before them failed. */
  skipped: number
  runId?: string
  taskId?: string
}
