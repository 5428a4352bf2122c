import type { LineMark } from '#common/terminal/lines.ts'
import type { ScreenWatchEvent } from '#backend/terminals/hosted/screen-waits.ts'
import { StreamMatcher } from './stream-matcher.ts'
import type { TerminalWaitSource } from './wait-for-text.ts'

/** How many earlier lines are searched for a text that was printed before the wait. */
export const searchedLines = 1000
/** How much output is kept for searching while it isn't clear whether the host will search. */
const maxBufferedUnits = 262_144

/**
 * Makes the terminal's host search for a text. Output is searched here as it comes while the host doesn't do that.
 * False when the host can't search at all.
 */
export function watchScreenForMatch(
  source: TerminalWaitSource,
  { match, afterLine }: { match: string; afterLine?: LineMark | undefined },
  onMatched: () => void,
  cleanup: DisposableStack,
): boolean {
  /** Searches the output until the host does. */
  let early: StreamMatcher | null = new StreamMatcher(match)
  /** Searches all output, once the host has refused to. */
  let local: StreamMatcher | null = null
  let lastMark = afterLine
  /** Whether the present output is a repetition of earlier output. */
  let isPaused = false
  /** Output that was kept for searching. Null marks a gap in it. */
  let buffered: (string | null)[] = []
  let bufferedUnits = 0
  let stopWatch: (() => void) | undefined

  const watch = () => {
    stopWatch?.()
    stopWatch = source.watchScreen?.(match, lastMark, take)
    return stopWatch !== undefined
  }

  function take(event: ScreenWatchEvent) {
    if (event.kind === 'matched') onMatched()
    if (event.kind === 'sent') {
      early = null
      isPaused = false
    }
    if (event.kind === 'dropped') early = new StreamMatcher(match)
    if (event.kind === 'declined') {
      early = null
      if (event.from) lastMark = { source: 'orbiter', ...event.from }
      void searchHere()
    }
  }

  async function searchHere() {
    const read = lastMark && (await source.readLines?.(searchedLines, lastMark).catch(() => undefined))
    if (read?.lines.join('\n').includes(match)) return onMatched()
    const matcher = new StreamMatcher(match)
    for (const piece of buffered) {
      if (piece === null) matcher.restart()
      else if (matcher.read(piece)) return onMatched()
    }
    clearBuffer()
    isPaused = false
    local = matcher
  }

  function clearBuffer() {
    buffered = []
    bufferedUnits = 0
  }

  function buffer(data: string) {
    buffered.push(data)
    bufferedUnits += data.length
    while (bufferedUnits > maxBufferedUnits && buffered.length > 1) bufferedUnits -= buffered.shift()?.length ?? 0
  }

  if (!watch()) return false
  cleanup.defer(() => stopWatch?.())
  cleanup.defer(
    source.onOutput((data) => {
      if (isPaused) return
      if (!local) buffer(data)
      if ((local ?? early)?.read(data)) onMatched()
    }),
  )
  const stopResets = source.onReset?.((kind) => {
    if (kind === 'resynced') {
      isPaused = false
    } else if (kind === 'resync') {
      isPaused = true
      if (local) local.restart()
      else buffered.push(null)
    } else {
      clearBuffer()
      isPaused = true
      if (!local) return
      local = null
      if (!watch()) void searchHere()
    }
  })
  if (stopResets) cleanup.defer(stopResets)
  return true
}
