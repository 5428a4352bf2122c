/*
 * Builds the sources of notices about sessions, approvals and terminal programs around one shared
 * schedule, and ties them to the back end's events. Nothing is noted until `follow` is called: it
 * first goes through the present state of each source and then listens for changes. The function
 * that `follow` answers ends both the listening and the schedule.
 */
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createApprovalNotices } from './approval-notices.ts'
import type { NoticeSchedule } from './notice-schedule.ts'
import type { WordsFor } from './notice-words.ts'
import { createProgramNotices } from './program-notices.ts'
import { createSessionNotices } from './session-notices.ts'

/** The services about whose events notices are sent. */
export interface NoticeSources {
  events: BackendEventEmitter
  agent: Pick<AgentSessionManager, 'listSessions' | 'findSessionRecord'>
  approvals: Pick<ApprovalQueue, 'listPending'>
  readLastReply: (sessionId: string) => Promise<string>
  listTerminals: Parameters<typeof createProgramNotices>[0]['listTerminals']
  logger: ScopedLogger
}

/** Schedules notices about what agents and programs of tasks want from the person, and what they have finished. */
export function createNotices(options: NoticeSources & { schedule: NoticeSchedule; wordsFor: WordsFor }) {
  const { events, agent, approvals, schedule } = options
  const sessions = createSessionNotices(options)
  const waitingApprovals = createApprovalNotices({
    ...options,
    listApprovals: () => approvals.listPending(),
    findSession: (id) => agent.findSessionRecord(id),
  })
  const programs = createProgramNotices(options)

  return {
    // Programs in terminals are left out of this sum, which the notifier sends along as the badge.
    countWaiting: () => sessions.countWaiting() + waitingApprovals.countPending(),
    follow(): () => void {
      sessions.noteAll(agent.listSessions())
      waitingApprovals.noteChange()
      // Needed once, because the schedule may begin with notices stored by an earlier back end,
      // whose programs may have gone on since.
      programs.withdrawOver()
      const stopListening = listen(events, {
        'state-changed': sessions.note,
        'sessions-changed': (all) => sessions.noteAll(all),
        'approvals-changed': () => waitingApprovals.noteChange(),
        'terminal-program-status-changed': programs.note,
      })
      return () => {
        stopListening()
        // Drops timers and entries without withdrawing anything, so notices stay on the devices.
        // The stored ones are taken up by the next schedule.
        schedule.clear()
      }
    },
  }
}
