import { isAsking } from '../activity/program-activity.ts'
import type { IdentitySearch } from '../terminal-run.ts'
import type { TerminalSession } from '../terminal-session.ts'
import { bindConversation, isClaimedByAnother, isWellFormedId, stopIdentitySearch } from './conversations.ts'

const maxAttempts = 6
/**
 * After this time, a turn is looked at less often for its conversation: it can last for hours, and a listing can cost a
 * process.
 */
const longTurnMs = 30_000
const longTurnPauses = 10

/**
 * Begins to search for the session's conversation. Programs list one only once it has been prompted, so the search
 * begins with the first turn.
 */
export function armIdentitySearch(session: TerminalSession): void {
  const { run, services } = session
  if (!run.terminalIdentity || run.terminalIdentity.resolution || run.timers.has('identity-listing')) return
  const isLongTurn = run.turnOpen && Date.now() - run.turnOpenedAt > longTurnMs && !run.terminalIdentity.candidate
  const pauseMs = services.times.identityListingMs * (isLongTurn ? longTurnPauses : 1)
  run.timers.set('identity-listing', pauseMs, () => resolveTerminalIdentity(session))
}

/** Finds the session's conversation as the one that the program's list has gained since the launch. */
async function resolveTerminalIdentity(session: TerminalSession): Promise<void> {
  const { terminalIdentity: search } = session.run
  if (!search || !session.isRunning) return
  search.resolution = list(session, search)
  await search.resolution
  search.resolution = undefined
  if (search.attempts >= maxAttempts) stopIdentitySearch(session)
  else armIdentitySearch(session)
}

async function list(session: TerminalSession, search: IdentitySearch): Promise<string | undefined> {
  const { id: sessionId, adapter, services } = session
  // A prompt waits behind the dialog, so there is no conversation to find yet.
  if ((await isAsking(session)) !== false) return undefined
  // Some programs store a conversation only when its first turn ends.
  if (!session.run.turnOpen) search.attempts++
  const listed = await adapter.terminalListSessionIds!(search.query).catch((err: unknown) =>
    services.logger.debug('terminal conversations could not be listed', { sessionId, err }),
  )
  if (!session.isRunning || session.run.terminalIdentity !== search) return undefined
  const isCandidate = (id: string) => isWellFormedId(id) && !search.baseline.has(id) && !isClaimedByAnother(session, id)
  const [only, ...others] = new Set(listed?.filter(isCandidate))
  const candidate = others.length === 0 && !isContended(session) ? only : undefined
  const isSteady = candidate !== undefined && candidate === search.candidate
  search.candidate = candidate
  return isSteady && bindConversation(session, candidate) ? candidate : undefined
}

/** Whether another program in the folder has worked, since this launch, on a conversation that nobody knows either. */
const isContended = (session: TerminalSession): boolean =>
  session.services.sessions
    .values()
    .some(
      (other) =>
        other !== session &&
        other.adapterId === session.adapterId &&
        other.worktreePath === session.worktreePath &&
        other.conversationScope === session.conversationScope &&
        !other.platformSessionId &&
        (isWorkingSince(other, session.run.startedAt) ||
          Date.parse(other.lastReceivedAt ?? '') > session.run.startedAt),
    )

/** Whether a session has worked since then. One that was stopped in its turn has done nothing since. */
const isWorkingSince = ({ run, isRunning, lastStateChangeAt }: TerminalSession, startedAt: number) =>
  run.turnOpen && (isRunning || lastStateChangeAt > startedAt)
