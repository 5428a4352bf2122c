import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export interface AffectedSession {
  id: string
  taskId: string | null
  archived: boolean
  lastActiveAt: string
  live: boolean
}

/** Which sessions outlive the removal of an account, and which go with it. */
export interface AccountRemovalImpact {
  keep: AffectedSession[]
  purge: AffectedSession[]
}

export function accountRemovalImpact(_context: ManagerContext, _accountId: string): AccountRemovalImpact {
  return unfinished('accountRemovalImpact')
}

/** `commit` removes the account itself, once its sessions have ended. */
export async function removeAccountSessions(
  _context: ManagerContext,
  _accountId: string,
  _impact: AccountRemovalImpact,
  _commit: () => unknown,
): Promise<AccountRemovalImpact & { terminated: number }> {
  return unfinished('removeAccountSessions')
}
