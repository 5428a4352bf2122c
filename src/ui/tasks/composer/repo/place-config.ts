import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { launchStrategyFromParams } from '#ui/foundation/links/launch-strategy.ts'
import type { AddedFolder } from '#ui/providers/data/add-folder.ts'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'

type AddedRepository = Pick<Extract<AddedFolder, { kind: 'repo' }>, 'repo' | 'worktree'>

/** Where a task works that was given a folder: in the worktree that it is, else in a place of its own. */
export const configOfAddedRepo = (
  { repo: { id, path }, worktree }: AddedRepository,
  defaultValue: RepoStrategyValue,
): RepoConfig =>
  worktree && !worktree.isMainWorktree
    ? { repoId: id, repoPath: path, strategy: 'existing-worktree', worktreeId: worktree.id }
    : launchStrategyFromParams(id, path, defaultValue)
