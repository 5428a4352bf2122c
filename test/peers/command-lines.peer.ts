/*
 * Lets the listed agent programs work one after another, each in a repository of its own and
 * against a model of its own, while a watcher gathers the command lines it sees. `workWith` holds
 * one session per strategy that is offered and returns the lines that contain the prompt or look
 * like a secret. `run` collects them over the chosen programs and asserts only at the end, so one
 * failure tells of all of them.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { createRepository } from '#test/kit/repositories.ts'
import { watchCommandLines } from './agents/command-lines.ts'
import { installPinned } from './agents/install.ts'
import { startModel } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import { auggie, claudeCode, codex, copilot, grok, openCode, pi, type AgentProgram } from './agents/programs.ts'
import { follow, startInTask } from './agents/terminal-steps.ts'
import type { Peer } from './run.ts'

const programs = [claudeCode, codex, copilot, openCode, pi, grok, auggie]
/**
 * Ids separated by commas, compared exactly, so a space beside a comma would keep an id from
 * matching. When unset, no program is left out.
 */
const only = process.env.PEER_AGENTS?.split(',')

/** What the person writes, and keys: none may stand where every user of the machine can read it. */
const words = 'Whisper-4711'
/**
 * At least 16 characters must follow `Bearer `, so a mention such as `Bearer $TOKEN` does not
 * count: `$` is outside the set.
 */
const secretPattern = /Bearer [\w.-]{16,}|made-up/

async function workWith(program: AgentProgram): Promise<string[]> {
  const { id, dialects } = program
  using repository = await createRepository()
  await using model = await startModel(join(repository.path, 'hello.txt'), dialects)
  await using orvane = await startOrvaneWith({ id, program: installPinned(program), ...program.setUp(model.address) })
  const { app, agent, terminal } = orvane.client
  // Starts before the first session, so that the launch of each agent falls into the watch.
  const commandLines = watchCommandLines(orvane.server.home)
  try {
    const repo = await app.addRepo({ path: repository.path })
    await app.updateRepo(repo.id, { trusted: true })
    const peer = { orvane, adapterId: id, worktreePath: repository.path }
    for (const strategy of ['acp', 'terminal'] as const) {
      const isOffered = strategy === 'acp' || id !== 'grok'
      if (!isOffered) continue
      const { sessionId } = await startInTask(peer, strategy, words)
      const { until, screen } = follow(peer, sessionId)
      if (id === 'auggie' && strategy === 'acp') {
        // Whether it may index the repository.
        const { requestId, options } = await orvane.waitForUpdate(sessionId, 'permission_request')
        // Chosen by kind, as the ids of the options are the program's own.
        const { optionId } = options.find(({ kind }) => kind === 'reject_always')!
        await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
      } else if (id === 'auggie') {
        const { terminalId } = await until('the first-run tips', async () => /esc to skip/.test(await screen()))
        await terminal.sendInput(terminalId!, '\x1b')
      }
      await until(`the answer in a ${strategy}`, ({ state }) => state === 'unread')
      await agent.stopSession(sessionId, { force: true }).catch(() => {})
    }
  } finally {
    await commandLines.stop()
  }
  // Without this, a watcher that saw nothing would pass as a clean result. Six different lines are
  // the least that will do.
  assert(commandLines.seen.size > 5, 'It saw too few command lines')
  return [...commandLines.seen].filter((line) => line.includes(words) || secretPattern.test(line))
}

export default {
  what: 'no token, key or word to an agent stands on a command line, whichever agent runs',
  async run() {
    const told: string[] = []
    for (const program of programs.filter(({ id }) => !only || only.includes(id))) {
      const lines = await workWith(program)
      console.log(`  ${program.id}: ${lines.length === 0 ? 'nothing' : lines.length}`)
      told.push(...lines.map((line) => `${program.id}: ${line.slice(0, 3000)}`))
    }
    assert.deepEqual(told, [])
  },
} satisfies Peer
