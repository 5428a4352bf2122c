import { launchErrorCodes, type SessionRecord } from '#common/session/record.ts'
import type { SessionCardFacts, SessionRecovery } from './card-facts.ts'
import { isDormant } from '../status/session-facts.ts'

/** Errors after which a conversation can't be continued: the agent has lost it, or it isn't known whose it is. */
const lostConversationCodes = new Set([
  'account_unknown',
  'conversation_store_unrecorded',
  'resume_not_found',
  'resume_unavailable',
])

/** Whether the agent has failed to start, and another prompt wouldn't start it either. */
const cantStart = ({ lastError, state }: SessionRecord): boolean =>
  state === 'errored' && (launchErrorCodes as readonly (string | undefined)[]).includes(lastError?.code)

/** Whether the agent's process has ended with an error. */
const hasProcessEnded = (session: SessionRecord): boolean =>
  cantStart(session) || (session.state === 'errored' && session.process === null)

/** Whether no agent runs, and none will start by itself. */
export const isAtRest = (session: SessionRecord): boolean => isDormant(session) || hasProcessEnded(session)

/** Whether a prompt starts the session's agent. One that was stopped on purpose has to be resumed first. */
export const takesPrompts = (session: SessionRecord): boolean => session.state !== 'terminated' && !cantStart(session)

interface SessionSurroundings {
  canSignIn: boolean
  taskArchived: boolean
  /** The session's folder, when it is gone and can be made again. */
  missingPlace?: { kind: 'worktree' | 'folder'; autoRestore: boolean } | undefined
}

export function sessionCardFacts(
  session: SessionRecord,
  { canSignIn, missingPlace, taskArchived }: SessionSurroundings,
): SessionCardFacts {
  const { lastError, unconfirmedImport = false } = session
  const isLost = lastError !== undefined && lostConversationCodes.has(lastError.code)
  const hasEnded = !isLost && hasProcessEnded(session)
  const restart = hasEnded ? 'restart' : 'resume'
  const lost = unconfirmedImport ? 'discard' : 'start-new'
  // For a conversation that can't go on, a missing folder isn't restored.
  const place = isLost ? undefined : missingPlace
  const restoresArchivedHome = taskArchived && place !== undefined
  const resumesReclaimedHome = place?.autoRestore === true
  // A folder that the person has removed themselves is made again only when they say so.
  const lacksFolder = place !== undefined && !restoresArchivedHome && !resumesReclaimedHome
  // A restart looks for the earlier process again. If none is ever found, only the person can tell that it has ended.
  const isEndUnknown = !lacksFolder && lastError?.code === 'orbiter_identity_unknown'
  const recoveryOf = (): SessionRecovery => {
    if (lacksFolder) return 'remake-folder'
    if (isEndUnknown) return 'restart'
    return lastError?.code === 'auth_failed' && canSignIn ? 'sign-in' : 'none'
  }
  return {
    state: hasEnded || lacksFolder ? 'process-ended' : 'dormant',
    verb: isLost ? lost : restart,
    lastError: lacksFolder ? { code: 'worktree_missing', message: '' } : lastError,
    hostBridgedStop: lastError?.hostBridged === true,
    unconfirmedImport,
    restoresArchivedHome,
    resumesReclaimedHome,
    homeKind: place?.kind ?? session.homeKind,
    taskArchived,
    recoveryAction: recoveryOf(),
    offersResumeAnyway: isEndUnknown,
  }
}
