import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export interface AccountMoveOptions {
  trigger?: string
  /** Picks the cut-off work up after the move. */
  resumeWork?: boolean
  stopLiveWork?: boolean
  holdParkedIsIdle?: boolean
  fromAccountId?: string | null
}

export interface AccountMoveResult {
  sessionId: string
  releasedHeldPrompts: number
  resumedWork: boolean
}

export async function continueSessionAs(
  _context: ManagerContext,
  _id: string,
  _accountId: string | null,
  _options: AccountMoveOptions = {},
): Promise<AccountMoveResult> {
  return unfinished('continueSessionAs')
}

/** The account that the session is being moved to; undefined while none is. */
export function accountMoveTarget(_context: ManagerContext, _id: string): string | null | undefined {
  return undefined
}

/** Gives up a move that is under way, because the session ends. */
export function abortAccountMove(_context: ManagerContext, _id: string): void {}

/** Called after every change of a session's state. */
export function retryDeferredAutomaticMove(_context: ManagerContext, _id: string): void {}
