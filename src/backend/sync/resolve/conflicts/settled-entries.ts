import { posix } from 'node:path'
import { pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import type { UnmergedEntry } from '#backend/repos/facade/sync-ports.ts'
import type { ConflictContext, ConflictGitPort, FileResolution } from './conflict.ts'

/** `removed`: the name before a rename that isn't decided. `mechanical`: git merged the content itself. */
export interface SettledEntry {
  kind: 'removed' | 'mechanical'
}

export function settledEntryResolution(
  path: string,
  { kind }: SettledEntry,
  keepForDecision: boolean,
): FileResolution | undefined {
  const common = { filePath: path, content: '', confidence: 1, chunks: [] }
  if (kind === 'removed') {
    const description = `Undecided rename: both sides removed ${path}; the surviving name is unresolved.`
    return { ...common, strategy: 'deleted', description }
  }
  if (keepForDecision) return undefined
  const description = 'Git settled this path itself; its working-tree content is staged unchanged.'
  return { ...common, strategy: 'mechanical', description }
}

/**
 * Files that no side has under their name: git moved them along with a folder that the other side renamed, and only asks
 * whether that is right. A file that was in the way of a folder has got a name with a tilde, which nobody wants to keep.
 */
export async function findMovedAlong(
  entries: readonly UnmergedEntry[],
  { refs }: Pick<ConflictContext, 'refs'>,
  { git, signal }: { git: ConflictGitPort; signal: AbortSignal | undefined },
): Promise<ReadonlySet<string>> {
  const kinds = ['both-modified', 'added-by-us', 'added-by-them']
  const moved = new Set(
    entries
      .filter(({ path, reason }) => kinds.includes(reason) && !posix.basename(path).includes('~'))
      .map(({ path }) => path),
  )
  if (!refs) return new Set()
  for (const side of [refs.ours, refs.theirs])
    for (const paths of pathspecBatches([...moved])) {
      const list = ['ls-tree', '-r', '-z', '--name-only', '--full-tree', side, '--', ...paths]
      for (const path of (await git.exec(list, { signal })).split('\0')) moved.delete(path)
    }
  return moved
}
