import type { FrameClass } from '#contract/desktop-channels/terminal-frames.ts'

const createFrameCounter = () => ({ frames: 0, units: 0, bytes: 0 })

/** Counts what happens on one socket, for the log line at its end. */
export function createSocketCounters() {
  return {
    frames: {
      terminalLegacy: createFrameCounter(),
      terminalSequenced: createFrameCounter(),
      attachReply: createFrameCounter(),
      notice: createFrameCounter(),
      other: createFrameCounter(),
    } satisfies Record<FrameClass, unknown>,
    /** Messages that were left out because the page was behind. */
    withheldFrames: 0,
    withheldUnits: 0,
    withheldNotices: 0,
    /**
     * How often the page fell behind; `readies` counts how often it had caught up enough, and `resumes` how often
     * everything that waited was sent.
     */
    pauses: 0,
    readies: 0,
    resumes: 0,
    /** How often the page has made room by a confirmation. */
    grants: 0,
    grantUnits: 0,
    /** How often the page stayed silent until its socket was closed. */
    grantExpired: 0,
    /** How often the page was behind for long and then caught up. */
    stallForgiven: 0,
    /** Views that began with only the newest output of their terminal. */
    tailSnapshots: 0,
    attachRefused: 0,
    /** Confirmations, the terminals whose output they covered, and how much that was. */
    acks: 0,
    ackTerminals: 0,
    ackBytes: 0,
    sendCompletions: 0,
    sendCompletionMs: 0,
    sendCompletionMaxMs: 0,
  }
}
