/*
 * Exposes the git service's worktree signals as a request that takes one checked id.
 */
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

export const createWorktreeSignalHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({ worktreeSignals: checked([id], git.worktreeSignals) }) satisfies HandlerSet<'git'>
