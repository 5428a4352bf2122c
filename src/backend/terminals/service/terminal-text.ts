/*
 * Answers what a terminal shows by asking several readers in turn: numbered lines of the Orbiter
 * or the screen kept at exit, then the text that the view protocol holds, then the Orbiter's
 * unnumbered text, and last the repaint output without its escape sequences. A reader that cannot
 * answer gives undefined, which passes the request on. Waits use the first two of these, bundled
 * with the terminal's signals into a source for `waitForTerminalText`.
 */
import type { LineMark, TerminalLinesRequest, TerminalLinesResult } from '#common/terminal/lines.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import { sequenceAt } from '../screens/escape-sequences.ts'
import { exitedLinesResult, orbiterLinesResult } from '../screens/line-results.ts'
import type { ExitScreens } from './exit-screens.ts'
import type { ForegroundReader } from './foreground/foreground-job.ts'
import type { LiveTerminal } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'
import {
  waitForTerminalText,
  type TerminalWaitAnswer,
  type TerminalWaitRequest,
  type TerminalWaitSource,
} from './waits/wait-for-text.ts'

/** Reads the text of terminals for agents, and waits for text. */
export interface TerminalText {
  getBuffer(terminalId: string): string
  readTerminalLines(terminalId: string, request: TerminalLinesRequest): Promise<TerminalLinesResult>
  waitForTerminal(terminalId: string, request: TerminalWaitRequest): Promise<TerminalWaitAnswer>
}

export function createTerminalText({
  live,
  exitScreens,
  readForeground,
}: {
  live: LiveTerminals
  exitScreens: ExitScreens
  readForeground: ForegroundReader | undefined
}): TerminalText {
  const { protocol } = live

  const getBuffer = (terminalId: string) => {
    live.get(terminalId)
    return protocol.exitRepaint(terminalId) ?? ''
  }

  async function readHostLines(terminal: LiveTerminal, request: TerminalLinesRequest) {
    // Exit is checked before the kind of terminal, so that a kept screen serves every kind.
    // Without one the caller falls back.
    if (terminal.exited) {
      const kept = exitScreens.linesOf(terminal)
      return kept && exitedLinesResult(kept, request)
    }
    if (!(terminal instanceof OrbiterPtySession) || !terminal.screenLinesReadable) return undefined
    const read = await terminal.readScreenLines(request.lines, orbiterMarkOf(request.afterLine))
    return read && orbiterLinesResult(read, request)
  }

  async function readHostText(terminal: LiveTerminal, { lines, afterLine }: TerminalLinesRequest) {
    if (!(terminal instanceof OrbiterPtySession) || !terminal.screenTextReadable) return undefined
    // The host is asked for a whole number of at least one line: 12.7 becomes 12, and 0 becomes 1.
    const read = await terminal.readScreenText(Math.max(1, Math.floor(lines)))
    return read && unnumbered(read.text.split('\n'), { lines, afterLine }, read.alternate)
  }

  const servesLines = (terminal: LiveTerminal): terminal is OrbiterPtySession =>
    terminal instanceof OrbiterPtySession && terminal.screenLinesServed

  function createSource(terminal: LiveTerminal): TerminalWaitSource {
    const { id } = terminal
    // Settled once per wait. A running terminal whose Orbiter serves lines gets no `readText`, an
    // exited one gets both ways of reading.
    const hostReads = servesLines(terminal)
    return {
      exited: () => !live.isLive(terminal) || terminal.exited,
      onOutput: (listener) => live.output.on(id, listener),
      onExit: (listener) => live.ends.on(id, listener),
      onPromptReturned: (listener) => live.programs.onPromptReturned(id, listener),
      async runState() {
        const pid = terminal.getPid()
        // Only a shell in the foreground counts as idle. A missing pid, a missing reader or any
        // other answer stays unknown.
        return pid !== null && (await readForeground?.(pid)) === 'shell' ? 'idle' : 'unknown'
      },
      ...(!(hostReads && !terminal.exited) && {
        readText: async (request) =>
          (await readHostLines(terminal, request)) ?? protocol.readText(id, request, { startMirror: !hostReads }),
      }),
      ...(hostReads && {
        // A line number of the mirror means nothing to the Orbiter, so no watch starts from one.
        watchScreen: (needle, from, onEvent) =>
          from?.source === 'mirror' ? undefined : terminal.watchScreen(needle, orbiterMarkOf(from), onEvent),
        readLines: (lines, afterLine) => readHostLines(terminal, { lines, ...(afterLine && { afterLine }) }),
        onReset: (listener) => live.resets.on(id, listener),
      }),
    }
  }

  return {
    getBuffer,
    async readTerminalLines(terminalId, request) {
      const terminal = live.get(terminalId)
      // A mirror is started only for a running terminal whose Orbiter does not serve lines itself.
      const startMirror = !terminal.exited && !servesLines(terminal)
      return (
        (await readHostLines(terminal, request)) ??
        (await protocol.readText(terminalId, request, { startMirror })) ??
        (await readHostText(terminal, request)) ??
        unnumbered(plainLines(getBuffer(terminalId)), request, terminal.isAltScreen())
      )
    },
    async waitForTerminal(terminalId, request) {
      const terminal = live.get(terminalId)
      // Only a wait for a match reads the mirror for long enough to need a hold on it.
      const release =
        request.until === 'match' && !servesLines(terminal) ? protocol.holdTextMirror(terminalId) : () => {}
      try {
        // The await keeps the hold until the wait has ended; a bare return would release it at
        // once.
        return await waitForTerminalText(createSource(terminal), request)
      } finally {
        release()
      }
    },
  }
}

const orbiterMarkOf = (mark: LineMark | undefined) =>
  mark?.source === 'orbiter' ? { epoch: mark.epoch, line: mark.line } : undefined

/** An answer whose lines have no lasting numbers, so that no later read can continue from them. */
function unnumbered(
  all: string[],
  { lines, afterLine }: TerminalLinesRequest,
  isAlternate: boolean,
): TerminalLinesResult {
  const from = Math.max(0, all.length - lines)
  return {
    lines: all.slice(from),
    firstLine: { source: 'mirror', line: from },
    nextLine: { source: 'mirror', line: all.length },
    truncated: afterLine !== undefined,
    screen: isAlternate ? 'alternate' : 'normal',
    source: 'mirror',
  }
}

function plainLines(output: string): string[] {
  let text = ''
  let from = 0
  for (let escape = output.indexOf('\x1b'); escape !== -1; escape = output.indexOf('\x1b', from)) {
    text += output.slice(from, escape)
    // A sequence without a known end drops the rest of the output. For 'a\x1b[1mb' the text gets
    // 'a', and reading goes on at 'b'.
    from = sequenceAt(output, escape)?.end ?? output.length
  }
  return (text + output.slice(from)).split(/\r?\n/)
}
