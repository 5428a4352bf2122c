/*
 * Compares how many brackets stay open in resolved text with the same count for the sides of the
 * conflict. A balance that one of the sides also has is accepted, even if it isn't zero.
 * `findUnbalancedChunks` does this for single merged blocks, and `checkFileBracketBalance` for the
 * whole file, using the block mismatches only to say where to look.
 */
import type { SyncOperation } from '#common/git/branch-sync.ts'
import { assembleResolvedContent } from '../conflicts/build-resolution.ts'
import { sideLabels, type ChunkResolution, type FileConflict, type Finding, type Side } from '../conflicts/conflict.ts'

const bracketPairs = ['{}', '()', '[]'] as const

type BracketPair = (typeof bracketPairs)[number]

/** How many more are opened than closed. Those in strings and comments count on every side alike. */
function bracketBalance(text: string, [opening, closing]: string): number {
  // The order plays no part: `)(` gives 0, `((` gives 2 and `))` gives -2.
  let balance = 0
  for (const character of text) balance += character === opening ? 1 : character === closing ? -1 : 0
  return balance
}

export interface ChunkBracketMismatch {
  markerIndex: number
  pair: BracketPair
  merged: number
  ours: number
  theirs: number
}

/** Merged blocks that open or close what neither side does. */
export function findUnbalancedChunks(
  chunks: readonly ChunkResolution[],
  { markers }: Pick<FileConflict, 'markers'>,
): ChunkBracketMismatch[] {
  return chunks.flatMap(({ markerIndex, strategy, content }) => {
    const marker = markers[markerIndex]
    // Only merged blocks with content are compared. An index without a marker is passed over.
    if (strategy !== 'merged' || content === undefined || !marker) return []
    return bracketPairs.flatMap((pair) => {
      const merged = bracketBalance(content, pair)
      const [ours, theirs] = [bracketBalance(marker.ours, pair), bracketBalance(marker.theirs, pair)]
      // The base counts as well: where both sides open one more and the base none, a merged block
      // with balance 0 still passes. A missing base adds no value, rather than a zero that would
      // let more through.
      const known = [ours, theirs, ...(marker.base === null ? [] : [bracketBalance(marker.base, pair)])]
      return known.includes(merged) ? [] : [{ markerIndex, pair, merged, ours, theirs }]
    })
  })
}

/**
 * Gives at most one finding, for the first pair that is off, in the order of `bracketPairs`.
 */
export function checkFileBracketBalance(
  { filePath, rawContent, markers }: FileConflict,
  resolvedContent: string,
  operation: SyncOperation,
  chunkMismatches: readonly ChunkBracketMismatch[],
): Finding | undefined {
  // The whole file as it would be if every conflict went to one side.
  const withSide = (strategy: Side) =>
    assembleResolvedContent(
      rawContent,
      markers,
      markers.map((_, markerIndex) => ({ markerIndex, strategy })),
    )
  const [oursText, theirsText] = [withSide('ours'), withSide('theirs')]
  for (const pair of bracketPairs) {
    const [resolved = 0, ours, theirs] = [resolvedContent, oursText, theirsText].map((text) =>
      bracketBalance(text, pair),
    )
    // With 0 in ours and 1 in theirs, a result of 1 passes and a result of 2 is reported.
    if (resolved === ours || resolved === theirs) continue
    const labels = sideLabels(operation)
    const marker = chunkMismatches[0]?.markerIndex
    return {
      category: 'unbalanced-brackets',
      severity: 'warning',
      tier: 'file',
      location: { file: filePath, line: marker === undefined ? 1 : (markers[marker]?.startLine ?? 0) + 1 },
      message: `The resolved file's ${pair} balance is ${resolved} but the ${labels.ours}'s is ${ours} and the ${labels.theirs}'s is ${theirs}; a bracket is missing or doubled near marker ${marker ?? 0}.`,
    }
  }
  return undefined
}
