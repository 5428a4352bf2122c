import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { GitCommandError } from '../errors/git-command-error.ts'

/** Makes the reader of a cheap fingerprint of a worktree's index; git replaces that file whenever it changes it. */
export function createIndexStamp({
  resolveGitDir,
}: {
  resolveGitDir: (worktreePath: string) => Promise<string | undefined>
}) {
  return async (worktreePath: string): Promise<string> => {
    const gitDir = await resolveGitDir(worktreePath)
    if (!gitDir) throw new GitCommandError('NOT_A_REPO', 'Not a git repository')
    const index = await unlessMissing(stat(join(gitDir, 'index'), { bigint: true }))
    return index ? `${index.ino}:${index.size}:${index.mtimeNs}` : 'none'
  }
}
