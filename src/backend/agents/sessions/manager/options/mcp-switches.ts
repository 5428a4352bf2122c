import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** Null takes the session's own switch away. */
export async function setSessionMcpServer(
  _context: ManagerContext,
  _id: string,
  _name: string,
  _isOn: boolean | null,
): Promise<void> {
  return unfinished('setSessionMcpServer')
}
