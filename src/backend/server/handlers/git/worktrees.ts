/*
 * Checks the input of the worktree requests and hands them on to the git service. Requests that
 * make a worktree, or make it again, also pass their answer through `setUp`, which starts the
 * repository's commands for a new one. Another set of handlers reports the state of a pull
 * request's worktree.
 */
import { z } from 'zod'
import type { WorktreeCreateAnswer } from '#common/git/worktrees.ts'
import { findAtPath } from '#backend/repos/worktrees/worktree-entry.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { agreedLoss } from '#backend/repos/worktrees/agreed-loss.ts'

const flag = z.boolean().optional()
const createParams = z.object({
  path: id,
  branch: id,
  baseBranch: id.optional(),
  noTrack: flag,
  commitish: id.optional(),
  mode: z.enum(['adopt-or-create-existing', 'create-from-remote']).optional(),
})
const deleteOptions = z.object({ force: flag, agreed: agreedLoss.optional(), unlock: flag, taskId: id.optional() })

export function createWorktreeHandlers({
  db,
  git,
  repoCommands,
  tasks,
}: Pick<BackendServices, 'db' | 'git' | 'repoCommands' | 'tasks'>) {
  /** Begins the repository's setup commands, which go on after the answer. */
  function setUp<Answer extends WorktreeCreateAnswer>(answer: Answer, repoId: string, source: string, path?: string) {
    const repo = db.getRepos().find((known) => known.id === repoId)
    // An adopted worktree was there before, so its setup isn't repeated. The commands aren't
    // awaited, because they may take long and the answer doesn't depend on them.
    if (repo && path && !answer.adopted) void repoCommands.runCreatedWorktreeCommands(repo, source, path)
    return answer
  }

  return {
    discoverWorktrees: checked([id, id], (repoPath, repoId) => git.worktreeDiscoverOrExplain(repoPath, repoId)),
    createWorktree: checked([id, id, createParams], async (repoPath, repoId, params) => {
      // A `mode` says how to treat a branch that exists already, which is a path of its own in the
      // service.
      const answer = await (params.mode
        ? git.worktreeCreateFromBranch(repoPath, repoId, params)
        : git.worktreeCreate(repoPath, repoId, params))
      // Looks the worktree up by its place instead of comparing text, since the listed path can
      // differ from the requested one, as it does behind a link.
      return setUp(answer, repoId, repoPath, (await findAtPath(answer.worktrees, params.path))?.path)
    }),
    recreateWorktree: checked(
      [id, id, id, optional(z.object({ restore: flag }))],
      async (repoPath, repoId, worktreeId, options) => {
        // The clean-up of a task that was taken back may still be deleting it.
        const answer = await tasks.withRepoWorktreeLock(repoPath, () =>
          git.worktreeRecreate(repoPath, repoId, worktreeId, options),
        )
        // The id stays the same when a worktree is made again, so it is enough to find the entry.
        return setUp(answer, repoId, repoPath, answer.worktrees.find((entry) => entry.id === worktreeId)?.path)
      },
    ),
    deleteWorktree: checked([id, id, id, optional(deleteOptions)], git.worktreeDelete),
  } satisfies HandlerSet<'git'>
}

/**
 * A fork may come without any address, so both may be null or missing.
 */
const headRepo = z.object({ owner: id, cloneHttps: id.nullish(), cloneSsh: id.nullish() })
const launchInput = z.object({ repoPath: id, repoId: id, headBranch: id, headRepo: headRepo.nullish() })

export const createPrLaunchHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    getPrLaunchState: checked(
      [launchInput, optional(z.object({ fetch: z.enum(['cached', 'fresh']).optional() }))],
      git.getPrLaunchState,
    ),
  }) satisfies HandlerSet<'app'>
