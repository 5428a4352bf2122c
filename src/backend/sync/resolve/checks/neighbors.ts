import { posix } from 'node:path'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ConflictGitPort } from '../conflicts/conflict.ts'
import { grammarOf } from '../source/grammars.ts'

const maxNeighbors = 100

/** Files that name a conflicting file, and so may use what it defines. */
export async function findNeighbors(
  git: ConflictGitPort,
  files: readonly string[],
  signal: AbortSignal | undefined,
): Promise<string[]> {
  const modules = new Set(
    files
      .filter((file) => grammarOf(file)?.names)
      .map((file) => {
        const { name, dir } = posix.parse(file)
        // A file of one of these names stands for its folder.
        return name === 'index' || name === '__init__' ? posix.basename(dir) : name
      })
      .filter(Boolean),
  )
  if (modules.size === 0) return []
  const patterns = [...modules].flatMap((name) => ['-e', name])
  const endings = ['js', 'jsx', 'mjs', 'cjs', 'ts', 'tsx', 'mts', 'cts', 'py'].map((ending) => `*.${ending}`)
  const args = ['grep', '-l', '-z', '-I', '--word-regexp', '--fixed-strings', ...patterns, '--', ...endings]
  const found = await git.exec(args, { signal }).catch((err: unknown) => {
    if (isCancellation(err) || signal?.aborted) throw err
    // Git answers 1 when nothing matches.
    return ''
  })
  return found.split('\0').filter(Boolean).slice(0, maxNeighbors)
}
