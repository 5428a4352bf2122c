import { readdir } from 'node:fs/promises'
import { devNull } from 'node:os'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import { copyIndex } from '#backend/git/process/copy-index.ts'
import type { RunGit } from './ref-moves.ts'

const plain = ['-c', 'core.splitIndex=false', '-c', `core.hooksPath=${devNull}`]

/** Copies the index of a git folder. Of a split one, the other half lies beside the original, and is brought in. */
export async function copyWholeIndex(git: RunGit, gitDir: string, to: string): Promise<void> {
  await copyIndex(`${gitDir}/index`, to)
  if ((await readdir(gitDir)).some((name) => name.startsWith('sharedindex.')))
    await git([...plain, 'update-index', '--force-write-index'], { env: { GIT_INDEX_FILE: to } })
}

/** Gives an index these entries, written as `--index-info` has them, with one character for each byte. */
export async function changeEntries(git: RunGit, entries: readonly string[]): Promise<void> {
  const stdin = Buffer.from(entries.map((entry) => `${entry}\0`).join(''), 'latin1')
  await git(['update-index', '-z', '--index-info'], { stdin })
}

/** Under the lock. Our folder may be on another disk than git's: that of the files. */
export async function placeIndex(file: string, gitDir: string): Promise<void> {
  try {
    await renameWhenFree(file, `${gitDir}/index`)
  } catch (err) {
    if (codeOf(err) !== 'EXDEV') throw err
    const near = `${gitDir}/index.orvane`
    await copyIndex(file, near)
    await renameWhenFree(near, `${gitDir}/index`)
  }
}
