/*
 * Carries the decisions for a set of files into the worktree and the index. Files are handled one
 * after another: each is removed, checked out from one side, written or, if `mechanical`, left as
 * it is, and then its retired paths go. Staging comes last, in a single call.
 */
import type { ConflictGitPort, FileResolution } from './conflict.ts'

/** Writes and stages what was decided. Skipped files stay in conflict. */
export async function applyResolutionsToIndex(
  resolutions: readonly FileResolution[],
  { git, signal }: { git: ConflictGitPort; signal?: AbortSignal },
): Promise<void> {
  const decided = resolutions.filter(({ strategy }) => strategy !== 'skipped')
  if (decided.length === 0) return
  // Two files may retire the same path, or one may retire a path that another decided to delete;
  // the set keeps git from removing it twice.
  const removed = new Set<string>()
  const remove = async (path: string) => {
    if (removed.has(path)) return
    await git.removeFile(path, signal)
    removed.add(path)
  }
  for (const { filePath, strategy, chunks, content, retiredPaths = [] } of decided) {
    if (strategy === 'deleted') await remove(filePath)
    else if ((strategy === 'take-ours' || strategy === 'take-theirs') && chunks.length === 0)
      await git.checkoutFile(filePath, strategy === 'take-ours' ? 'ours' : 'theirs', signal)
    else if (strategy !== 'mechanical') await git.writeFile(filePath, content, signal)
    for (const path of retiredPaths) await remove(path)
  }
  // A path that was written above may have been retired by a later file, so the set is consulted
  // only now.
  const staged = decided.map(({ filePath }) => filePath).filter((path) => !removed.has(path))
  if (staged.length > 0) await git.stageFiles(staged, signal)
}
