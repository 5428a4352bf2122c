import { onTestFinished } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { LaunchTaskInput } from '#common/tasks/launch.ts'
import type { RepoConfigOf } from '#common/tasks/repo-config.ts'
import { openSettlingGitPage } from '#backend/server/handlers/git/testing/git-page.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'

export const scriptedAdapterId = 'custom:a'

export const until = (check: () => unknown) => waitUntil(check, { what: String(check) })

/** Opens a real server with a trusted repository and a scripted agent, and a page that sends requests over HTTP. */
export async function openTaskPage(script?: Parameters<typeof scriptedAgent>[0]) {
  const agent = scriptedAgent({ opened: [], ...script })
  onTestFinished(() => agent[Symbol.dispose]())
  const page = await openSettlingGitPage()
  const { root, app, repoId, path: repoPath } = page
  const { command, args } = agent
  await app.setSetting(
    customAgentsKey,
    JSON.stringify([{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]),
  )

  const at = { repoId, repoPath }
  const newBranch = (fields?: Partial<RepoConfigOf<'new-branch'>>) =>
    ({ strategy: 'new-branch', ...at, ...fields }) as const

  return {
    ...page,
    agent,
    at,
    newBranch,
    /** Creates a task with a worktree of its own. It has no agent unless the input names one. */
    async prepare(this: void, taskName: string, input?: Partial<LaunchTaskInput>) {
      const result = await app.launchTask({ taskName, repos: [newBranch()], ...input })
      return { ...result, taskId: result.task.id, place: result.worktrees[0]! }
    },
    async addRepository(this: void, name: string, trusted = true) {
      const repository = await createRepository()
      onTestFinished(() => repository[Symbol.dispose]())
      const { id } = root.db.addRepo({ path: repository.path, name, trusted })
      return { repository, at: { repoId: id, repoPath: repository.path } }
    },
    /** The texts of the prompts that have reached an agent. Waits until there are this many. */
    async prompts(this: void, count: number): Promise<string[]> {
      await waitUntil(() => agent.received('session/prompt').length >= count, {
        what: `${count} prompts`,
        // Before an agent hears of its task, git is run dozens of times.
        timeoutMs: 150_000,
      })
      return agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
    },
    /** The reasons of git's locks on the worktrees. */
    async locks(this: void): Promise<string[]> {
      const listed = await page.repository.git('worktree', 'list', '--porcelain')
      return listed.split('\n').filter((line) => line.startsWith('locked'))
    },
  }
}
