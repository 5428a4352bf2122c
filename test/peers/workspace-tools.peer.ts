import assert from 'node:assert/strict'
import { setTimeout as delay } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { createRepository } from '#test/kit/repositories.ts'
import { installPinned } from './agents/install.ts'
import { messagesDialect, startModel, taskWord } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import type { Peer } from './run.ts'

const adapterId = 'claude-code'
const patienceMs = 90_000

export default {
  what: 'Claude Code is offered the workspace tools and calls task_get, as a chat and in a terminal',
  async run() {
    const program = installPinned({ packageName: '@anthropic-ai/claude-code', version: '2.1.358', command: 'claude' })
    using repository = await createRepository()
    await using model = await startModel('', { '/v1/messages': messagesDialect })
    const env = {
      ANTHROPIC_BASE_URL: model.address,
      ANTHROPIC_AUTH_TOKEN: 'made-up',
      ENABLE_TOOL_SEARCH: 'false',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    }
    await using orvane = await startOrvaneWith({ id: adapterId, program, env })
    const { agent, app, terminal } = orvane.client
    const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
    await app.updateRepo(repoId, { trusted: true })

    for (const strategy of ['acp', 'terminal'] as const) {
      const { task, worktrees } = await app.launchTask({
        taskName: `In ${strategy}`,
        repos: [{ repoId, repoPath, strategy: 'new-branch' }],
      })
      const { worktreeId, worktreePath } = worktrees[0]!
      const place = { taskId: task.id, repoId, worktreeId, worktreePath }
      const overrides = { modeId: 'default' }
      const { sessionId } = await agent.startSession({
        ...place,
        adapterId,
        strategy,
        overrides,
        initialPrompt: `${taskWord} What is my task?`,
      })

      // Only the tool's answer holds the link.
      const findAnswered = () =>
        model.requests.find(({ body }) => JSON.stringify(body.messages ?? '').includes(`orvane://task/${task.id}`))
      let permissions = 0
      for (const end = Date.now() + patienceMs; !findAnswered(); await delay(200)) {
        const session = (await agent.listSessions()).find(({ id }) => id === sessionId)
        if (Date.now() > end) {
          const screen = session?.terminalId
            ? stripVTControlCharacters(await terminal.getBuffer(session.terminalId))
            : ''
          assert.fail(`No answer of task_get: ${JSON.stringify(session)}
${screen.slice(-2000)}`)
        }
        const { requestId, options } = session?.pendingRequests?.[0] ?? {}
        const allow = options?.find(({ kind }) => kind === 'allow_once')
        if (!allow) continue
        permissions++
        await agent.answerRequest(sessionId, requestId!, { kind: 'permission', optionId: allow.optionId })
      }
      const { messages, tools } = findAnswered()!.body
      assert(JSON.stringify(messages).includes(`session:${sessionId}`))
      const offered = (tools as { name: string }[]).filter(({ name }) => name.startsWith('mcp__orvane__'))
      console.log(
        `  ${strategy}: task_get is answered after ${permissions} permissions; ${offered.length} tools in ${JSON.stringify(offered).length} characters`,
      )
      await agent.stopSession(sessionId, { force: true })
    }
  },
} satisfies Peer
