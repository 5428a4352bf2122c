import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

const flag = z.boolean().optional()
const createParams = z.object({
  path: id,
  branch: id,
  baseBranch: id.optional(),
  noTrack: flag,
  commitish: id.optional(),
  mode: z.enum(['adopt-or-create-existing', 'create-from-remote']).optional(),
})
const deleteOptions = z.object({ force: flag, unlock: flag, taskId: id.optional() })

export const createWorktreeHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    discoverWorktrees: checked([id, id], (repoPath, repoId) => git.worktreeDiscover(repoPath, repoId)),
    createWorktree: checked([id, id, createParams], (repoPath, repoId, params) =>
      params.mode
        ? git.worktreeCreateFromBranch(repoPath, repoId, params)
        : git.worktreeCreate(repoPath, repoId, params),
    ),
    recreateWorktree: checked([id, id, id, optional(z.object({ restore: flag }))], git.worktreeRecreate),
    deleteWorktree: checked([id, id, id, optional(deleteOptions)], git.worktreeDelete),
  }) satisfies HandlerSet<'git'>

const headRepo = z.object({ owner: id, cloneHttps: id.nullish(), cloneSsh: id.nullish() })
const launchInput = z.object({ repoPath: id, repoId: id, headBranch: id, headRepo: headRepo.nullish() })

export const createPrLaunchHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    getPrLaunchState: checked(
      [launchInput, optional(z.object({ fetch: z.enum(['cached', 'fresh']).optional() }))],
      git.getPrLaunchState,
    ),
  }) satisfies HandlerSet<'app'>
