/** Where sessions work: repositories, their worktrees and folders. */
export interface SessionPlaces {
  repositoryRootPath(repoId: string): string | undefined
  /** The folder of a worktree; without an id, that of the repository. */
  worktreePathOf(repoId: string, worktreeId: string): string | undefined
  /** The id by which everyone knows the place. */
  normalizeWorktreeId(repoId: string, worktreeId: string, worktreePath: string): string
  isTrusted(repoId: string, worktreeId: string): boolean
  /** The folders of the task's places, without that of the session itself. */
  additionalDirectories(taskId: string, worktreePath: string): string[]
}

/** Brings a worktree up to date before an agent works in it; undefined when there is nothing to do. */
export type CatchUpWorktree = (request: CatchUpRequest) => WorktreeCatchUp | undefined

export interface CatchUpRequest {
  sessionId: string
  taskId?: string
  repoId: string
  worktreeId: string
  worktreePath: string
  fetchIntent: unknown
  note: 'before-start' | 'before-resume'
}

export interface WorktreeCatchUp {
  outcome: Promise<{ moved?: unknown }>
  abandon(): void
}
