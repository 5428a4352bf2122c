import type { Samples } from '#ui/voice/workers/messages.ts'
import { joinSegments } from './speech-gate.ts'

const firstSnapshotMs = 500
const snapshotStepMs = 1000
/** A recognizer hears 30 seconds at once; beyond them no live text is worth its work. */
const maxWindowMs = 28_000

/** The speech of which live text is made while somebody is still speaking. Begins with what came just before. */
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
    /** Answers all that was said so far when a snapshot is wanted and due. */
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
    /** Somebody began to speak. */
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
