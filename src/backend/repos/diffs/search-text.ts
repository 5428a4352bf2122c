/*
 * Builds the one text that a search in a comparison runs over. The diff is streamed from git while
 * untracked files are rendered in batches, and both add to one shared length. Whichever part
 * crosses the limit ends its own reader, and the other stops at its next part.
 */
import { realpath } from 'node:fs/promises'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { uncommittedRevision } from '#common/git/revisions.ts'
import type { GitLibrary } from '../library/git-library.ts'
import { maxFileDiffLength } from './changed-files.ts'
import type { Comparison } from './comparison.ts'
import { readUntrackedFileText, untrackedFileDiff } from './untracked-files.ts'

export const untrackedConcurrency = 16
const maxSearchTextLength = 32 * 1024 * 1024

/** The diff, and the untracked files as new ones. Undefined when that is too large, which is known before all is read. */
export async function readSearchText(
  lib: GitLibrary,
  repoPath: string,
  { from, rev }: Comparison,
  context: number,
  listUntracked: () => Promise<readonly string[]>,
): Promise<string | undefined> {
  let length = 0
  // Adds the length even when the text no longer fits. The sum then stays above the limit, which
  // is how the check at the end learns that a reader stopped early.
  const fits = (text: string) => (length += text.length) <= maxSearchTextLength
  const isWorkingTree = rev === uncommittedRevision

  async function readDiff() {
    const { git } = lib.provider
    // Without a second revision git compares `from` with the working tree.
    const args = ['diff', `-U${context}`, '--no-ext-diff', '-M', from, ...(isWorkingTree ? [] : [rev]), '--']
    let text = ''
    // The variable would override the context.
    const options = { cwd: repoPath, configs: await git.getDiffReadConfigs(), env: { GIT_DIFF_OPTS: '' } }
    for await (const part of git.stream(options, ...args)) {
      if (!fits(part)) break
      text += part
    }
    return text
  }

  async function renderUntracked() {
    const root = await realpath(repoPath)
    const render = async (path: string) => {
      const file = await readUntrackedFileText(root, path, maxFileDiffLength)
      return (file && untrackedFileDiff(path, file.text, file.link)) ?? ''
    }
    let text = ''
    // One batch at a time, so at most 16 files are read in vain once the limit is passed.
    for (const paths of new ChunkIterator([...(await listUntracked())], untrackedConcurrency)) {
      const part = (await Promise.all(paths.map(render))).join('')
      if (!fits(part)) break
      text += part
    }
    return text
  }

  const [diff, untracked] = await Promise.all([readDiff(), isWorkingTree ? renderUntracked() : ''])
  if (length > maxSearchTextLength) return undefined
  // Without a line break between them, the first untracked header would become part of the diff's
  // last line.
  return diff && untracked && !diff.endsWith('\n') ? `${diff}\n${untracked}` : diff + untracked
}
