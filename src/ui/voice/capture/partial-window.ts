import type { Samples } from '#ui/voice/workers/messages.ts'
import { joinSegments } from './speech-gate.ts'

const firstSnapshotMs = 500
const snapshotStepMs = 1000
/** A recognizer takes 30 seconds of sound at once; for longer sentences no live text is made. */
const maxWindowMs = 28_000

/**
 * Collects the speech from which live text is made while somebody still speaks, with a moment from before its start.
 */
export function createPartialWindow(preRollMs: number, sampleRate: number) {
  const toSamples = (ms: number) => (ms * sampleRate) / 1000
  let frames: Samples[] = []
  let length = 0
  let isOpen = false
  let hasOverflowed = false
  let nextSnapshot = toSamples(firstSnapshotMs)
  const drop = () => {
    frames = []
    length = 0
  }
  return {
    /** Answers the whole sentence so far when a snapshot is wanted and due. */
    pushFrame(frame: Samples, wantsSnapshot: boolean): Samples | undefined {
      if (hasOverflowed) return undefined
      frames.push(frame)
      length += frame.length
      if (!isOpen) {
        const kept = Math.floor(toSamples(preRollMs) / frame.length) + 1
        for (const old of frames.splice(0, Math.max(0, frames.length - kept))) length -= old.length
        return undefined
      }
      if (length > toSamples(maxWindowMs)) {
        drop()
        hasOverflowed = true
        return undefined
      }
      if (!wantsSnapshot || length < nextSnapshot) return undefined
      nextSnapshot += toSamples(snapshotStepMs)
      return joinSegments(frames, 0)
    },
    /** Call it when somebody begins to speak. */
    open(): void {
      isOpen = true
    },
    close(): void {
      drop()
      isOpen = false
      hasOverflowed = false
      nextSnapshot = toSamples(firstSnapshotMs)
    },
  }
}
