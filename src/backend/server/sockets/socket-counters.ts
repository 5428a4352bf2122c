import type { FrameClass } from '#contract/desktop-channels/terminal-frames.ts'

const createFrameCounter = () => ({ frames: 0, units: 0, bytes: 0 })

/** What happened on one socket, for the log line at its end. */
export function createSocketCounters() {
  return {
    frames: {
      terminalLegacy: createFrameCounter(),
      terminalSequenced: createFrameCounter(),
      attachReply: createFrameCounter(),
      notice: createFrameCounter(),
      other: createFrameCounter(),
    } satisfies Record<FrameClass, unknown>,
    /** Held back because the page was behind. */
    withheldFrames: 0,
    withheldUnits: 0,
    withheldNotices: 0,
    /** The page fell behind; it had caught up enough; everything that waited went out. */
    pauses: 0,
    readies: 0,
    resumes: 0,
    /** Room that the page gave by confirming. */
    grants: 0,
    grantUnits: 0,
    /** The page stayed silent until its socket was closed. */
    grantExpired: 0,
    /** The page was behind for long, and came back. */
    stallForgiven: 0,
    /** Views that began with the terminal's newest output. */
    tailSnapshots: 0,
    attachRefused: 0,
    /** Confirmations, the terminals whose output they covered, and how much in all. */
    acks: 0,
    ackTerminals: 0,
    ackBytes: 0,
    sendCompletions: 0,
    sendCompletionMs: 0,
    sendCompletionMaxMs: 0,
  }
}
