/*
 * Checks that Claude Code can use Orvane's own tools and be reached by other sessions, judged by
 * what its model gets to read. For a chat and then for a terminal, it launches a task, waits until
 * the task's link reaches the model, and lets a second, scripted agent send one message to the
 * inbox and one as a prompt. A permission request along the way counts as a failure. Both rounds
 * use the same model, whose record of requests keeps growing.
 */
import assert from 'node:assert/strict'
import { setTimeout as delay } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { installPinned } from './agents/install.ts'
import { messagesDialect, startModel, taskWord } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import type { Peer } from './run.ts'

const adapterId = 'claude-code'
const patienceMs = 90_000

export default {
  what: 'Claude Code reads its task and its inbox without asking, and hears other sessions, as a chat and in a terminal',
  async run() {
    const program = installPinned({ packageName: '@anthropic-ai/claude-code', version: '2.1.358', command: 'claude' })
    using repository = await createRepository()
    await using model = await startModel('', { '/v1/messages': messagesDialect })
    const env = {
      ANTHROPIC_BASE_URL: model.address,
      ANTHROPIC_AUTH_TOKEN: 'made-up',
      ENABLE_TOOL_SEARCH: 'false',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      // As in a company, whose proxy leads to neither the tools nor the model of this machine.
      HTTP_PROXY: 'http://127.0.0.1:9',
      HTTPS_PROXY: 'http://127.0.0.1:9',
    }
    await using orvane = await startOrvaneWith({ id: adapterId, program, env })
    const { agent, app, terminal } = orvane.client
    const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
    await app.updateRepo(repoId, { trusted: true })
    using sender = scriptedAgent()
    // Sessions name this agent as `custom:sender`, the id below with a prefix.
    const custom = { id: 'sender', name: 'Sender', command: sender.command, args: sender.args, env: {}, kind: 'acp' }
    await app.setSetting(customAgentsKey, JSON.stringify([custom]))

    for (const strategy of ['acp', 'terminal'] as const) {
      const { task, worktrees } = await app.launchTask({
        taskName: `In ${strategy}`,
        repos: [{ repoId, repoPath, strategy: 'new-branch' }],
      })
      // One repository was passed, so the first worktree is the one to use. Each round gets a new
      // branch and so doesn't meet the files of the other.
      const { worktreeId, worktreePath } = worktrees[0]!
      const place = { taskId: task.id, repoId, worktreeId, worktreePath }
      // In this mode Claude Code asks before it uses a tool that nobody has allowed, so a tool
      // that should run unasked is really put to the test.
      const overrides = { modeId: 'default' }
      const { sessionId } = await agent.startSession({
        ...place,
        adapterId,
        strategy,
        overrides,
        initialPrompt: `${taskWord} What is my task?`,
      })

      // Polls the recorded requests until one holds the text among its messages, and returns that
      // request's body. It searches from the very first request on, also those of the earlier
      // round, so the text has to be unique to what is awaited.
      async function modelHears(text: string) {
        for (const end = Date.now() + patienceMs; ; await delay(200)) {
          const heard = model.requests.find(({ body }) => JSON.stringify(body.messages ?? '').includes(text))
          if (heard) return heard.body
          const session = (await agent.listSessions()).find(({ id }) => id === sessionId)
          // A question would block the session for good, so it fails at once instead of after 90
          // seconds.
          assert.deepEqual(session?.pendingRequests ?? [], [], 'Nobody is there to answer')
          // `continue` runs the loop's last clause, which waits 200 ms before the next look.
          if (Date.now() < end) continue
          // A chat has no terminal and shows its session alone. For a terminal, the end of the
          // screen tells what the agent was stuck on.
          const screen = session?.terminalId
            ? stripVTControlCharacters(await terminal.getBuffer(session.terminalId))
            : ''
          assert.fail(`The model never heard ${text}: ${JSON.stringify(session)}\n${screen.slice(-2000)}`)
        }
      }

      // Only the tool's answer holds the link.
      const { messages, tools } = await modelHears(`orvane://task/${task.id}`)
      // The model must also have been told the session's own address, in the form that the sender
      // uses below.
      assert(JSON.stringify(messages).includes(`session:${sessionId}`))
      // Claude Code puts `mcp__`, the server's name and `__` before each tool of a server, which
      // tells Orvane's tools from its own.
      const offered = (tools as { name: string }[]).filter(({ name }) => name.startsWith('mcp__orvane__'))
      console.log(
        `  ${strategy}: task_get is answered; ${offered.length} tools in ${JSON.stringify(offered).length} characters`,
      )

      for (const as of ['inbox', 'prompt']) {
        // Way and strategy make each text different, as in "Word by inbox to acp", so that
        // `modelHears` can't find an earlier one.
        const args = { to: `session:${sessionId}`, as, message: `Word by ${as} to ${strategy}` }
        // The scripted agent takes its orders from the prompt itself, which here tells it to call
        // `session_send`.
        const initialPrompt = promptOf({ do: 'call', tool: 'session_send', args })
        await agent.startSession({ ...place, adapterId: 'custom:sender', initialPrompt })
        await modelHears(args.message)
      }
      console.log(`  ${strategy}: a message wakes it and is read, and a prompt arrives`)
      await agent.stopSession(sessionId, { force: true })
    }
  },
} satisfies Peer
