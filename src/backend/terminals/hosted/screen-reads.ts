import type {
  ListedProcess,
  ProcessListReport,
  PtyExit,
  PtyScreenReport,
  PtyTextReport,
} from '#common/orbiter/frames.ts'
import type { ScreenHeader, ScreenLines, ScreenMark, ScreenModel, ScreenText } from '#common/orbiter/screens.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { OrbiterModelRead, type SentRead } from '../orbiter-link/model-read.ts'
import type { HostScreen } from '../views/terminal.ts'
import type { HostedOutput } from './hosted-output.ts'
import type { HostedTerminal } from './hosted-terminal.ts'

/** The last screen of a hosted terminal. */
export interface HostedExitScreen {
  screen?: HostScreen
  text?: ScreenText
  lines?: ScreenLines
}

/** The screen as its Orbiter knows it. `stale`: the Orbiter has not read all output yet, and may have in a moment. */
export type SourceScreen = { screen: HostScreen } | { stale: true }

interface TextRequest {
  rows: number
  /** Whether to answer lines with their numbers. */
  isNumbered: boolean
  after?: ScreenMark
}

const waitMs = { screen: 1000, text: 2000, processes: 3000 }

/** Reads the screen from the Orbiter. A read has no result while the Orbiter is out of reach. */
export class ScreenReads {
  readonly #terminal: HostedTerminal
  readonly #output: HostedOutput

  /** The read loop that brings the answers; undefined while there is none. */
  pump: unknown

  readonly screenReads = new OrbiterModelRead<{ isFresh: boolean }, PtyScreenReport, SourceScreen>(
    {
      send: () => this.#send((connection) => connection.supportsPtyScreenRead && connection.requestPtyScreen()),
      // A fresh read shows what happened up to now, which one that is on its way may not.
      shares: (_, { isFresh }) => !isFresh,
      take: (answer) => this.sourceScreen(answer),
    },
    waitMs.screen,
  )

  readonly textReads = new OrbiterModelRead<TextRequest, PtyTextReport, PtyTextReport>(
    {
      send: ({ rows, isNumbered, after }) =>
        this.#send((connection) => {
          if (isNumbered) return connection.supportsPtyScreenLines && connection.requestPtyLines(rows, after)
          return connection.supportsPtyScreenText && connection.requestPtyText(rows)
        }),
      shares: (inFlight, request) => JSON.stringify(inFlight) === JSON.stringify(request),
      take: (answer) => answer,
    },
    waitMs.text,
  )

  readonly processReads = new OrbiterModelRead<null, ProcessListReport, ListedProcess[]>(
    {
      send: () => this.#send((connection) => connection.supportsProcessList && connection.requestProcessList()),
      shares: () => true,
      take: ({ processes }) => processes,
    },
    waitMs.processes,
  )

  constructor(terminal: HostedTerminal, output: HostedOutput) {
    this.#terminal = terminal
    this.#output = output
  }

  readScreen(isFresh = false): Promise<SourceScreen | undefined> {
    return this.screenReads.read({ isFresh })
  }

  async readScreenLines(rows: number, after?: ScreenMark): Promise<ScreenLines | undefined> {
    return (await this.textReads.read({ rows, isNumbered: true, ...(after && { after }) }))?.lines
  }

  async readScreenText(rows: number): Promise<ScreenText | undefined> {
    return (await this.textReads.read({ rows, isNumbered: false }))?.text
  }

  readProcesses(): Promise<ListedProcess[] | undefined> {
    return this.processReads.read(null)
  }

  abandon(pump: unknown): void {
    for (const reads of [this.screenReads, this.textReads, this.processReads]) reads.abandon(pump)
  }

  sourceScreen({ screen, declined }: PtyScreenReport): SourceScreen | undefined {
    if (!screen) {
      this.#terminal.logger.debug('orbiter declined its screen', { terminalId: this.#terminal.id, reason: declined })
      return declined === 'stale' ? { stale: true } : undefined
    }
    const isAhead = screen.throughSeq > this.#output.lastOutputSeq || screen.sinceSeq > this.#output.knownSinceSeq
    return isAhead ? undefined : { screen: hostScreenOf(screen) }
  }

  /** The parts of an exit that show the terminal as it was at its end. */
  exitScreenOf(exit?: PtyExit, fallback?: ScreenModel): HostedExitScreen | undefined {
    const { cols, rows } = this.#terminal
    const { lastOutputSeq, knownSinceSeq } = this.#output
    const isLast = ({ throughSeq }: ScreenHeader) => throughSeq === lastOutputSeq
    const isKnown = (part: ScreenHeader) => isLast(part) && part.sinceSeq <= knownSinceSeq
    const screen = exit?.screen ?? fallback
    const { text, lines } = exit ?? {}
    const kept: HostedExitScreen = {
      ...(screen &&
        isKnown(screen) &&
        screen.cols === cols &&
        screen.rows === rows && { screen: { ...hostScreenOf(screen), continuation: '' } }),
      ...(text && isKnown(text) && { text }),
      // Nothing on them changes any more.
      ...(lines && isLast(lines) && { lines: { ...lines, mutableFrom: lines.end, open: false } }),
    }
    return Object.keys(kept).length > 0 ? kept : undefined
  }

  #send(request: (connection: OrbiterConnection) => number | false): SentRead | undefined {
    const { connection, id: terminalId, logger } = this.#terminal
    if (!connection || !this.pump) return undefined
    try {
      const id = request(connection)
      return id === false ? undefined : { id, connection, pump: this.pump }
    } catch (err) {
      logger.debug('terminal read refused', { err, terminalId })
      return undefined
    }
  }
}

function hostScreenOf({ throughSeq, cols, rows, alternate, rendered, continuationB64 }: ScreenModel): HostScreen {
  const continuation = Buffer.from(continuationB64, 'base64').toString()
  return { throughSeq, cols, rows, alternate, rendered, continuation }
}
