/*
 * Adds up line counts and changes per folder, going from a file up through the `parent` links of
 * the tree. Sums are keyed by node id, so folders that share a row share one summary.
 */
import type { DirectoryNode, FileTree } from './build-tree.ts'
import { foldersAbove } from './path-order.ts'

export interface FolderSummary {
  /** The lines of the files below; absent when none is counted. */
  lineCounts?: { additions: number; deletions: number }
  containsChange: boolean
}

export interface SummarizedFile {
  path: string
  additions?: number | undefined
  deletions?: number | undefined
  status?: string | undefined
}

/** The innermost folder above the path that is listed on demand. */
export function findOnDemandFolder({ nodes }: FileTree, path: string): DirectoryNode | undefined {
  for (const folder of foldersAbove(path).reverse()) {
    const node = nodes.get(folder)
    if (node?.kind === 'directory' && (node.onDemand ?? node.untracked)) return node
  }
  return undefined
}

export const phaseOf = ({ onDemand, untracked }: DirectoryNode) => onDemand?.state ?? untracked?.state

/** What the folders hold. A file that a folder doesn't show yet counts toward that folder. */
export function summarizeFolders(tree: FileTree, files: readonly SummarizedFile[]): ReadonlyMap<string, FolderSummary> {
  const summaries = new Map<string, FolderSummary>()
  const seen = new Set<string>()
  for (const { path, additions, deletions, status } of files) {
    // The first entry of a path wins; a later one is dropped even if it has other counts.
    if (seen.has(path)) continue
    seen.add(path)
    const node = tree.nodes.get(path)
    if (node && node.kind !== 'file') continue
    let folder = node ? node.parent : findOnDemandFolder(tree, path)
    // A file without a node counts while its folder is unloaded, loading or failed, but not once
    // the listing has loaded without it.
    if (!folder || (!node && phaseOf(folder) === 'loaded')) continue
    const isCounted = additions !== undefined || deletions !== undefined
    if (!isCounted && status === undefined) continue
    for (; folder; folder = folder.parent) {
      const summary = summaries.get(folder.id) ?? { containsChange: false }
      summaries.set(folder.id, summary)
      if (status !== undefined) summary.containsChange = true
      if (!isCounted) continue
      // Files with +3 −2 and +4 with no deletions given make 7 and 2. Files with only a status
      // never get here, so `lineCounts` stays absent instead of showing zeros.
      const counts = (summary.lineCounts ??= { additions: 0, deletions: 0 })
      counts.additions += additions ?? 0
      counts.deletions += deletions ?? 0
    }
  }
  return summaries
}
