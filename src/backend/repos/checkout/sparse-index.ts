import { hash } from 'node:crypto'
import { posix } from 'node:path'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { isUnreadableName, pathspecBatches } from '#backend/git/process/safe-arguments.ts'
import {
  extended,
  findPlace,
  folderMode,
  lengthMask,
  modeAt,
  skipWorktree,
  statsLength,
  type IndexEntry,
  type IndexFile,
} from './index-file.ts'
import { readableName } from './place.ts'
import type { RunGit } from './ref-moves.ts'

/** Version 3, in which entries may have marks beyond the first ones. */
const version = 3
const fileKinds = [0o10, 0o12]

/**
 * Gives the index a single entry for each folder that is not laid down: there it is as the commit. To git this takes
 * several looks at all files. Undefined where only git can do it.
 */
export async function collapseIndex(
  git: RunGit,
  commit: string,
  index: IndexFile,
  laidDown: ReadonlySet<string>,
): Promise<Buffer | undefined> {
  const folders = [...laidDown].map(readableName)
  if (index.hasConflicts || !hasOnlyFiles(index) || folders.some(isUnreadableName)) return undefined
  // Of folders that are named, git lists what is in them.
  const list = ['ls-tree', '-d', '-z', commit]
  const batches = pathspecBatches(['./', ...folders.map((folder) => `${folder}/`)], list)
  const trees = (await Promise.all(batches.map((paths) => git([...list, ...paths])))).flatMap(splitNul)

  const { hashLength } = index
  const entries = trees.flatMap((tree) => {
    const tab = tree.indexOf('\t')
    const path = tree.slice(tab + 1)
    // Submodules are listed, too.
    if (laidDown.has(path) || !tree.startsWith('040000 ')) return []
    return [encodeFolder(`${path}/`, tree.slice(tab - 2 * hashLength, tab))]
  })
  for (const folder of ['', ...[...laidDown].map((each) => `${each}/`)])
    for (const file of listFilesIn(index, folder)) entries.push(encodeFile(index, file))
  entries.sort((one, other) => (one.path < other.path ? -1 : 1))

  const head = Buffer.from('DIRC\0\0\0\0\0\0\0\0')
  head.writeUInt32BE(version, 4)
  head.writeUInt32BE(entries.length, 8)
  const sparse = Buffer.from('sdir\0\0\0\0')
  const content = Buffer.concat([head, ...entries.map(({ bytes }) => bytes), readResolved(index), sparse])
  return Buffer.concat([content, hash(hashLength === 32 ? 'sha256' : 'sha1', content, 'buffer')])
}

/**
 * For an index with announced files: where a folder has no others, git damages an index with single entries for folders, and
 * whatever is committed from it.
 */
export async function leaveOut(git: RunGit, { entries }: IndexFile, laidDown: ReadonlySet<string>): Promise<void> {
  const isLeftOut = ({ path, stage, mode }: IndexEntry) =>
    stage === 0 && fileKinds.includes(mode >> 12) && path.includes('/') && !laidDown.has(posix.dirname(path))
  await markFiles(
    git,
    '--skip-worktree',
    entries.filter(isLeftOut).map(({ path }) => path),
  )
}

/** Paths have one character for each byte. */
export async function markFiles(git: RunGit, mark: string, paths: Iterable<string>): Promise<void> {
  const stdin = Buffer.from(Array.from(paths, (path) => `${path}\0`).join(''), 'latin1')
  await git(['update-index', mark, '-z', '--stdin'], { stdin })
}

/** Git never collapses a folder with a submodule, and the index of a sparse checkout may lack files that are needed here. */
function hasOnlyFiles({ bytes, starts }: IndexFile): boolean {
  for (const at of starts.subarray(0, -1)) if (!fileKinds.includes(bytes[at + modeAt + 2]! >> 4)) return false
  return true
}

/** The conflicts that were resolved, which can be had back. They stand in a section behind the entries. */
function readResolved({ bytes, hashLength, starts }: IndexFile): Buffer {
  for (let at = starts.at(-1)!; at + 8 <= bytes.length - hashLength;) {
    const end = at + 8 + bytes.readUInt32BE(at + 4)
    if (bytes.toString('latin1', at, at + 4) === 'REUC') return bytes.subarray(at, end)
    at = end
  }
  return Buffer.alloc(0)
}

/** Lists the files in the folder itself. */
function listFilesIn(index: IndexFile, folder: string): IndexEntry[] {
  const found: IndexEntry[] = []
  const count = index.starts.length - 1
  for (let number = findPlace(index, folder); number < count;) {
    const entry = index.readEntry(number)
    if (!entry.path.startsWith(folder)) break
    const end = entry.path.indexOf('/', folder.length)
    // The character after the slash: whatever lies in that folder comes before it.
    if (end >= 0) number = findPlace(index, `${entry.path.slice(0, end)}0`)
    else number = found.push(entry) && number + 1
  }
  return found
}

const encodeFolder = (path: string, tree: string) => {
  const facts = Buffer.alloc(statsLength)
  facts.writeUInt32BE(folderMode, modeAt)
  return { path, bytes: encode(Buffer.concat([facts, Buffer.from(tree, 'hex')]), path, 0, skipWorktree) }
}

function encodeFile({ bytes, hashLength }: IndexFile, { at, path }: IndexEntry) {
  const flagsAt = at + statsLength + hashLength
  const flags = bytes.readUInt16BE(flagsAt)
  return { path, bytes: encode(bytes.subarray(at, flagsAt), path, flags & ~(extended | lengthMask), 0) }
}

/** `facts`: what comes before the flags. */
function encode(facts: Buffer, path: string, flags: number, more: number): Buffer {
  const length = facts.length + 4 + path.length
  const entry = Buffer.alloc((length + 8) & ~7)
  facts.copy(entry)
  entry.writeUInt16BE(flags | extended | Math.min(path.length, lengthMask), facts.length)
  entry.writeUInt16BE(more, facts.length + 2)
  entry.write(path, facts.length + 4, 'latin1')
  return entry
}
