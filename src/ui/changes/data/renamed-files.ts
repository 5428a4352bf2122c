import type { DiffSummaryFile } from '#common/git/diffs.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { movedWorktrees } from './moved-worktrees.ts'

/** What files of a worktree are called now, by every path that they had, and untracked ones by their `fileId` too. */
export type RenamedFiles = ReadonlyMap<string, string>

const none: RenamedFiles = new Map()

/**
 * The renamed files of each worktree, by its path. Git tells the committed name and the last one, and the person may
 * have written in between.
 */
export const renamedFiles = createPageValue<ReadonlyMap<string, RenamedFiles>>(new Map())

export const renamedFilesOf = (worktreePath: string): RenamedFiles => renamedFiles.read().get(worktreePath) ?? none

export function setRenamedFiles(worktreePath: string, renamed: RenamedFiles): void {
  if (renamedFilesOf(worktreePath) !== renamed)
    renamedFiles.set(new Map(renamedFiles.read()).set(worktreePath, renamed))
}

movedWorktrees.add(({ former, now }) => setRenamedFiles(now.path, renamedFilesOf(former.path)))

/** Adds what the changes on the disk tell. The same map when that is nothing new. */
export function followRenames(
  known: RenamedFiles,
  changed: readonly Pick<DiffSummaryFile, 'path' | 'oldPath' | 'fileId'>[],
): RenamedFiles {
  const listed = new Set(changed.map(({ path }) => path))
  const renamed = new Map([...known].filter(([path]) => !listed.has(path)))
  for (const { path, oldPath: committed, fileId } of changed) {
    const oldPath = committed ?? (fileId && known.get(fileId))
    if (fileId) renamed.set(fileId, path)
    if (oldPath === undefined || oldPath === path || listed.has(oldPath)) continue
    const last = renamed.get(oldPath) ?? oldPath
    renamed.set(oldPath, path)
    if (last === path || listed.has(last)) continue
    renamed.set(last, path)
    for (const [name, now] of renamed) if (now === last) renamed.set(name, path)
  }
  const isSame = renamed.size === known.size && renamed.entries().every(([path, now]) => known.get(path) === now)
  return isSame ? known : renamed
}
