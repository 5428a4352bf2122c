import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'

/**
 * Whether some worktree has stopped in the middle of rebasing the branch. Its HEAD is detached then, so the list of
 * worktrees doesn't show that it will write the branch.
 */
export async function findPausedRebaseOf(commonDir: string, branch: string): Promise<boolean> {
  const linked = (await unlessMissing(readdir(join(commonDir, 'worktrees')))) ?? []
  const gitDirs = [commonDir, ...linked.map((name) => join(commonDir, 'worktrees', name))]
  const names = await Promise.all(
    gitDirs.flatMap((gitDir) =>
      ['rebase-merge', 'rebase-apply'].map((folder) =>
        readOutsideText(join(gitDir, folder, 'head-name')).catch(() => undefined),
      ),
    ),
  )
  return names.some((name) => name?.trim() === headsPrefix + branch)
}
