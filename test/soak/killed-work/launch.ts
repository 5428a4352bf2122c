import { deepStrictEqual } from 'node:assert'
import { randomUUID } from 'node:crypto'
import { waitUntil } from '#test/kit/processes.ts'
import { countPrompts, type KilledWork } from './world.ts'

/** Each prompt reaches one agent once, in one new worktree of one task. */
export const launch: KilledWork = async (world) => {
  const { adapterId, requests } = world
  const { agent, app } = requests
  const repository = await world.addRepository()
  return async (round) => {
    const word = `launch${round}x`
    const taskId = randomUUID()
    const repos = [
      { repoId: repository.id, repoPath: repository.path, strategy: 'new-branch', branchName: word },
    ] as const
    const input = { taskId, taskName: word, prompt: `say ${word}`, adapterId, repos: [...repos] }
    const sessions = () => agent.listTaskSessions(taskId)
    return {
      start: () => app.launchTask(input),
      async finish() {
        const task = await app.getTask(taskId)
        // A page has its prompt back when the task never came to be; else the task has it.
        if (!task) await app.launchTask(input)
        else if ((await sessions()).length === 0) {
          await app.launchTask({ taskId, adapterId, prompt: task.prompt, repos: [] })
        }
        await waitUntil(async () => (await sessions()).some(({ state }) => state === 'unread'), {
          what: `the answer to ${word}`,
        })
        const worktrees = await repository.git('worktree', 'list', '--porcelain')
        const [session, ...others] = await sessions()
        deepStrictEqual(
          {
            tasks: (await app.listTasks()).filter(({ name }) => name === word).length,
            otherSessions: others.length,
            prompts: countPrompts(world, word),
            worktrees: worktrees.match(new RegExp(`^branch .*${word}`, 'gm'))?.length,
            isAtHome: worktrees.includes(`worktree ${session?.worktreePath}\n`),
          },
          { tasks: 1, otherSessions: 0, prompts: 1, worktrees: 1, isAtHome: true },
        )
        await app.deleteTask(taskId, { deleteWorktrees: true, deleteBranches: true, confirmed: true })
      },
    }
  }
}
