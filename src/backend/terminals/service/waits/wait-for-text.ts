import type { LineMark, TerminalLinesRequest, TerminalLinesResult } from '#common/terminal/lines.ts'
import { abortError, timerDelay } from '#backend/foundation/processes/sleep.ts'
import type { ScreenWatchEvent } from '#backend/terminals/hosted/screen-waits.ts'
import { searchedLines, watchScreenForMatch } from './screen-match.ts'
import { StreamMatcher } from './stream-matcher.ts'

export interface TerminalWaitRequest {
  /** What to wait for. Any other word waits for the exit alone. */
  until: 'match' | 'prompt' | 'quiet' | (string & {})
  /** The text to look for. */
  match?: string
  /** A mark; only text after it counts. */
  afterLine?: LineMark
  timeoutMs: number
  /** How long a terminal must print nothing to count as quiet. */
  quietMs?: number
  signal?: AbortSignal
}

export type TerminalWaitAnswer = 'matched' | 'exited' | 'prompt' | 'quiet' | 'timedOut'

/** `resync`: the host repeats earlier output, until `resynced`. `reset`: the output begins anew. */
export type OutputReset = 'resync' | 'resynced' | 'reset'

type Unsubscribe = () => void

/** The terminal that is waited for. Every method that adds a listener answers a function that removes it. */
export interface TerminalWaitSource {
  exited(): boolean
  onOutput(listener: (data: string) => void): Unsubscribe
  onExit(listener: () => void): Unsubscribe
  onPromptReturned(listener: () => void): Unsubscribe
  /** The state of the terminal's program. `idle`: the shell waits for a command. */
  runState(): Promise<string>
  /** Reads lines; undefined when that isn't possible now. */
  readText?(request: TerminalLinesRequest): Promise<TerminalLinesResult | undefined>

  /* Only of terminals whose host searches its screen itself */
  watchScreen?(
    needle: string,
    from: LineMark | undefined,
    onEvent: (event: ScreenWatchEvent) => void,
  ): Unsubscribe | undefined
  readLines?(rows: number, after: LineMark | undefined): Promise<TerminalLinesResult | undefined>
  onReset?(listener: (kind: OutputReset) => void): Unsubscribe
}

const defaultQuietMs = 2000

/** Waits until one of several things happens in a terminal, and answers the first one. */
export async function waitForTerminalText(
  source: TerminalWaitSource,
  request: TerminalWaitRequest,
): Promise<TerminalWaitAnswer> {
  const { until, match = '', timeoutMs, signal } = request
  signal?.throwIfAborted()
  if (until === 'match' && match === '') throw new Error('Waiting for a match needs text to match')
  using cleanup = new DisposableStack()
  const { promise, resolve, reject } = Promise.withResolvers<TerminalWaitAnswer>()

  const timer = setTimeout(() => resolve('timedOut'), timerDelay(Math.max(0, timeoutMs)))
  timer.unref()
  cleanup.defer(() => clearTimeout(timer))
  if (signal) {
    const abort = () => reject(abortError(signal) as Error)
    signal.addEventListener('abort', abort)
    cleanup.defer(() => signal.removeEventListener('abort', abort))
  }
  cleanup.defer(source.onExit(() => resolve('exited')))

  if (until === 'match') {
    const settle = () => resolve('matched')
    if (!watchScreenForMatch(source, { match, afterLine: request.afterLine }, settle, cleanup)) {
      const searched = searchText(source, request, settle, cleanup)
      if (source.exited()) void searched.then(() => resolve('exited'))
    }
  } else if (source.exited()) {
    resolve('exited')
  } else if (until === 'prompt') {
    cleanup.defer(source.onPromptReturned(() => resolve('prompt')))
    void source.runState().then(
      (state) => state === 'idle' && resolve('prompt'),
      () => {},
    )
  } else if (until === 'quiet') {
    cleanup.defer(awaitQuiet(source, request.quietMs ?? defaultQuietMs, () => resolve('quiet')))
  }
  return await promise
}

function awaitQuiet(source: TerminalWaitSource, quietMs: number, onQuiet: () => void): Unsubscribe {
  const quiet = setTimeout(onQuiet, timerDelay(Math.max(0, quietMs)))
  quiet.unref()
  const stop = source.onOutput(() => void quiet.refresh())
  return () => {
    clearTimeout(quiet)
    stop()
  }
}

/**
 * Searches new output and, with a mark, also the text that stands after it already. Completes when that text was
 * searched.
 */
async function searchText(
  source: TerminalWaitSource,
  { match = '', afterLine }: TerminalWaitRequest,
  onMatched: () => void,
  cleanup: DisposableStack,
): Promise<void> {
  const matcher = new StreamMatcher(match)
  cleanup.defer(source.onOutput((data) => matcher.read(data) && onMatched()))
  const read = afterLine && (await source.readText?.({ lines: searchedLines, afterLine }).catch(() => undefined))
  if (read?.lines.join('\n').includes(match)) onMatched()
}
