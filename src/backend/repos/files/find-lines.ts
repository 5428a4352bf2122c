/*
 * Tells where a range of lines from one version of a file stands in another. The old text comes
 * from the request or else from `revision`, the new one from `at`; `linesOf` splits both before
 * `followLines` matches them. The old lines have a second use: they help to recognize the file
 * under another name.
 */
import { realpath } from 'node:fs/promises'
import type { FoundLines, LinesRequest } from '#common/git/found-lines.ts'
import { uncommittedRevision } from '#common/git/revisions.ts'
import { followLines, linesOf } from '#common/reviews/follow-lines.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { validateFilePath } from './file-choice.ts'
import { readText } from './file-contents.ts'
import { findRenamedFile } from './renamed-file.ts'

const maxBytes = 2 * 1024 * 1024

/** Null where the file is gone, or has nothing to do with the one that had the lines. */
export async function findLines(
  lib: GitLibrary,
  repo: RepositoryHandle,
  { path, text, revision = uncommittedRevision, at = uncommittedRevision, startLine, endLine }: LinesRequest,
): Promise<FoundLines | null> {
  validateFilePath(path)
  const before = text ?? (await readText(lib, repo, revision, path))
  if (before === undefined) return null
  const lines = linesOf(before)
  let name = path
  let after = await readText(lib, repo, at, name)
  // Only uncommitted files are searched for another name, because the search asks git's status and
  // the disk. At a commit, a missing path ends in null.
  if (after === undefined && at === uncommittedRevision) {
    name = (await findRenamedFile(lib, await realpath(repo.path), path, { lines, maxBytes })) ?? path
    after = await readText(lib, repo, at, name)
  }
  const found = after === undefined ? undefined : followLines(lines, linesOf(after), { startLine, endLine })
  return found ? { path: name, ...found } : null
}
