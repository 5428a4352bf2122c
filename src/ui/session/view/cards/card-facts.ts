import { recordOf } from '#common/json/read.ts'
import type { LaunchFailureCause } from '#common/records/launch-failure.ts'
import type { SessionError } from '#common/session/record.ts'
import type { MessageKey, PlainMessageKey } from '#contract/messages/english.ts'
import type { ButtonVariant } from '#ui/components/primitives/button/button.tsx'

/** The main action of a card. */
export type SessionCardVerb = 'resume' | 'restart' | 'start-new' | 'archive' | 'discard' | 'delete'

/** What has to be fixed before the session can continue. */
export type SessionRecovery = 'none' | 'sign-in' | 'remake-folder' | 'restart'

/** The facts that decide about the card of a stopped session. */
export interface SessionCardFacts {
  /** `process-ended`: the agent's process ended with an error. */
  state: 'process-ended' | 'dormant'
  verb: SessionCardVerb
  lastError?: SessionError | undefined
  /** The agent runs outside of Orvane's sandbox, so it isn't known whether it has stopped. */
  hostBridgedStop?: boolean
  /** The person's organisation doesn't allow this agent. */
  launchBlocked?: boolean
  /** The session was taken over from an agent program, and the person hasn't confirmed that yet. */
  unconfirmedImport?: boolean
  recoveryAction?: SessionRecovery | undefined
  /** The session can also be resumed without the fix. */
  offersResumeAnyway?: boolean
  /** The session's worktree was cleaned up, and would be made again. */
  resumesReclaimedHome?: boolean
  /** The session's folder was removed when its task was archived. */
  restoresArchivedHome?: boolean
  homeKind?: string | undefined
  /** Orvane could not reconnect to the process that runs the agent. */
  orbiterDetached?: boolean
  taskArchived?: boolean
}

export interface SessionCardBadge {
  tone: 'danger' | 'neutral'
  badgeKey: PlainMessageKey
  dot: 'solid' | 'hollow'
}

const danger = (name: 'cantStart' | 'unableToResume' | 'signInFailed' | 'disconnected' | 'folderMissing') =>
  ({ tone: 'danger', badgeKey: `session.card.badge.${name}`, dot: 'solid' }) as const

const badges: Readonly<Record<string, SessionCardBadge>> = {
  previous_process_running: danger('unableToResume'),
  orbiter_identity_unknown: danger('unableToResume'),
  auth_failed: danger('signInFailed'),
  binary_missing: danger('cantStart'),
  incompatible_runtime: danger('cantStart'),
  spawn_failed: danger('cantStart'),
  orbiter_start_failed: danger('cantStart'),
  session_link_lost: danger('disconnected'),
  worktree_missing: danger('folderMissing'),
}

/** `folderRemoved`: Orvane itself has removed the session's folder. */
export function sessionCardBadge(
  { lastError }: Pick<SessionCardFacts, 'lastError'>,
  state: SessionCardFacts['state'],
  cantStart = false,
  folderRemoved: unknown = null,
): SessionCardBadge | null {
  if (cantStart) return danger('cantStart')
  if (state !== 'process-ended' || !lastError) return null
  if (lastError.code === 'worktree_missing' && folderRemoved) {
    return { tone: 'neutral', badgeKey: 'session.card.badge.folderRemoved', dot: 'hollow' }
  }
  return Object.hasOwn(badges, lastError.code) ? badges[lastError.code]! : null
}

/**
 * The text of a card. `named` texts contain the agent's name. `modelUnavailableText` writes the one for
 * `model-unavailable`.
 */
export type SessionCardSentence =
  | { kind: 'named' | 'plain'; key: MessageKey }
  | { kind: 'model-unavailable'; key?: undefined }

const plain = (key: MessageKey): SessionCardSentence => ({ kind: 'plain', key })
const named = (key: MessageKey): SessionCardSentence => ({ kind: 'named', key })

const endSentences: Readonly<Record<string, SessionCardSentence>> = {
  previous_process_running: named('agent.error.previousProcessRunning'),
  orbiter_identity_unknown: plain('agent.error.orbiterIdentityUnknown'),
  auth_failed: named('session.card.sentence.authFailed'),
  binary_missing: named('session.card.sentence.binaryMissing'),
  incompatible_runtime: named('session.card.sentence.incompatibleRuntime'),
  spawn_failed: named('agent.error.spawnFailed'),
  session_link_lost: plain('agent.error.sessionLinkLost'),
  worktree_missing: plain('session.card.sentence.folderMissing'),
}

const orbiterSentences: Record<LaunchFailureCause, MessageKey> = {
  'disk-full': 'agent.error.orbiterDiskFull',
  blocked: 'agent.error.orbiterBlocked',
  'not-executable': 'agent.error.orbiterNotExecutable',
}

export function processEndedSentence(error: SessionError | undefined, hostBridgedStop = false): SessionCardSentence {
  const code = error?.code ?? ''
  if (code === 'previous_process_running' && hostBridgedStop) return named('agent.error.previousProcessRunningHost')
  if (code === 'orbiter_start_failed') {
    const cause = recordOf(error?.orbiter)?.cause as LaunchFailureCause | undefined
    return plain((cause && orbiterSentences[cause]) ?? 'agent.error.orbiterStartFailed')
  }
  if (Object.hasOwn(endSentences, code)) return endSentences[code]!
  return error?.hostCode === 'model_unavailable'
    ? { kind: 'model-unavailable' }
    : named('session.card.sentence.processEnded')
}

export function sessionCardSentence(facts: SessionCardFacts): SessionCardSentence | null {
  const { hostBridgedStop, lastError, verb } = facts
  if (facts.restoresArchivedHome) {
    const home = facts.homeKind === 'folder' ? 'archivedFolderRemoved' : 'archivedWorktreeRemoved'
    return plain(`session.card.sentence.${home}`)
  }
  if (facts.resumesReclaimedHome) return plain('session.card.sentence.worktreeCleanedUp')
  if (facts.launchBlocked) return named('agent.error.blockedByOrg')
  if (facts.state === 'process-ended') return processEndedSentence(lastError, hostBridgedStop)
  switch (verb) {
    case 'resume':
      if (facts.orbiterDetached) return plain('session.dormant.orbiterReconnectFailed')
      return facts.taskArchived ? plain('session.card.sentence.stoppedWithArchivedTask') : null
    case 'discard':
      return named('session.card.sentence.unresumableDiscard')
    case 'start-new':
      return plain('session.card.sentence.startNewConversation')
    case 'archive':
      return named('session.card.sentence.unresumableArchive')
    default:
      return named('session.card.sentence.unresumableDelete')
  }
}

export interface SessionCardAction {
  id: SessionCardVerb | 'resume-anyway' | 'recover'
  variant: Extract<ButtonVariant, 'primary' | 'quiet' | 'destructive-outline'>
}

const actions: Record<SessionCardVerb, SessionCardAction[]> = {
  resume: [{ id: 'resume', variant: 'primary' }],
  restart: [{ id: 'restart', variant: 'primary' }],
  'start-new': [{ id: 'start-new', variant: 'primary' }],
  archive: [
    { id: 'start-new', variant: 'primary' },
    { id: 'archive', variant: 'quiet' },
  ],
  discard: [{ id: 'discard', variant: 'quiet' }],
  delete: [{ id: 'delete', variant: 'destructive-outline' }],
}

const resumeAnyway: SessionCardAction = { id: 'resume-anyway', variant: 'destructive-outline' }

/** The card's actions, in the order of its buttons. */
export function sessionCardActions(facts: SessionCardFacts): SessionCardAction[] {
  const { recoveryAction = 'none', verb } = facts
  if (facts.launchBlocked) {
    if (facts.unconfirmedImport) return actions.discard
    return verb === 'delete' ? actions.delete : [{ id: 'archive', variant: 'primary' }]
  }
  if (facts.hostBridgedStop) return [resumeAnyway]
  if (facts.state !== 'process-ended' || recoveryAction === 'none') return actions[verb]
  if (facts.offersResumeAnyway) return [resumeAnyway, { id: 'recover', variant: 'quiet' }]

  const recover: SessionCardAction = { id: 'recover', variant: 'primary' }
  // Resuming stays on offer beside the sign-in, since the person may have signed in elsewhere.
  const keepsVerb = recoveryAction === 'sign-in' && (verb === 'resume' || verb === 'restart')
  const startsNew = verb === 'start-new' && !facts.resumesReclaimedHome
  return keepsVerb || startsNew ? [recover, { id: verb, variant: 'quiet' }] : [recover]
}
