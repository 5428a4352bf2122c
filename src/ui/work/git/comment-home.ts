/** Finds out where a comment on lines belongs, and which worktrees it can be about. */

/** What holds the quoted lines. */
export interface CommentContainer {
  kind: 'worktree' | (string & {})
  root: string
  /** The path of the lines' file, relative to `root`. */
  relPath: string
  branch?: string
}

export interface CommentLocation {
  /** Missing for a file outside of all folders that Orvane knows. */
  container?: CommentContainer
  path: string
}

/** The session from whose conversation the lines were opened. */
export interface CommentOrigin {
  sessionId: string
  taskId: string
  worktreeId?: string
}

/** A worktree of the task. */
export interface BoundWorktree {
  resourceId: string
  worktreeId: string
  repoPath: string
  branch: string
  repoLabel: string
}

export type CommentHome =
  /** The comment belongs to no task, so no conversation could get it. */
  | { kind: 'no-conversation' }
  | {
      kind: 'home'
      storeKey: string
      path: string
      taskId: string
      worktreeId: string
      /** The worktree's folder; missing for other files. */
      root?: string
      originSessionId?: string
    }

interface WorktreeBinding {
  resourceId: string
  worktreeId: string
}

/** Begins the placeholder ids of a folder that is no worktree of the task. */
const unboundPrefix = 'unbound:'
export const isPlaceholderId = (id: string) => id.startsWith(unboundPrefix)

function bindingOf({ root }: CommentContainer, bound: readonly BoundWorktree[]): WorktreeBinding {
  const path = normalizePath(root)
  const unbound = `${unboundPrefix}${path}`
  return bound.find(({ repoPath }) => normalizePath(repoPath) === path) ?? { resourceId: unbound, worktreeId: unbound }
}

const normalizePath = (path: string) => path.replaceAll('\\', '/').replace(/(?<=.)\/+$/, '')

const taskWorktreeKey = (taskId: string, worktreeId: string) => `${taskId}:${worktreeId}`

export function commentHome(
  { container, path }: CommentLocation,
  taskId: string,
  origin: CommentOrigin | undefined,
  bound: readonly BoundWorktree[],
): CommentHome {
  const originSession = origin && { originSessionId: origin.sessionId }
  if (container?.kind !== 'worktree') {
    if (!origin) return { kind: 'no-conversation' }
    const { worktreeId = '' } = origin
    const storeKey = taskWorktreeKey(origin.taskId, worktreeId)
    return { kind: 'home', storeKey, path, taskId: origin.taskId, worktreeId, ...originSession }
  }
  const { resourceId, worktreeId } = bindingOf(container, bound)
  const isBound = !isPlaceholderId(resourceId)
  if (!isBound && !origin) return { kind: 'no-conversation' }
  return {
    kind: 'home',
    storeKey: resourceId,
    path: container.relPath,
    taskId: isBound ? taskId : origin!.taskId,
    worktreeId,
    root: container.root,
    ...originSession,
  }
}

/** Which worktree a comment is about, and which others it can be moved to. @uncalled */
export function commentWorktreeChoices(
  container: CommentContainer,
  bound: readonly BoundWorktree[],
  labelOf: (container: CommentContainer) => string,
): { chosen: BoundWorktree; choices: readonly BoundWorktree[] } {
  const binding = bindingOf(container, bound)
  const known = bound.find(({ resourceId }) => resourceId === binding.resourceId)
  if (known) return { chosen: known, choices: bound }
  const { root: repoPath, branch = lastPart(container.root) } = container
  const { resourceId, worktreeId } = binding
  const chosen = { resourceId, worktreeId, repoPath, branch, repoLabel: labelOf(container) }
  return { chosen, choices: [chosen] }
}

/** The last part of a path. Worktrees' folders are named after their branches, so it stands for the branch. */
const lastPart = (path: string) => normalizePath(path).split('/').at(-1) ?? ''
