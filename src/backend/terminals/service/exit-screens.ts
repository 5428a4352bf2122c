import { gunzipSync, gzip } from 'node:zlib'
import { promisify } from 'node:util'
import { isRecord, parseJson } from '#common/json/read.ts'
import type { ScreenLines, ScreenText } from '#common/orbiter/screens.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ExitedTerminalRecord } from '#backend/storage/tables/terminals.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import { ExitedTerminalSession } from './exited-terminal.ts'
import type { LiveTerminal, TerminalExit } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'

export const exitScreenLimits = {
  /** Of the text that draws the screen again. */
  maxBytes: 2 * 1024 * 1024,
  kept: 50,
}

/** What a terminal's host could still read after the exit. */
interface ExitText {
  text?: ScreenText
  lines?: ScreenLines
}

/** Keeps what terminals showed when their programs ended, also over restarts. */
export interface ExitScreens {
  /** Completes once the terminal's last screen is fixed, and stored if it is to be kept. Done once for each; never fails. */
  keepExitedScreen(terminal: LiveTerminal, exit?: TerminalExit): Promise<void>
  /**
   * Stores a shell that is about to be ended as stopped. Its Orbiter goes with it, so a back end that is killed before
   * the exit is stored would find nothing of it. Never fails.
   */
  keepBeforeStop(terminal: LiveTerminal): Promise<void>
  /** Lets a terminal of an earlier back end show its last screen as soon as somebody looks. */
  showStored(terminal: ExitedTerminalSession): void
  /** Numbered lines of a terminal that has exited. */
  linesOf(terminal: LiveTerminal): ScreenLines | undefined
}

/** The text is cut when its host had lost older output, or lines of it. */
function hostTextOf({ text, lines }: ExitText = {}): { text: { text: string; truncated: boolean } } | undefined {
  return text && { text: { text: text.text, truncated: text.sinceSeq > 1 || lines?.truncated === true } }
}

const compress = promisify(gzip)

export function createExitScreens({
  db,
  live,
  logger,
  installId,
  qualifies,
}: {
  db: AppDatabase
  live: LiveTerminals
  logger: ScopedLogger
  installId: string
  /** The terminal is there to stay, and its screen worth keeping. */
  qualifies: (terminal: LiveTerminal) => boolean
}): ExitScreens {
  const { protocol, programs } = live
  const restoredText = new WeakMap<LiveTerminal, ExitText>()
  const keeping = new WeakMap<LiveTerminal, Promise<void>>()

  const exitTextOf = (terminal: LiveTerminal): ExitText | undefined => {
    if (!(terminal instanceof OrbiterPtySession)) return restoredText.get(terminal)
    const { text, lines } = terminal.exitScreen ?? {}
    return text || lines ? { ...(text && { text }), ...(lines && { lines }) } : undefined
  }

  function captureExitScreen(terminal: LiveTerminal, { exitCode, signal: exitSignal }: TerminalExit) {
    const { id, kind, commandId = null, openedBySessionId = null, cols, rows } = terminal
    const record: ExitedTerminalRecord = {
      terminalId: id,
      kind,
      commandId,
      commandLine: (terminal instanceof OrbiterPtySession && terminal.commandLine) || null,
      openedBySessionId,
      installId,
      cols,
      rows,
      exitCode,
      exitSignal,
      stopped: terminal.stopped,
      programStatus: programs.storedForm(id),
      exitedAt: terminal.exitedAt ?? new Date().toISOString(),
      altScreen: terminal.isAltScreen(),
    }
    return { record, repaint: protocol.exitRepaint(id) ?? '' }
  }

  async function freeze(terminal: LiveTerminal) {
    const { screen, ...exitText } = (terminal instanceof OrbiterPtySession && terminal.exitScreen) || {}
    await protocol
      .freezeScreen(terminal.id, { ...(screen && { screen }), ...hostTextOf(exitText) })
      .catch((err: unknown) => logger.warn('terminal screen freeze failed', { err, terminalId: terminal.id }))
  }

  /** Runs when somebody wants to see a terminal of an earlier back end. */
  function loadExitedScreen(terminal: ExitedTerminalSession) {
    const { id: terminalId } = terminal
    try {
      const stored = db.getTerminalExitScreenBlobs(terminalId)
      if (!stored) return logger.warn('exited terminal screen missing', { terminalId })
      protocol.recordOutput(terminalId, gunzipSync(stored.repaint).toString())
      const text = stored.exitText && parseJson(gunzipSync(stored.exitText).toString())
      if (isRecord(text)) restoredText.set(terminal, text as ExitText)
    } catch (err) {
      logger.warn('exited terminal screen unreadable', { err, terminalId })
    }
    protocol
      .freezeScreen(terminalId, hostTextOf(restoredText.get(terminal)))
      .catch((err: unknown) => logger.warn('terminal screen freeze failed', { err, terminalId }))
  }

  async function keep(terminal: LiveTerminal, exit: TerminalExit): Promise<void> {
    await freeze(terminal)
    if (!qualifies(terminal)) return
    const { id: terminalId } = terminal
    const { record, repaint } = captureExitScreen(terminal, exit)
    if (Buffer.byteLength(repaint) > exitScreenLimits.maxBytes) {
      return logger.info('exited terminal screen was over the keep ceiling; not kept', { terminalId })
    }
    const exitText = exitTextOf(terminal)
    const blobs = await Promise.all([compress(repaint), exitText ? compress(JSON.stringify(exitText)) : null])
    if (!qualifies(terminal) || db.isClosed()) return
    // An exit is the last thing that happens to a terminal.
    db.saveTerminalExitScreen(record, ...blobs, record.exitedAt)
    // Exit screens that are about to be dropped are read while they can be.
    const { kept } = exitScreenLimits
    for (const old of db.listTerminalExitScreensNewestFirst().slice(kept)) {
      protocol.fillDeferredOutput(old.terminalId)
    }
    db.keepNewestTerminalExitScreens(kept)
  }

  return {
    keepExitedScreen(terminal, exit = { exitCode: terminal.exitCode, signal: terminal.exitSignal }) {
      const kept =
        keeping.get(terminal) ??
        keep(terminal, exit).catch((err: unknown) =>
          logger.warn('keeping a terminal screen failed', { err, terminalId: terminal.id }),
        )
      keeping.set(terminal, kept)
      return kept
    },
    async keepBeforeStop(terminal) {
      try {
        const { record, repaint } = captureExitScreen(terminal, { exitCode: null, signal: null })
        const blob = await compress(Buffer.byteLength(repaint) > exitScreenLimits.maxBytes ? '' : repaint)
        if (keeping.has(terminal) || !live.isLive(terminal) || db.isClosed()) return
        db.saveTerminalExitScreen(record, blob, null, record.exitedAt)
      } catch (err) {
        logger.warn('keeping a terminal screen failed', { err, terminalId: terminal.id })
      }
    },
    showStored: (terminal) => protocol.deferOutput(terminal.id, () => loadExitedScreen(terminal)),
    linesOf(terminal) {
      protocol.fillDeferredOutput(terminal.id)
      return exitTextOf(terminal)?.lines
    },
  }
}
