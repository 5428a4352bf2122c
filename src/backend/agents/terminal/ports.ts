import type { TrackUsage } from '#contract/usage-events.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { ChatSessionServices } from '#backend/agents/sessions/chat/session-services.ts'
import type { Inbox } from '#backend/agents/sessions/inbox/inbox-service.ts'
import type { TranscriptFeeds } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import type { TerminalSubmissionRecovery } from '#backend/agents/sessions/submissions/submission-recovery.ts'
import type { TerminalSessionReports } from '#backend/agents/sessions/manager/terminal-reports.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { OrbiterLifecycle } from '#backend/terminals/orbiter-host/orbiter-lifecycle.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { TerminalHooks } from './hooks/terminal-hooks.ts'
import type { SessionFolders } from './session-folders.ts'
import type { ChildRunRecorder } from './transcripts/child-runs.ts'

/** The services that agents in terminals use. */
export interface TerminalAgentPorts extends Pick<
  ChatSessionServices,
  'agentEnvironment' | 'preTrusts' | 'recordFact' | 'workspaceMcp'
> {
  db: AppDatabase
  /**
   * Used whole, like the database, the logger and the launching service, not as a chosen set of
   * methods.
   */
  events: BackendEventEmitter
  logger: ScopedLogger
  /**
   * Gives observed settings the cached capabilities to be checked against, and takes in the rate
   * limits that a program reports.
   */
  launching: AgentLaunching
  terminals: Pick<
    TerminalService,
    | 'closeTerminalAndWait'
    | 'closeTerminalIfExited'
    | 'getBuffer'
    | 'getProgramStatusSummary'
    | 'getTerminalPid'
    | 'holdKeys'
    | 'onOutput'
    | 'readTerminalLines'
    | 'saveAgentRecovery'
    | 'sendInput'
    | 'startTerminal'
    | 'waitForTerminalExit'
  >
  /** Without it, agents end with the back end. */
  orbiters: Pick<OrbiterLifecycle, 'getExisting' | 'identityLiveness' | 'stopExisting'> | undefined
  /**
   * Carries an answer back to a hook that is still held. The caller must check the result, since
   * an answer that isn't taken has to be given in the terminal.
   */
  hooks: TerminalHooks
  feeds: Pick<TranscriptFeeds, 'continuationSource' | 'endProcess' | 'poke' | 'readTitle' | 'stop'>
  childRuns: ChildRunRecorder
  inbox: Pick<Inbox, 'notePersonTurn' | 'noteStopped' | 'pointerFor' | 'recheckOwedWake' | 'told'>
  /**
   * Sent items are tied to the id of their prompt, so a send can be reverted by that id without
   * listing the items again.
   */
  reviewItems: {
    markSent(sessionId: string, itemIds: readonly string[], promptId: string): unknown
    revertSend(sessionId: string, promptId: string): unknown
  }
  submissions: Pick<TerminalSubmissionRecovery, 'save' | 'settle'>
  /** Asked at each use: the manager is built after this service. */
  manager: () => TerminalSessionReports
  folders: SessionFolders
  /**
   * Files in a task's folder may be read without asking the person, so what is put there widens
   * what an agent can read.
   */
  attachments: { staging: string; ofTask: (taskId: string | null) => string }
  /** Whether changes of the worktree are announced by a watcher. */
  isWatched: (worktreePath: string) => boolean
  /** Reads an account's login again: a person can sign in and out inside the program. */
  refreshLogin: (adapterId: string, accountId: string | null) => void
  /**
   * May be undefined, so callers use an optional call.
   */
  track: TrackUsage | undefined
}
