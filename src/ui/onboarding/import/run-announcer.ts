export interface AnnouncerTimers {
  now(): number
  /** Answers what cancels it. */
  after(ms: number, run: () => void): () => void
}

export const pageTimers: AnnouncerTimers = {
  now: () => Date.now(),
  after(ms, run) {
    const timer = setTimeout(run, ms)
    return () => clearTimeout(timer)
  },
}

export interface HeardRun {
  text: string | null
  runId: string | null
  hasEnded: boolean
}

const minGapMs = 5000

/**
 * Decides which states of a run are read aloud: never what was there when the page opened, its progress now and then,
 * its end at once.
 */
export function createRunAnnouncer(speak: (said: { text: string; runId: string }) => void, timers = pageTimers) {
  /** What was there first. Null once something else was heard. */
  let first: HeardRun | null | undefined
  let last: { runId: string; at: number } | undefined
  let cancel = () => {}

  return {
    hear(heard: HeardRun): void {
      cancel()
      const { text, runId, hasEnded } = heard
      if (first === undefined) first = heard
      if (first?.text === text && first.runId === runId) return
      first = null
      if (text === null || runId === null) return
      const say = () => {
        last = { runId, at: timers.now() }
        speak({ text, runId })
      }
      const waitMs = hasEnded || last?.runId !== runId ? 0 : last.at + minGapMs - timers.now()
      if (waitMs <= 0) say()
      else cancel = timers.after(waitMs, say)
    },
    dispose: () => cancel(),
  }
}
