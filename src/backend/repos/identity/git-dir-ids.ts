import { stat } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { commonGitDirOf, resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'

/** A folder keeps it when it is moved on its disk. The time tells it from a later folder that got the same number. */
export async function readGitDirId(gitDir: string): Promise<string | undefined> {
  const facts = await unlessMissing(stat(gitDir, { bigint: true }))
  return facts && facts.birthtimeNs > 0n ? `${facts.ino} ${facts.birthtimeNs}` : undefined
}

/** Names the git directory of the repository, and then the worktree's own. */
export async function readWorktreeGitDirId(worktreePath: string): Promise<string | undefined> {
  const gitDir = await resolveGitDirUris(worktreePath).catch(() => undefined)
  const ids = gitDir ? await Promise.all([commonGitDirOf(gitDir), gitDir.uri].map(readGitDirId)) : [undefined]
  return ids.includes(undefined) ? undefined : ids.join('/')
}

/** A repository that was copied back from a backup has other directories throughout, and the same worktrees. */
export function isOtherWorktree(known: string, found: string): boolean {
  const [repository, own] = known.split('/')
  const [repositoryNow, ownNow] = found.split('/')
  return repository === repositoryNow && own !== ownNow
}
