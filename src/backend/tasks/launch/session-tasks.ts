import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { ResumableSessionInput, SessionTaskInput, SessionTaskResult } from '#common/tasks/launch.ts'
import { SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import { nameFromPrompt, placeholderTaskName } from '../naming/prompt-name.ts'
import { bindSessionDirectory, givePlaceToTask } from '../places/session-place.ts'
import { requireTask, TaskRequestRefusal } from '../service/task-errors.ts'
import { toTaskSummary } from '../service/task-summary.ts'
import type { LaunchParts } from './launch-parts.ts'
import { reportPreparedTaskLaunched } from './launch-report.ts'

interface Conversation {
  sessionId: string
  adapterId: string
  cwd: string
  name: string
  projectId: string | null | undefined
  target: { kind: 'live'; sessionId: string } | { kind: 'stored'; session: ResumableSessionInput }
}

const runsHereAlready = () =>
  new TaskRequestRefusal('This session runs in Orvane already. Start a task from it instead.')

/** Makes tasks of conversations that were begun directly in an agent program. */
export function createSessionTasks(parts: Pick<LaunchParts, 'agent' | 'catalog' | 'db' | 'git' | 'tasks' | 'track'>) {
  const { agent, db, tasks } = parts
  /** Handles one request at a time for each conversation, because two at once would leave one of their tasks empty. */
  const turns = createKeyedQueue()

  /** The task that a former request for the same conversation has made, which is then answered again. */
  function findMade(sessionId: string | undefined): SessionTaskResult | undefined {
    const taskId = sessionId && db.getSessionMetadata(sessionId)?.taskId
    const task = taskId && db.getTaskSummary(taskId)
    return task ? { task: toTaskSummary(task), sessionId } : undefined
  }

  async function makeTask({ sessionId, adapterId, cwd, name, projectId, target }: Conversation) {
    const bound = await bindSessionDirectory(parts, sessionId, { cwd })
    const { repoConfig, worktreeId, worktreePath, exactRoot } = bound.target
    const { repoId } = repoConfig
    const { id: taskId } = await tasks.createTask(nameFromPrompt(name) || placeholderTaskName, '', projectId)
    let continued: unknown
    try {
      await givePlaceToTask(parts, taskId, bound)
      // One that was begun in a folder inside the place goes on there: its program finds it by that folder.
      continued = await agent.continueConversation({ taskId, target, ...(exactRoot && { repoId, worktreeId }) })
      if (recordOf(continued)?.taskId !== taskId) throw runsHereAlready()
    } catch (err) {
      // A session that has come to the task would go with it.
      if (db.getSessionsForTask(taskId).length === 0) await tasks.deleteTasks([taskId])
      throw err
    }
    const place = { repoId, worktreeId, worktreePath, branch: null, head: null, isMainWorktree: false, base: null }
    const outcome = {
      taskId,
      worktrees: [place],
      errors: [],
      timings: {},
      outcomes: [{ repoId, kind: 'skipped' as const }],
    }
    reportPreparedTaskLaunched(parts, outcome, adapterId, `${target.kind}-session`)
    return {
      task: toTaskSummary(requireTask(db, taskId)),
      sessionId: textOf(recordOf(continued)?.id) ?? sessionId,
      ...(bound.addedRepo && { addedRepo: bound.addedRepo }),
    }
  }

  return {
    /** Makes a task of a conversation that runs outside of Orvane now. */
    fromLiveSession: ({ sessionId, name, projectId }: SessionTaskInput): Promise<SessionTaskResult> =>
      turns.run(sessionId, async () => {
        // Only the list has those that run outside.
        const record = agent.listSessions().find(({ id }) => id === sessionId) ?? agent.findSessionRecord(sessionId)
        if (!record) throw new SessionNotFoundError(sessionId)
        const made = findMade(sessionId)
        if (made) return made
        if (!record.external) throw runsHereAlready()
        const { adapterId, worktreePath: cwd, label } = record
        return makeTask({
          sessionId,
          adapterId,
          cwd,
          name: name || label,
          projectId,
          target: { kind: 'live', sessionId },
        })
      }),

    /** Makes a task of a conversation that an agent program has stored. */
    async fromStoredConversation(session: ResumableSessionInput): Promise<SessionTaskResult> {
      const { adapterId, sessionId, cwd, title: name = '', projectId } = session
      const target = { kind: 'stored', session: { accountId: null, ...session } } as const
      return turns.run(
        sessionId,
        async () =>
          findMade(db.findStoredAgentSession(adapterId, sessionId)?.id) ??
          makeTask({ sessionId, adapterId, cwd, name, projectId, target }),
      )
    },
  }
}
