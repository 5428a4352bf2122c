/*
 * Fills the tasks with two sorts of sessions. Old ones are written straight into the database with
 * a short finished turn, and no process is started for them. Live ones run the scripted agent,
 * each with a prompt that leads it to one state, and the function returns when all of them have
 * got there.
 */
import { randomUUID } from 'node:crypto'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { SessionState } from '#common/session/state.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { waitUntil } from '../processes.ts'
import { scriptedAgent } from '../scripted-agent.ts'
import type { PlacedTask } from './tasks.ts'

/**
 * Ends in the `id` that `addSessions` gives the agent in the settings. The two have to change
 * together.
 */
const adapterId = 'custom:scripted'
const hourMs = 60 * 60_000

/** What a real agent process is told, and the state in which that leaves its session. */
const liveSessions = {
  running: ['Look at the cart first.\nthink The discount is taken off twice.\nhang'],
  waiting: ['Add the model for gift cards.\nask to edit README.md'],
  unread: ['Measure the checkout.\nplan Profile the page, Compare the bundles\nsay The images are the cause.'],
  idle: ['Update the notes.\nedit README.md\nuse 61000 tokens\nwrite 12 lines', 'markSessionRead'],
  errored: ['Retry the webhooks.\nfail The model refused this request.'],
  terminated: ['Remove the old search.\nsay It is gone.', 'terminate'],
} as const satisfies Partial<Record<SessionState, readonly [prompt: string, then?: string]>>

/** A session in each state in which one can rest, and older ones whose agents are long gone. Answers the live ones by state. */
export async function addSessions(root: BackendRoot, tasks: PlacedTask[], storedCount: number, made: DisposableStack) {
  const { command, args } = made.use(scriptedAgent())
  const agents = [{ id: 'scripted', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  // Comes before any session starts, since `startSession` names the agent only by `adapterId`.
  await root.handlers.app.setSetting(customAgentsKey, JSON.stringify(agents))
  // The live scripts lead to six states. `disconnected`, the seventh that `profile.test.ts`
  // expects, is left to these sessions.
  storeOldSessions(root, tasks, storedCount)

  // Leaves out tasks that are on hold or archived. At least one has to be active: with none,
  // `index % 0` is NaN and taking the fields of the missing task throws.
  const openTasks = tasks.filter(({ taskId }) => root.db.getTask(taskId)?.status === 'active')
  const started = Object.entries(liveSessions).map(async ([state, [initialPrompt, then]], index) => {
    const { taskId, repoId, worktreeId, worktreePath } = openTasks[index % openTasks.length]!
    const request = { adapterId, taskId, repoId, worktreeId, worktreePath, initialPrompt }
    const { sessionId } = await root.handlers.agent.startSession(request)
    const reach = (wanted: string) =>
      waitUntil(() => root.agent.findSessionRecord(sessionId)?.state === wanted, {
        what: `a session that is ${wanted}`,
      })
    // The second step is only taken once the first turn is over, which shows as `unread`. For
    // `idle` the session is then marked as read, for `terminated` it is ended. Without the wait
    // the call could reach a session that is still at work.
    if (then) {
      await reach('unread')
      await root.handlers.agent[then](sessionId)
    }
    await reach(state)
    return [state, sessionId] as const
  })
  return Object.fromEntries(await Promise.all(started)) as Record<keyof typeof liveSessions, string>
}

function storeOldSessions({ db }: BackendRoot, tasks: PlacedTask[], count: number): void {
  // One transaction for all, because each session takes four writes: 3,000 sessions make 12,000.
  db.transaction(() => {
    for (let index = 0; index < count; index++) {
      const { taskId, name, repoId, worktreeId, worktreePath } = tasks[index % tasks.length]!
      const [id, promptId] = [randomUUID(), randomUUID()]
      // Sessions lie three hours apart, the newest three hours ago. With 3,000 of them the oldest
      // is 9,000 hours back, or 375 days.
      const at = new Date(Date.now() - (index + 1) * 3 * hourMs).toISOString()
      db.saveSessionMetadata({
        id,
        adapterId,
        taskId,
        repoId,
        worktreeId,
        worktreePath,
        label: name,
        createdAt: at,
        lastActiveAt: at,
      })
      const answer = { type: 'text', text: 'Done. The tests pass, and the change is ready for review.' } as const
      // The three updates carry the same time, so they are appended in the order of a turn:
      // prompt, answer, end.
      db.appendSessionUpdate(id, { type: 'user_prompt', promptId, text: `${name}.` }, at)
      db.appendSessionUpdate(
        id,
        { type: 'session_update', update: { sessionUpdate: 'agent_message_chunk', content: answer } },
        at,
      )
      db.appendSessionUpdate(id, { type: 'turn_complete', stopReason: 'end_turn' }, at)
    }
  })
}
