import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

/** An account is signed in again: starts the sessions that waited for it. */
export function noteSignInRecovered(_context: ManagerContext, _adapterId: string, _accountId: string | null): void {
  unfinished('noteSignInRecovered')
}
