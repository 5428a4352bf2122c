/*
 * Decides whether a terminal snapshot can be followed by live output without losing or repeating a
 * chunk. `checkPtySnapshot` checks the order of the output, the screen and the status report
 * first, and the boundaries last. A snapshot with `covered` also goes through `checkLeanCover`,
 * which tells where its output has to start.
 */
import { wireLimits, type OutputChunk, type PtySnapshotReport } from '#common/orbiter/frames.ts'
import { OrbiterProtocolError } from './errors.ts'
import { isChunks, isScreenModel, isSequence } from './reports.ts'

export interface SnapshotExpectations {
  /** Whether a snapshot without a screen is refused. */
  needsScreen: boolean
  allowsLean: boolean
  allowsStatusReport: boolean
}

/** Fails unless the snapshot leads without a gap to the output that follows it. */
export function checkPtySnapshot(snapshot: PtySnapshotReport, expected: SnapshotExpectations): void {
  const { output, outputHwm, outputStartSeq = 1, screen, statusReport, covered } = snapshot
  const first = output[0]?.seq ?? 1
  if (output.some(({ seq }, index) => seq !== first + index)) {
    throw new OrbiterProtocolError('Non-contiguous terminal snapshot')
  }
  if ((screen !== undefined || expected.needsScreen) && !isScreenModel(screen)) {
    throw new OrbiterProtocolError('Invalid terminal screen snapshot')
  }
  const isReport = Array.isArray(statusReport) && statusReport.every((text) => typeof text === 'string')
  if (statusReport !== undefined && !(isReport && expected.allowsStatusReport)) {
    throw new OrbiterProtocolError('Invalid terminal status report')
  }

  // Comes after the check of the screen, because `checkLeanCover` only asks whether there is one
  // and then calculates with its `throughSeq`.
  const lean = covered === undefined ? null : checkLeanCover(snapshot, expected.allowsLean)
  const bytes = decodedBytes(output) + (lean?.coveredBytes ?? 0)
  const reachesEnd = output.length === 0 || output.at(-1)?.seq === outputHwm
  // Without output, the start is the number that comes next: with `outputHwm` 7, `outputStartSeq`
  // must be 8.
  const start = output.length === 0 ? outputHwm + 1 : first
  const startsRight = lean ? lean.firstOutputSeq === start : output.length > 0 || outputStartSeq === start
  if (bytes > wireLimits.maxSnapshotBytes || !reachesEnd || !startsRight) {
    throw new OrbiterProtocolError('Invalid terminal snapshot boundary')
  }
}

/**
 * Checks the lean form of a snapshot. There the screen stands in for the output that it covers, so `output` must go on
 * right after the screen.
 */
function checkLeanCover(snapshot: PtySnapshotReport, isAllowed: boolean) {
  // `outputStartSeq` is read without the default of 1, so a lean snapshot has to state it.
  const { covered, screen, outputStartSeq, inputSeenOutputSeq, restoreAtBufferStart } = snapshot
  const isComplete =
    isChunks(covered) &&
    screen &&
    outputStartSeq &&
    isSequence(inputSeenOutputSeq) &&
    restoreAtBufferStart !== undefined
  if (!isAllowed || !isComplete || !risesWithin(covered, outputStartSeq, screen.throughSeq)) {
    throw new OrbiterProtocolError('Invalid lean terminal snapshot')
  }
  return { firstOutputSeq: screen.throughSeq + 1, coveredBytes: decodedBytes(covered) }
}

/**
 * Numbers must rise but may skip: from 3 through 9, the numbers 3, 5, 9 pass and 5, 5 fail.
 */
const risesWithin = (chunks: OutputChunk[], from: number, through: number) =>
  chunks.every(({ seq }, index) => seq >= (index === 0 ? from : chunks[index - 1]!.seq + 1) && seq <= through)

const decodedBytes = (chunks: OutputChunk[]) =>
  chunks.reduce((sum, { b64 }) => sum + Buffer.byteLength(b64, 'base64'), 0)
