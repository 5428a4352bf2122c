/*
 * Keeps the texts that are awaited on a screen and reports what became of them. `settle` reads the
 * screen once for all waits and moves the marks of unmatched ones past lines that can't change any
 * more. `end` answers the rest without looking, so text in the last output counts only if `settle`
 * ran before.
 */
import type { PtyWaitCommand, PtyWaitReport } from '#common/orbiter/frames.ts'
import type { ScreenMark } from '#common/orbiter/screens.ts'
import type { Screen } from './screen.ts'

interface TextWait {
  id: number
  needle: string
  from: ScreenMark | undefined
}

/** Texts that somebody waits for on the screen. */
export class TextWaits {
  #waits: TextWait[] = []

  get isEmpty(): boolean {
    return this.#waits.length === 0
  }

  add({ id, needle, from }: PtyWaitCommand): void {
    this.#waits.push({ id, needle, from })
  }

  clear(): void {
    this.#waits = []
  }

  /** Answers and forgets those that are over. */
  settle(screen: Screen): PtyWaitReport[] {
    const seen = screen.look(({ end }) => {
      // Without waits the minimum would be Infinity, so `settle` needs at least one.
      const lines = this.#waits.map(({ from }) => from?.line ?? end - 1)
      return { from: Math.min(...lines), to: end }
    })
    const reports = this.#waits.flatMap((wait) => settle(wait, seen) ?? [])
    this.#waits = this.#waits.filter(({ id }) => !reports.some((report) => report.id === id))
    return reports
  }

  /** The program has ended, and what isn't there will never come. */
  end(): PtyWaitReport[] {
    const reports = this.#waits.map(({ id }) => ({ t: 'pty_wait_result', id, outcome: 'exited' }) as const)
    this.clear()
    return reports
  }
}

function settle(wait: TextWait, seen: ReturnType<Screen['look']>): PtyWaitReport | undefined {
  const { id, needle } = wait
  const { epoch, from, end, mutableFrom, open } = seen
  // A wait without a mark begins at the line still being written, or at the next one if the last
  // is finished.
  wait.from ??= { epoch, line: open ? end - 1 : end }
  if (wait.from.epoch !== epoch) {
    return { t: 'pty_wait_result', id, outcome: 'declined', reason: 'renumbered', from: { epoch, line: mutableFrom } }
  }
  // The lines begin where the earliest wait does: when they are read from 5, a wait from 8 skips
  // three.
  const shown = [seen.alternate, seen.lines.slice(Math.max(0, wait.from.line - from))]
  if (shown.some((texts) => texts.join('\n').includes(needle))) return { t: 'pty_wait_result', id, outcome: 'matched' }
  // What can't change any more was searched just now.
  const lineEnds = needle.split('\n').length - 1
  // A needle with one line break can begin on the last settled line: with `mutableFrom` 40, the
  // next search starts at 39.
  wait.from = { epoch, line: Math.max(wait.from.line, mutableFrom - lineEnds) }
  return undefined
}
