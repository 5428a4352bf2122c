import type { SessionRecord } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Writes a live session's row. */
export function persistSession(
  _context: ManagerContext,
  _record: SessionRecord,
  _options: { preserveState?: boolean; rememberState?: SessionState } = {},
): void {
  unfinished('persistSession')
}

/** False when the conversation is not the manager's to store. */
export function saveSessionRecord(_context: ManagerContext, _record: SessionRecord): boolean {
  return unfinished('saveSessionRecord')
}
