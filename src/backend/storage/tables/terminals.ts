import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, nullable, number, text, type Column } from './record-table.ts'

export interface TerminalMetadata {
  id: string
  worktreePath: string
  worktreeId: string | null
  repoId: string | null
  taskId: string | null
  label: string
  shell: string | null
  createdAt: string
  lastActiveAt: string
}

/** A terminal that has exited, kept with its last screen. */
export interface ExitedTerminalRecord {
  terminalId: string
  kind: 'command' | 'user'
  commandId: string | null
  /** The command that it ran; null for terminals without an Orbiter of their own. */
  commandLine: string | null
  openedBySessionId: string | null
  installId: string
  cols: number
  rows: number
  exitCode: number | null
  exitSignal: string | null
  /** Whether the terminal was stopped and did not end by itself. */
  stopped: boolean
  /** What the terminal's programs last said about themselves, in the terminal's own form. */
  programStatus: string | null
  exitedAt: string
  altScreen: boolean
}

/** The last screen of a terminal. Both texts are compressed. */
export interface TerminalExitScreen {
  repaint: Uint8Array
  exitText: Uint8Array | null
}

export interface TerminalStore {
  getTerminalMetadata(terminalId: string): TerminalMetadata | undefined
  getAllTerminalMetadata(): TerminalMetadata[]
  saveTerminalMetadata(terminal: TerminalMetadata): void
  /**
   * Deletes a terminal with its last screen. Nobody could open that any more, and it would take another one's place.
   * `deleteTerminalsForRepo` does the same.
   */
  deleteTerminalMetadata(terminalId: string): void
  /** Deletes the terminals of a repository, and answers how many those were. @uncalled */
  deleteTerminalsForRepo(repoId: string): number

  saveTerminalExitScreen(
    record: ExitedTerminalRecord,
    repaint: Uint8Array,
    exitText: Uint8Array | null,
    lastActiveAt: string,
  ): void
  /** The exited terminals, by the time of their last activity. */
  listTerminalExitScreensNewestFirst(): ExitedTerminalRecord[]
  keepNewestTerminalExitScreens(count: number): void
  getTerminalExitScreenBlobs(terminalId: string): TerminalExitScreen | undefined
}

/** The column for a terminal's kind. Anything but a command was opened by hand. */
const terminalKind: Column<'command' | 'user'> = {
  read: (stored) => (stored === 'command' ? 'command' : 'user'),
  write: (kind) => kind,
}

const notZero: Column<boolean> = { read: (stored) => stored !== 0, write: flag.write }

export function createTerminalStore(context: TableContext): TerminalStore {
  const { db, transaction } = context
  const terminals = createRecordTable<TerminalMetadata>(
    context,
    'terminals',
    {
      id: text,
      worktreePath: text,
      worktreeId: nullable(text),
      repoId: nullable(text),
      taskId: nullable(text),
      label: text,
      shell: nullable(text),
      createdAt: text,
      lastActiveAt: text,
    },
    ['id'],
  )
  const selectOne = terminals.select('WHERE id = ?')
  const selectAll = terminals.select('ORDER BY created_at, id')
  const deleteOne = db.prepare('DELETE FROM terminals WHERE id = ?')
  const deleteOfRepo = db.prepare('DELETE FROM terminals WHERE repo_id = ?')
  const deleteExitedOfRepo = db.prepare(
    'DELETE FROM exited_terminals WHERE terminal_id IN (SELECT id FROM terminals WHERE repo_id = ?)',
  )

  const exited = createRecordTable<ExitedTerminalRecord>(
    context,
    'exited_terminals',
    {
      terminalId: text,
      kind: terminalKind,
      commandId: nullable(text),
      commandLine: nullable(text),
      openedBySessionId: nullable(text),
      installId: text,
      cols: number,
      rows: number,
      exitCode: nullable(number),
      exitSignal: nullable(text),
      stopped: notZero,
      programStatus: nullable(text),
      exitedAt: text,
      altScreen: notZero,
    },
    ['terminalId'],
  )
  const newestFirst = 'ORDER BY last_active_at DESC, rowid DESC'
  const selectExited = exited.select(newestFirst)
  const deleteExited = db.prepare('DELETE FROM exited_terminals WHERE terminal_id = ?')
  const insertExited = db.prepare(`
    INSERT INTO exited_terminals (terminal_id, kind, command_id, command_line, opened_by_session_id, install_id,
      cols, rows, exit_code, exit_signal, stopped, program_status, exited_at, alt_screen, repaint, exit_text, last_active_at)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`)
  const deleteOldest = db.prepare(`
    DELETE FROM exited_terminals WHERE terminal_id NOT IN (
      SELECT terminal_id FROM exited_terminals ${newestFirst} LIMIT ?)`)
  const selectScreen = db.prepare<{ repaint: Uint8Array; exitText: Uint8Array | null }>(
    'SELECT repaint, exit_text AS exitText FROM exited_terminals WHERE terminal_id = ?',
  )

  return {
    getTerminalMetadata: (terminalId) => selectOne.get(terminalId),
    getAllTerminalMetadata: () => selectAll.all(),
    saveTerminalMetadata: (terminal) => terminals.save(terminal),
    deleteTerminalMetadata: (terminalId) =>
      transaction(() => {
        deleteExited.run(terminalId)
        deleteOne.run(terminalId)
      }),
    deleteTerminalsForRepo: (repoId) =>
      transaction(() => {
        deleteExitedOfRepo.run(repoId)
        return deleteOfRepo.run(repoId).changes
      }),

    saveTerminalExitScreen(record, repaint, exitText, lastActiveAt) {
      const { terminalId, kind, commandId, commandLine, openedBySessionId, installId, cols, rows } = record
      const { exitCode, exitSignal, stopped, programStatus, exitedAt, altScreen } = record
      const opened = [terminalId, kind, commandId, commandLine, openedBySessionId, installId, cols, rows]
      const ended = [exitCode, exitSignal, stopped ? 1 : 0, programStatus, exitedAt, altScreen ? 1 : 0]
      transaction(() => {
        deleteExited.run(terminalId)
        insertExited.run(...opened, ...ended, repaint, exitText, lastActiveAt)
      })
    },
    listTerminalExitScreensNewestFirst: () => selectExited.all(),
    keepNewestTerminalExitScreens: (count) => void deleteOldest.run(count),
    getTerminalExitScreenBlobs: (terminalId) => selectScreen.get(terminalId),
  }
}
