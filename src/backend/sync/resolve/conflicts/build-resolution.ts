/*
 * Turns the decisions for one conflicting file into a resolution: the text to write, a strategy
 * word, a description and figures about the conflict. `buildFileResolution` first settles whether
 * one side takes the whole file or the given chunks count, then has `assembleResolvedContent`
 * splice the chunks into the raw text by line number. The functions compute from their arguments
 * and touch no repository.
 */
import {
  type ChunkResolution,
  type ConflictMarker,
  type FileConflict,
  type FileResolution,
  type ResolutionSignals,
  type ResolutionStrategy,
  type RunMetrics,
  type Side,
} from './conflict.ts'

export interface DiffStats {
  insertions: number
  deletions: number
}

export interface ThreeWayDiff {
  oursStats?: DiffStats
  theirsStats?: DiffStats
}

interface ResolutionFacts {
  /** The whole file is decided alike. */
  fileStrategy?: Side | 'deleted'
  description?: string
  confidence: number
  metrics?: RunMetrics
  threeWayDiff?: ThreeWayDiff
}

export function buildFileResolution(
  conflict: FileConflict,
  given: readonly ChunkResolution[],
  { fileStrategy: asked, description = '', confidence, metrics, threeWayDiff }: ResolutionFacts,
): FileResolution {
  const { filePath, type, deletedBy, markers, rawContent } = conflict
  // Asking for the side that deleted the file means deleting it. With `deletedBy` 'theirs',
  // 'theirs' becomes 'deleted', while 'ours' stays and ends as `take-ours`.
  const fileStrategy = type === 'delete-modify' && asked !== undefined && asked === deletedBy ? 'deleted' : asked
  // A side for the whole file overrides the given chunks: each marker gets a chunk for that side.
  // Without markers this leaves no chunks at all.
  const chunks =
    fileStrategy === undefined || fileStrategy === 'deleted'
      ? [...given]
      : markers.map((_, markerIndex): ChunkResolution => ({ markerIndex, strategy: fileStrategy }))
  // For a side without chunks the content stays empty; `applyResolutionsToIndex` then checks that
  // side out instead of writing text.
  const hasContent = fileStrategy !== 'deleted' && chunks.length > 0
  return {
    filePath,
    content: hasContent ? assembleResolvedContent(rawContent, markers, chunks) : '',
    strategy: strategyWord(fileStrategy, chunks),
    confidence,
    description: description.trim() === '' ? describeChunks(chunks) : description,
    chunks,
    ...(metrics && { metrics }),
    rawSignals: resolutionSignals(conflict, { threeWayDiff, ...metrics }),
  }
}

const strategyWord = (
  fileStrategy: ResolutionFacts['fileStrategy'],
  chunks: readonly ChunkResolution[],
): ResolutionStrategy => {
  if (fileStrategy === 'deleted') return fileStrategy
  if (fileStrategy) return `take-${fileStrategy}`
  // One distinct strategy names the file; two or more make it 'mixed', and so does an empty list.
  const [first = 'mixed', ...others] = new Set(chunks.map(({ strategy }) => strategy))
  return others.length > 0 ? 'mixed' : first
}

function describeChunks(chunks: readonly ChunkResolution[]): string {
  // The empty array makes `flatMap` drop missing and blank reasons, and the set tells a reason
  // shared by several chunks once.
  const reasons = [...new Set(chunks.flatMap(({ reason }) => reason?.trim() || []))]
  if (reasons.length > 0) return reasons.join(' ')
  // Without reasons the strategies are counted: two merged chunks and one for ours read "2
  // conflicts merged, 1 conflict decided for ours."
  const counts = Map.groupBy(chunks, ({ strategy }) => strategy)
  const parts = [...counts].map(([strategy, { length }]) => {
    const blocks = length === 1 ? '1 conflict' : `${length} conflicts`
    return strategy === 'merged' ? `${blocks} merged` : `${blocks} decided for ${strategy}`
  })
  return parts.length > 0 ? `${parts.join(', ')}.` : 'Decided as a whole.'
}

/** The file with each block replaced by its decision. */
export function assembleResolvedContent(
  rawContent: string,
  markers: readonly (ConflictMarker | undefined)[],
  chunks: readonly ChunkResolution[],
): string {
  const lines = rawContent.split('\n')
  // Keyed by marker index, so chunks may come in any order. Of two for the same marker the last
  // one counts.
  const decisions = new Map(chunks.map((chunk) => [chunk.markerIndex, chunk]))
  const pieces: string[] = []
  let position = 0
  for (const [index, marker] of markers.entries()) {
    // `position` doesn't move for a hole in the list, so that block stays in the text with its
    // marker lines.
    if (!marker) continue
    const chunk = decisions.get(index)
    if (!chunk)
      throw new Error(
        `Missing resolved chunk for markerIndex ${index}. Every conflict marker must have a corresponding chunk.`,
      )
    // Pieces are joined with newlines, so an empty slice between two touching blocks would add a
    // blank line.
    if (marker.startLine > position) pieces.push(lines.slice(position, marker.startLine).join('\n'))
    const text = resolvedText(marker, chunk)
    // A decision for nothing leaves no blank line.
    if (text !== '') pieces.push(text)
    position = marker.endLine + 1
  }
  if (position < lines.length) pieces.push(lines.slice(position).join('\n'))
  return pieces.join('\n')
}

export const resolvedText = (marker: ConflictMarker, { strategy, content = '' }: ChunkResolution): string =>
  strategy === 'merged' ? content : marker[strategy]

/**
 * Splitting an empty text gives one piece, so an empty side needs its own case to count as 0
 * lines.
 */
const countLines = (text: string) => (text === '' ? 0 : text.split('\n').length)

const changedLines = (stats: DiffStats | undefined) => (stats ? stats.insertions + stats.deletions : 0)

export function resolutionSignals(
  { type, markers }: FileConflict,
  { threeWayDiff, stepCount = 0, retryCount = 0 }: Partial<RunMetrics> & { threeWayDiff?: ThreeWayDiff } = {},
): ResolutionSignals {
  const oursDiffLines = changedLines(threeWayDiff?.oursStats)
  const theirsDiffLines = changedLines(threeWayDiff?.theirsStats)
  return {
    conflictType: type,
    maxSideLines: Math.max(0, ...markers.flatMap(({ ours, theirs }) => [countLines(ours), countLines(theirs)])),
    oursDiffLines,
    theirsDiffLines,
    combinedDiffLines: oursDiffLines + theirsDiffLines,
    markersCount: markers.length,
    markersWithMissingBase: markers.filter(({ base }) => base === null).length,
    emptySideMarkersCount: markers.filter(({ ours, theirs }) => ours === '' || theirs === '').length,
    stepCount,
    retryCount,
  }
}
