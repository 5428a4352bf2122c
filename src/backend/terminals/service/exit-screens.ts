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
  /** The largest stored text that draws a screen again, in bytes. */
  maxBytes: 2 * 1024 * 1024,
  kept: 50,
}

/** What could still be read from a terminal's host after the exit. */
interface ExitText {
  text?: ScreenText
  lines?: ScreenLines
}

/** Stores the last screens of terminals whose programs have ended, so that they outlive restarts. */
export interface ExitScreens {
  /**
   * Captures a terminal's last screen, and stores it if it is to be kept. Completes when that is done. It happens once
   * for each terminal, and never fails.
   */
  keepExitedScreen(terminal: LiveTerminal, exit?: TerminalExit): Promise<void>
  /**
   * Stores a shell that is about to be ended as stopped. Its Orbiter ends with it, so a back end that is killed before
   * it has stored the exit would find nothing. Never fails.
   */
  keepBeforeStop(terminal: LiveTerminal): Promise<void>
  /** Makes an exited terminal of an earlier back end show its last screen, which is loaded only when somebody looks. */
  showStored(terminal: ExitedTerminalSession): void
  /** The numbered lines of an exited terminal. */
  linesOf(terminal: LiveTerminal): ScreenLines | undefined
}

/** The text from a terminal's host. It counts as truncated when the host had lost older output or lines. */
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
  /** Whether a terminal stays after its exit, so that its screen must be stored. */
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

  /** Loads the last screen of a terminal from an earlier back end. Called when somebody wants to see it. */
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
