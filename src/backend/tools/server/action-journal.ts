import { appendFileSync, renameSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { ActionJournal } from '#backend/agents/sessions/approvals/approval-executor.ts'

const maxJournalBytes = 5 * 1024 * 1024

/**
 * Writes one line for each approved action that ran. When the file is full a new one is begun, and the one before it is
 * kept.
 */
export function createActionJournal(dataDir: string): ActionJournal {
  const file = join(dataDir, 'approved-actions.jsonl')
  return {
    record(action) {
      if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > maxJournalBytes) renameSync(file, `${file}.old`)
      appendFileSync(file, `${JSON.stringify({ at: new Date().toISOString(), ...action })}\n`, { mode: 0o600 })
    },
  }
}
