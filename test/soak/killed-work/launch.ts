/*
 * Launches a task with one uploaded file and one new worktree on a server that may be killed in
 * the middle, then counts what came of it. The rounds share one repository, and each has a word of
 * its own in the task's name, the prompt, the branch and the file. The second half launches again
 * only when the task does not exist, compares everything at once and deletes the task.
 */
import { deepStrictEqual } from 'node:assert'
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { writeFiles } from '#test/kit/folders.ts'
import { countPrompts, waitPatiently, type KilledWork } from './world.ts'

/** Each prompt reaches one agent once, with its file, in one new worktree of one task. Nobody has to ask again. */
export const launch: KilledWork = async (world) => {
  const { adapterId, requests, server } = world
  const { agent, app } = requests
  const repository = await world.addRepository()
  return async (round) => {
    // The closing x keeps the words apart: launch1 is also found in launch12, but launch1x is not
    // found in launch12x.
    const word = `launch${round}x`
    // The id is chosen here, so finish can ask for the task even when start never got an answer.
    const [taskId, upload] = [randomUUID(), `uploads/${randomUUID()}/${word}.txt`]
    writeFiles(server.dataDir, { [upload]: word })
    const repos = [
      { repoId: repository.id, repoPath: repository.path, strategy: 'new-branch', branchName: word },
    ] as const
    const attachments = [{ name: `${word}.txt`, mimeType: 'text/plain', path: join(server.dataDir, upload) }]
    const input = { taskId, taskName: word, prompt: `say ${word}`, adapterId, repos: [...repos], attachments }
    let seen: Awaited<ReturnType<typeof agent.listTaskSessions>> = []
    const sessions = async () => (seen = await agent.listTaskSessions(taskId))
    const hasAnswer = () =>
      waitPatiently(
        async () => (await sessions()).some(({ state }) => state === 'unread'),
        () => `the answer to ${word}, with the sessions ${JSON.stringify(seen)}`,
      )
    return {
      async start() {
        await app.launchTask(input)
        await hasAnswer()
      },
      async finish() {
        // A page has its prompt back when the task never came to be.
        if (!(await app.getTask(taskId))) await app.launchTask(input)
        await hasAnswer()
        // For each worktree git prints a line with its path and one with its branch. No matching
        // branch gives undefined, which fails the comparison with 1 just as 2 does.
        const worktrees = await repository.git('worktree', 'list', '--porcelain')
        const [session, ...others] = await sessions()
        const files = (await app.listTaskResources(taskId)).filter((resource) => resource.kind === 'file')
        deepStrictEqual(
          {
            tasks: (await app.listTasks()).filter(({ name }) => name === word).length,
            otherSessions: others.length,
            prompts: countPrompts(world, `say ${word}`),
            worktrees: worktrees.match(new RegExp(`^branch .*${word}`, 'gm'))?.length,
            isAtHome: worktrees.includes(`worktree ${session?.worktreePath}\n`),
            files: files.map(({ path }) => readFileSync(path, 'utf8')),
          },
          { tasks: 1, otherSessions: 0, prompts: 1, worktrees: 1, isAtHome: true, files: [word] },
        )
        await app.deleteTask(taskId, { deleteWorktrees: true, deleteBranches: true, confirmed: true })
      },
    }
  }
}
