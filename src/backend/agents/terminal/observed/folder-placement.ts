/*
 * Compares real paths, so that a link doesn't hide where a folder lies.
 */
import { lstat, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, sep } from 'node:path'

export type FolderPlacement = 'root' | 'inside' | 'outside'

/** Tells where a folder lies for a worktree. A repository inside the worktree is another place. */
export function createFolderPlacement(root: string): (folder: string) => Promise<FolderPlacement> {
  const resolve = (path: string) => realpath(path).catch(() => undefined)
  const realRoot = resolve(root)

  return async (folder) => {
    const [top, real] = await Promise.all([realRoot, resolve(folder)])
    // A path that can't be resolved, such as that of a deleted folder, is compared as it is
    // written.
    if (!top || !real) return compare(root, folder)
    const placement = compare(top, real)
    if (placement !== 'inside') return placement
    for (let each = real; compare(top, each) === 'inside'; each = dirname(each)) {
      // `.git` is a file in a linked worktree, so an entry of either kind counts. The root's own
      // is not looked at.
      if (await lstat(join(each, '.git')).catch(() => false)) return 'outside'
    }
    return 'inside'
  }
}

function compare(root: string, folder: string): FolderPlacement {
  const way = relative(root, folder)
  if (way === '') return 'root'
  // Whole segments are compared: `..a` under the root is inside, `../a` is not.
  return way.split(sep)[0] === '..' || isAbsolute(way) ? 'outside' : 'inside'
}
