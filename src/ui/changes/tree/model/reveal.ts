import type { DirectoryNode, FileTree } from './build-tree.ts'
import { findOnDemandFolder, phaseOf } from './folder-summaries.ts'

export type RevealOutcome =
  | { kind: 'land'; target: string; /** Folders to open. */ chain: readonly string[] }
  /** The folder's files are on their way; `ask` when nobody has asked for them. */
  | { kind: 'hold'; folder: string; chain: readonly string[]; ask: boolean }
  | { kind: 'drop' }

function foldersOver(node: { parent: DirectoryNode | null }): DirectoryNode[] {
  const chain: DirectoryNode[] = []
  for (let folder = node.parent; folder; folder = folder.parent) chain.unshift(folder)
  return chain
}

/** A folder that couldn't be listed offers to try again, and has nothing to open. */
const staysClosed = (folder: DirectoryNode) => phaseOf(folder) === 'failed'

/** How to bring a path into sight. A folder's path ends in a slash. `asked`: folders that were asked for already. */
export function planReveal(tree: FileTree, path: string, asked: ReadonlySet<string>): RevealOutcome {
  const node = tree.nodes.get(path)
  const container = node ? undefined : findOnDemandFolder(tree, path)
  if (!node && !container) return { kind: 'drop' }
  const folders = node ? foldersOver(node) : [...foldersOver(container!), container!]
  const chain = folders.map(({ id }) => id)

  const closed = folders.findIndex(staysClosed)
  if (closed >= 0) return { kind: 'land', target: chain[closed]!, chain: chain.slice(0, closed) }
  if (node) return { kind: 'land', target: node.id, chain }
  const folder = container!.id
  const phase = phaseOf(container!)
  if (phase === 'loading') return { kind: 'hold', folder, chain, ask: false }
  if (phase !== 'unloaded') return { kind: 'drop' }
  return { kind: 'hold', folder, chain, ask: !asked.has(folder) }
}
