import { join } from 'node:path'
import type { FileSearchEntry } from '#common/git/file-search.ts'
import { belowFloor } from '#common/text/fuzzy-score.ts'
import { FuzzyTopK, type FuzzyMatch } from '#common/text/fuzzy-top-k.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'

export interface SearchSource {
  id: string
  root: string
  /** Relative to the root, with `/` between the segments. */
  files: readonly string[]
}

interface SourceIndex {
  id: string
  root: string
  entries: FileSearchEntry[]
  keys: string[]
  lowered: string[]
  indexOfPath: Map<string, number>
}

/** The worktrees of one repository hold mostly the same relative paths; each is scored once. */
interface MergedIndex {
  texts: string[]
  lowered: string[]
  /** For every merged entry, the index of its text. */
  textIndex: number[]
}

const sourceIndexes = new WeakMap<readonly string[], SourceIndex>()
const mergedIndexes = new WeakMap<readonly FileSearchEntry[], MergedIndex>()

export function buildSourceIndex({ id, root, files }: SearchSource): SourceIndex {
  const known = sourceIndexes.get(files)
  if (known?.id === id && known.root === root) return known

  const index: SourceIndex = { id, root, entries: [], keys: [], lowered: [], indexOfPath: new Map() }
  const added = new Set<string>()
  const add = (kind: FileSearchEntry['kind'], relPath: string) => {
    if (index.indexOfPath.has(relPath)) return
    const absPath = join(root, relPath)
    const key = locationKey(absPath)
    if (added.has(key)) return
    added.add(key)
    index.indexOfPath.set(relPath, index.entries.length)
    index.entries.push({ sourceId: id, kind, relPath, absPath })
    index.keys.push(key)
    index.lowered.push(relPath.toLowerCase())
  }
  for (const file of files) {
    for (let end = file.indexOf('/', 1); end > 0; end = file.indexOf('/', end + 1)) add('folder', file.slice(0, end))
    add('file', file)
  }
  sourceIndexes.set(files, index)
  return index
}

export function mergeSourceIndexes(sources: readonly SearchSource[]): readonly FileSearchEntry[] {
  const indexes = sources.map(buildSourceIndex)
  const rootKeys = sources.map(({ root }) => locationKey(root))
  const merged: MergedIndex = { texts: [], lowered: [], textIndex: [] }
  const entries: FileSearchEntry[] = []
  const textIds: number[][] = []
  const nestedKeys = new Set<string>()

  indexes.forEach((index, at) => {
    const lenderAt = findLender(index, indexes.slice(0, at))
    const lender = indexes[lenderAt]
    let next = 0
    textIds[at] = index.entries.map(({ relPath }, position) => {
      const shared = lender?.entries[next]?.relPath === relPath ? next : lender?.indexOfPath.get(relPath)
      if (shared === undefined) {
        merged.lowered.push(index.lowered[position]!)
        return merged.texts.push(relPath) - 1
      }
      next = shared + 1
      return textIds[lenderAt]![shared]!
    })

    const root = rootKeys[at]!
    const isNested = rootKeys.some(
      (key, other) => other !== at && (holdsLocation(key, root) || holdsLocation(root, key)),
    )
    index.entries.forEach((entry, position) => {
      if (isNested && nestedKeys.has(index.keys[position]!)) return
      if (isNested) nestedKeys.add(index.keys[position]!)
      entries.push(entry)
      merged.textIndex.push(textIds[at]![position]!)
    })
  })
  mergedIndexes.set(entries, merged)
  return entries
}

const sampleSize = 32

/** The earlier source that holds most of a sample of this one's paths; -1 when none holds any. */
function findLender({ entries }: SourceIndex, earlier: readonly SourceIndex[]): number {
  const step = Math.ceil(entries.length / sampleSize)
  const sample = entries.filter((_, at) => at % step === 0)
  const hits = earlier.map(({ indexOfPath }) => sample.filter(({ relPath }) => indexOfPath.has(relPath)).length)
  return hits.indexOf(Math.max(1, ...hits))
}

export const mergedIndexOf = (entries: readonly FileSearchEntry[]): MergedIndex => mergedIndexes.get(entries)!

interface SearchOptions {
  tier?: (entry: FileSearchEntry) => number
  /** The positions to search; all by default. */
  within?: readonly number[]
  limit?: number
}

const [unscored, noMatch, cutOff, scored] = [0, 1, 2, 3]

export function searchIndex(
  query: string,
  entries: readonly FileSearchEntry[],
  { texts, lowered, textIndex }: MergedIndex,
  { tier, within, limit }: SearchOptions = {},
): { ranked: FuzzyMatch<FileSearchEntry>[]; matched: number[] } {
  const top = new FuzzyTopK<FileSearchEntry>(query, limit)
  const outcomes = new Uint8Array(texts.length)
  const scores = new Float64Array(texts.length)
  const matched: number[] = []
  for (const position of within ?? entries.keys()) {
    const text = textIndex[position]!
    if (outcomes[text] === unscored) {
      const score = top.score(texts[text]!, lowered[text]!)
      outcomes[text] = score === undefined ? noMatch : score === belowFloor ? cutOff : scored
      if (typeof score === 'number') scores[text] = score
    }
    if (outcomes[text] === noMatch) continue
    matched.push(position)
    const entry = entries[position]!
    if (outcomes[text] === scored) top.insert(scores[text]!, tier?.(entry) ?? 0, texts[text]!, position, entry)
  }
  return { ranked: top.ranked(), matched }
}
