import { readdir } from 'node:fs/promises'
import { devNull } from 'node:os'
import { copyIndex } from '#backend/git/process/copy-index.ts'
import type { RunGit } from './ref-moves.ts'

const plain = ['-c', 'core.splitIndex=false', '-c', `core.hooksPath=${devNull}`]

/** Copies the index of a git folder. Of a split one, the other half lies beside the original, and is brought in. */
export async function copyWholeIndex(git: RunGit, gitDir: string, to: string): Promise<void> {
  await copyIndex(`${gitDir}/index`, to)
  if ((await readdir(gitDir)).some((name) => name.startsWith('sharedindex.')))
    await git([...plain, 'update-index', '--force-write-index'], { env: { GIT_INDEX_FILE: to } })
}
