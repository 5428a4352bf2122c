import { join, sep } from 'node:path'
import type { FileSearchEntry } from '#common/git/file-search.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { belowFloor } from '#common/text/fuzzy-score.ts'
import { FuzzyTopK, type FuzzyMatch } from '#common/text/fuzzy-top-k.ts'
import { holdsLocation, locationKey, nameKey } from '#backend/storage/tables/location-keys.ts'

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
  /** The keys of the entries' places, once a root that lies in another needs them. */
  keys?: string[]
  /** The entries by relative path, once another source shares texts with this one. */
  indexOfPath?: Map<string, number>
}

/** The worktrees of one repository hold mostly the same relative paths; each is scored once. */
export interface MergedIndex {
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

  const entries: FileSearchEntry[] = []
  const added = new Set<string>()
  // There may be a million paths, and each is clean already: only the root is normalized.
  const folder = join(root, sep)
  const add = (kind: FileSearchEntry['kind'], relPath: string) => {
    const key = nameKey(relPath)
    if (added.has(key)) return
    added.add(key)
    const absPath = folder + (sep === '/' ? relPath : relPath.replaceAll('/', sep))
    entries.push({ sourceId: id, kind, relPath, absPath })
  }
  let lastFolder = ''
  for (const file of files) {
    const itsFolder = file.slice(0, file.lastIndexOf('/') + 1)
    if (itsFolder !== lastFolder)
      for (let end = file.indexOf('/', 1); end > 0; end = file.indexOf('/', end + 1)) add('folder', file.slice(0, end))
    lastFolder = itsFolder
    add('file', file)
  }
  const index = { id, root, entries }
  sourceIndexes.set(files, index)
  return index
}

const keysOf = (index: SourceIndex) => (index.keys ??= index.entries.map(({ absPath }) => locationKey(absPath)))
const indexOfPathIn = (index: SourceIndex) =>
  (index.indexOfPath ??= new Map(index.entries.map(({ relPath }, position) => [relPath, position])))

export function mergeSourceIndexes(sources: readonly SearchSource[]): readonly FileSearchEntry[] {
  const indexes = sources.map(buildSourceIndex)
  const rootKeys = sources.map(({ root }) => locationKey(root))
  const merged: MergedIndex = { texts: [], lowered: [], textIndex: [] }
  const entries: FileSearchEntry[] = []
  /** Sources that hold mostly texts of their own: a repository's other worktrees have little that its first lacks. */
  const lenders = new Map<SourceIndex, number[]>()
  const nestedKeys = new Set<string>()

  indexes.forEach((index, at) => {
    const lender = findLender(index, [...lenders.keys()])
    const lentTexts = lender && lenders.get(lender)!
    const known = merged.texts.length
    let next = 0
    const textIds = index.entries.map(({ relPath }) => {
      const shared = lender?.entries[next]?.relPath === relPath ? next : lender && indexOfPathIn(lender).get(relPath)
      if (shared === undefined) {
        merged.lowered.push(foldLetters(relPath))
        return merged.texts.push(relPath) - 1
      }
      next = shared + 1
      return lentTexts![shared]!
    })
    if (merged.texts.length - known > index.entries.length / 2) lenders.set(index, textIds)

    const root = rootKeys[at]!
    const isNested = rootKeys.some(
      (key, other) => other !== at && (holdsLocation(key, root) || holdsLocation(root, key)),
    )
    const keys = isNested ? keysOf(index) : undefined
    index.entries.forEach((entry, position) => {
      if (keys && nestedKeys.has(keys[position]!)) return
      if (keys) nestedKeys.add(keys[position]!)
      entries.push(entry)
      merged.textIndex.push(textIds[position]!)
    })
  })
  mergedIndexes.set(entries, merged)
  return entries
}

const sampleSize = 32

/** The source that holds most of a sample of this one's paths; undefined when none holds any. */
function findLender({ entries }: SourceIndex, candidates: readonly SourceIndex[]): SourceIndex | undefined {
  const step = Math.ceil(entries.length / sampleSize)
  const sample = entries.filter((_, at) => at % step === 0)
  const hits = candidates.map((each) => sample.filter(({ relPath }) => indexOfPathIn(each).has(relPath)).length)
  return candidates[hits.indexOf(Math.max(1, ...hits))]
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
