import type { FolderPhase, FolderState } from './listed-folders.ts'
import { compareNames, nameOfPath } from './path-order.ts'

/** An untracked folder that git counts instead of listing its files. */
export interface UntrackedFolderRecord extends FolderState {
  path: string
  /** Null when uncounted. */
  fileCount: number | null
  /** The folder's files are among the rows. */
  isShown: boolean
}

export interface OnDemandRecord {
  state: FolderPhase
  retrying?: true
  tone?: 'muted'
  /** Whether it may stand in one row with the folders above it. */
  joins: boolean
}

export interface DirectoryNode {
  kind: 'directory'
  /** The path of the last folder of its row, with a slash: a file may have the name of a folder that it replaces. */
  id: string
  /** The names of all folders of the row. */
  name: string
  parent: DirectoryNode | null
  children: readonly TreeNode[]
  /** The folders of its row, the last one included. */
  chain: readonly string[]
  untracked?: UntrackedFolderRecord
  onDemand?: OnDemandRecord
  tone?: 'muted'
}

export interface FileNode {
  kind: 'file'
  id: string
  name: string
  parent: DirectoryNode | null
}

/** Says what came of listing the folder that it stands in. */
export interface OutcomeNode {
  kind: 'outcome'
  id: string
  name: ''
  parent: DirectoryNode
  folderPath: string
  outcome: 'cut-off' | 'empty'
  cutOffCount?: number
}

export type TreeNode = DirectoryNode | FileNode | OutcomeNode

export interface FileTree {
  roots: readonly TreeNode[]
  /** The nodes by path. One row may stand for several folders, and is found by each of them. */
  nodes: ReadonlyMap<string, TreeNode>
}

/** More about a folder than its files tell. */
export interface FolderFacts {
  /** Ends in a slash. */
  path: string
  untracked?: UntrackedFolderRecord
  onDemand?: OnDemandRecord
  outcome?: Pick<OutcomeNode, 'outcome' | 'cutOffCount'>
}

interface Folder {
  path: string
  folders: Map<string, Folder>
  files: string[]
  facts?: FolderFacts
}

const newFolder = (path: string): Folder => ({ path, folders: new Map(), files: [] })

export function buildTree(files: Iterable<string>, facts: readonly FolderFacts[] = []): FileTree {
  const root = newFolder('')
  const known = new Map([['', root]])
  function folderAt(path: string): Folder {
    const found = known.get(path)
    if (found) return found
    const parent = folderAt(path.slice(0, path.lastIndexOf('/', path.length - 2) + 1))
    const folder = newFolder(path)
    parent.folders.set(path, folder)
    known.set(path, folder)
    return folder
  }
  for (const file of files) folderAt(file.slice(0, file.length - nameOfPath(file).length)).files.push(file)
  for (const each of facts) folderAt(each.path).facts = { ...folderAt(each.path).facts, ...each }

  const nodes = new Map<string, TreeNode>()
  return { roots: buildLevel(root, null, nodes), nodes }
}

function buildLevel(folder: Folder, parent: DirectoryNode | null, nodes: Map<string, TreeNode>): TreeNode[] {
  // Git lists nothing of an untracked repository: its folder stands for it as a file does.
  const repositories = folder.files.filter((path) => path.endsWith('/') && !folder.folders.has(path))
  const files = folder.files.filter((path) => !path.endsWith('/'))
  const pathOf = (entry: Folder | string) => (typeof entry === 'string' ? entry : entry.path)
  const level: TreeNode[] = [[...folder.folders.values(), ...repositories], files]
    .flatMap((group) => sortByName(group, pathOf))
    .map((entry) => {
      if (typeof entry !== 'string') return buildDirectory(entry, parent, nodes)
      const node: FileNode = { kind: 'file', id: entry, name: nameOfPath(entry).replace(/\/$/, ''), parent }
      nodes.set(entry, node)
      return node
    })
  const outcome = folder.facts?.outcome
  if (outcome && parent) {
    const id = `${folder.path}\0outcome`
    const node: OutcomeNode = { kind: 'outcome', id, name: '', parent, folderPath: folder.path, ...outcome }
    nodes.set(id, node)
    level.push(node)
  }
  return level
}

function sortByName<Entry>(entries: Entry[], pathOf: (entry: Entry) => string): Entry[] {
  if (entries.length < 2) return entries
  return entries
    .map((entry) => ({ entry, name: nameOfPath(pathOf(entry)).replace(/\/$/, '') }))
    .sort((one, other) => compareNames(one.name, other.name))
    .map(({ entry }) => entry)
}

/** A folder that holds nothing but another one shares its row. */
function buildDirectory(first: Folder, parent: DirectoryNode | null, nodes: Map<string, TreeNode>): DirectoryNode {
  const chain = [first]
  for (let last = first; ;) {
    const { files, folders, facts } = last
    const [only] = folders.values()
    const holdsMore = files.length > 0 || folders.size !== 1 || facts?.outcome || facts?.onDemand || facts?.untracked
    if (holdsMore || !only || only.facts?.onDemand?.joins === false || only.facts?.untracked) break
    chain.push(only)
    last = only
  }
  const last = chain.at(-1)!
  const { untracked, onDemand } = last.facts ?? {}
  const tone = onDemand?.tone ?? parent?.tone
  const children: TreeNode[] = []
  const node: DirectoryNode = {
    kind: 'directory',
    id: last.path,
    name: chain.map(({ path }) => nameOfPath(path).slice(0, -1)).join('/'),
    parent,
    children,
    chain: chain.map(({ path }) => path),
    ...(untracked && { untracked }),
    ...(onDemand && { onDemand }),
    ...(tone && { tone }),
  }
  for (const { path } of chain) nodes.set(path, node)
  for (const child of buildLevel(last, node, nodes)) children.push(child)
  return node
}

export interface VisibleRow {
  node: TreeNode
  /** 0 for a root. */
  depth: number
  /** From 1. */
  posInSet: number
  setSize: number
  /** -1 for a root. */
  parentIndex: number
  /** Whether a directory is open. */
  expanded?: boolean
}

/** The rows in sight, from top to bottom. */
export function flattenTree(
  roots: readonly TreeNode[],
  isExpanded: (node: DirectoryNode) => boolean,
): readonly VisibleRow[] {
  const rows: VisibleRow[] = []
  function add(level: readonly TreeNode[], depth: number, parentIndex: number) {
    const setSize = level.length
    for (let at = 0; at < setSize; at++) {
      const node = level[at]!
      if (node.kind !== 'directory') {
        rows.push({ node, depth, posInSet: at + 1, setSize, parentIndex })
        continue
      }
      const expanded = isExpanded(node)
      const index = rows.push({ node, depth, posInSet: at + 1, setSize, parentIndex, expanded }) - 1
      if (expanded) add(node.children, depth + 1, index)
    }
  }
  add(roots, 0, -1)
  return rows
}
