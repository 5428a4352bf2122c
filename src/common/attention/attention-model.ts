import type { AttentionModel } from '#common/attention/attention-targets.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'

export interface AttentionReads {
  tasks: readonly TaskSummary[]
  sessions: readonly SessionRecord[]
  terminals: readonly ListedTerminal[]
}

/** The terminal's program waits for the person. An agent's terminal is left out, because its session tells of it. */
export const isBlockedTerminal = ({ agentSessionId, exited, programStatus }: ListedTerminal): boolean =>
  !agentSessionId && !exited && programStatus.headline?.state === 'blocked'

const none = new Map<never, never>()

/** A task's stage and repositories say nothing of whether it waits, so the model leaves them out. */
export function buildAttentionModel({ tasks, sessions, terminals }: AttentionReads): AttentionModel & {
  askOrvaneChats: readonly SessionRecord[]
} {
  const sessionsByTaskId = new Map<string, SessionRecord[]>()
  const looseSessions: SessionRecord[] = []
  const askOrvaneChats: SessionRecord[] = []
  for (const session of sessions) {
    const { taskId, scope } = session
    const siblings = taskId === undefined ? undefined : sessionsByTaskId.get(taskId)
    if (siblings) siblings.push(session)
    else if (taskId !== undefined) sessionsByTaskId.set(taskId, [session])
    else (scope === 'panel' ? askOrvaneChats : looseSessions).push(session)
  }
  return {
    tasks,
    repos: [],
    sessionsByTaskId,
    looseSessions,
    askOrvaneChats,
    lastObservedStages: none,
    explicitStages: none,
    blockedTerminals: terminals.flatMap((terminal) => {
      const { id, taskId } = terminal
      return taskId && isBlockedTerminal(terminal) ? [{ id, taskId }] : []
    }),
    now: Date.now(),
  }
}
