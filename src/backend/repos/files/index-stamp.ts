import type { BigIntStats } from 'node:fs'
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
    return stampOfIndex(await unlessMissing(stat(join(gitDir, 'index'), { bigint: true })))
  }
}

export const stampOfIndex = (index: BigIntStats | undefined): string =>
  index ? `${index.ino}:${index.size}:${index.mtimeNs}` : 'none'
