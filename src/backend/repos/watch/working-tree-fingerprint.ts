/*
 * Condenses `git status` into a string to compare with an earlier one. Time and size are added
 * because the codes stay the same when a modified file is edited again.
 */
import { createHash } from 'node:crypto'
import { lstat } from 'node:fs/promises'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { Git } from '#backend/git/process/git.ts'

const maxFilesToStat = 2000
const statsAtOnce = 16

/** Changes when the status does, and when a file that is changed already is changed again. */
export async function readWorkingTreeFingerprint(git: Git, repoPath: string): Promise<string> {
  // With `-z`, a rename would add a second record without codes, which the slicing below would cut
  // wrongly.
  const flags = ['--porcelain', '-z', '--no-renames', '--untracked-files=all']
  const { stdout } = await git.run({ cwd: repoPath, priority: 'background' }, 'status', ...flags)
  const entries = stdout
    .split('\0')
    .filter(Boolean)
    .map((entry) => ({ codes: entry.slice(0, 2), path: entry.slice(3) }))
    .sort((a, b) => (a.path < b.path ? -1 : 1))

  const hash = createHash('sha1')
  for (const { path, codes } of entries) hash.update(`${path}\0${codes}\n`)
  const stamp = ({ path }: { path: string }) =>
    lstat(`${repoPath}/${path}`).then(
      ({ mtimeMs, size }) => `${mtimeMs}:${size}\n`,
      () => 'missing\n',
    )
  // With 2001 entries no file is looked at, and only the list itself counts.
  for (const some of new ChunkIterator(entries.length <= maxFilesToStat ? entries : [], statsAtOnce)) {
    hash.update((await Promise.all(some.map(stamp))).join(''))
  }
  return `${entries.length}:${hash.digest('hex')}`
}
