/*
 * Names what the terminal tools are handed: the database, the terminals, and of the approval queue
 * only `request`.
 */
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TerminalToolsPort } from '../ports/terminals/terminal-port.ts'

export interface TerminalToolPorts {
  db: AppDatabase
  approvals: Pick<ApprovalQueue, 'request'>
  terminals: TerminalToolsPort
}
