/*
 * Checks two things that need Claude Code to work beyond a plain chat: a task launched over two
 * repositories runs in a terminal within its own worktrees, and a command left in the background
 * of a chat can be stopped. Both use the same server and scripted model, and `follow` watches the
 * state of each session. The repositories are added and trusted first, as the launch refers to
 * them by the ids that Orvane gave.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { installPinned } from './agents/install.ts'
import { backgroundWord, messagesDialect, startModel } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import { follow, startInTask } from './agents/terminal-steps.ts'
import type { Peer } from './run.ts'

const adapterId = 'claude-code'

export default {
  what: 'a task is launched with Claude Code in a terminal, and a command in the background of a chat is stopped',
  async run() {
    const program = installPinned({ packageName: '@anthropic-ai/claude-code', version: '2.1.358', command: 'claude' })
    using repository = await createRepository()
    using second = await createRepository()
    await using model = await startModel('', { '/v1/messages': messagesDialect })
    const env = {
      ANTHROPIC_BASE_URL: model.address,
      ANTHROPIC_AUTH_TOKEN: 'made-up',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    }
    await using orvane = await startOrvaneWith({ id: adapterId, program, env })
    const { agent, app } = orvane.client
    const repos = []
    for (const { path } of [repository, second]) {
      const { id: repoId, path: repoPath } = await app.addRepo({ path })
      // Trust is given before the launch, so that no question about the folder is left for the
      // task.
      await app.updateRepo(repoId, { trusted: true })
      // The order is kept from the loop, and the check of `worktrees[1]` below relies on it for
      // the second repository.
      repos.push({ repoId, repoPath, strategy: 'new-branch' as const })
    }
    const { repoPath } = repos[0]!
    const overrides = { modeId: 'default' }
    // `as const` keeps `permission` a literal type, as the helpers for the terminal need it.
    const peer = { orvane, model, adapterId, overrides, worktreePath: repoPath, file: '', permission: 'hook' } as const

    const prompt = 'Launched with its task'
    const { task, worktrees } = await app.launchTask({ repos, adapterId, strategy: 'terminal', prompt })
    // The launch returns the task but no session, so the session is found through the id of its
    // task, and only once it has appeared.
    const findSession = async () => (await agent.listSessions()).find(({ taskId }) => taskId === task.id)
    await waitUntil(async () => (await findSession()) !== undefined, { what: 'its session', timeoutMs: 90_000 })
    const { id } = (await findSession())!
    const { strategy, worktreePath } = await follow(peer, id).until('the answer', ({ state }) => state === 'unread')
    // The session must run in a worktree of its own and not in the repository itself. In a linked
    // worktree `.git` is a file, which `existsSync` accepts as well as a folder.
    assert(strategy === 'terminal' && worktreePath !== repoPath && existsSync(join(worktreePath, '.git')))
    // Only requests that offer tools are looked at, which leaves out side requests without them.
    const sent = model.requests.filter(({ body }) => body.tools).map(({ body }) => JSON.stringify(body))
    // One and the same request must hold the prompt and the path of the second worktree: the agent
    // has to be told of it along with its task.
    assert(sent.some((body) => body.includes(prompt) && body.includes(worktrees[1]!.worktreePath)))
    await agent.stopSession(id, {})
    console.log('  a launched task has its answer in a terminal, in worktrees that it need not ask about')

    const { sessionId } = await startInTask(peer, 'acp', backgroundWord)
    const { until } = follow(peer, sessionId)
    // The condition also acts. While a permission request is pending it is allowed, and the
    // missing count of tasks keeps the wait going; once the command is listed, the count is 1 and
    // the wait ends. With no pending request the empty object leaves `allow` undefined.
    const { backgroundTasks } = await until('the command', async (session) => {
      const { requestId, options } = session.pendingRequests?.[0] ?? {}
      const allow = options?.find(({ kind }) => kind === 'allow_once')
      if (allow) await agent.answerRequest(sessionId, requestId!, { kind: 'permission', optionId: allow.optionId })
      return session.backgroundTasks?.length
    })
    // An unknown id gives false and must leave the running command alone, which the next line
    // shows by still being able to stop it.
    assert.equal(await agent.stopBackgroundTask(sessionId, 'unknown'), false)
    assert.equal(await agent.stopBackgroundTask(sessionId, backgroundTasks![0]!.taskId), true)
    // An empty list is not enough, since the agent may still be in a turn when the command has
    // gone.
    await until('its end', (session) => !session.backgroundTasks?.length && session.state !== 'running')
    await agent.stopSession(sessionId, { force: true })
    console.log('  stops a command in the background')
  },
} satisfies Peer
