import type { LineMark } from '#common/terminal/lines.ts'
import type { ScreenWatchEvent } from '#backend/terminals/hosted/screen-waits.ts'
import { StreamMatcher } from './stream-matcher.ts'
import type { TerminalWaitSource } from './wait-for-text.ts'

/** So far back a text may stand that was printed before the wait. */
export const searchedLines = 1000
/** What came before the host took over, or refused to. */
const maxBufferedUnits = 262_144

/**
 * Leaves the search for a text to the terminal's host. Where the host doesn't look, or not yet, output is searched as it
 * comes. False when the host can't search at all.
 */
export function watchScreenForMatch(
  source: TerminalWaitSource,
  { match, afterLine }: { match: string; afterLine?: LineMark | undefined },
  onMatched: () => void,
  cleanup: DisposableStack,
): boolean {
  /** Looks at output until the host does. */
  let early: StreamMatcher | null = new StreamMatcher(match)
  /** Looks at all output, once the host has refused. */
  let local: StreamMatcher | null = null
  let lastMark = afterLine
  /** What comes now was printed before. */
  let isPaused = false
  /** Null where what follows doesn't go on from what stands before it. */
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
