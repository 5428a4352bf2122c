import { lstat } from 'node:fs/promises'
import { isFullSha } from '#common/git/revisions.ts'
import { commonGitDirOf, readSmallFile, resolveGitDirUris, type GitDir } from './git-dir-files.ts'

/** `branch` is the full ref name. Undefined: the files don't tell, and git must be asked. */
export type HeadState = 'detached' | { branch: string } | undefined

export const parseSymbolicRef = (text: string): string | undefined => /^ref:\s*(refs\/\S+)\s*$/.exec(text)?.[1]

/** What HEAD names, without a git run. Never fails. */
export async function readHeadState(
  worktreePath: string,
  cache: { gitDir: { get(path: string): GitDir | undefined } },
): Promise<HeadState> {
  try {
    const gitDir = cache.gitDir.get(worktreePath) ?? (await resolveGitDirUris(worktreePath))
    if (!gitDir) return undefined
    const file = `${gitDir.uri}/HEAD`
    const head = await readSmallFile(file)
    if (isFullSha(head.trim())) return (await lstat(file)).isSymbolicLink() ? undefined : 'detached'
    const branch = parseSymbolicRef(head)
    // A repository that keeps its refs in tables has `refs/heads/.invalid` here.
    if (!branch || branch.includes('/.')) return undefined
    const loose = await readSmallFile(`${commonGitDirOf(gitDir)}/${branch}`).catch(() => '')
    return loose.startsWith('ref:') ? undefined : { branch }
  } catch {
    return undefined
  }
}
