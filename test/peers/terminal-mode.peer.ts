/*
 * Tries two ways in which a prompt and a person's typing could get mixed up in a terminal. First,
 * each agent in `rounds` gets prompts while somebody types, in a fresh repository with a model of
 * its own. Then Claude Code runs behind a real page, where a prompt is held, and the requests
 * recorded by the model show how often it arrived. The page and the test's client act on the same
 * server with the same session token.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { startBrowser } from '#test/kit/browser.ts'
import { sendHeldPrompt } from '#test/kit/held-prompt.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { pageClient } from '#test/kit/requests.ts'
import { installPinned } from './agents/install.ts'
import { startModel } from './agents/model.ts'
import { startOrvaneWith, startServerFor } from './agents/orvane.ts'
import { claudeCode, codex, copilot, type AgentProgram } from './agents/programs.ts'
import { follow, startInTask } from './agents/terminal-steps.ts'
import { typeAndSend } from './agents/typing-steps.ts'
import type { Peer } from './run.ts'

/** How often somebody types while a prompt is sent. */
const rounds = new Map([
  [claudeCode, 50],
  [codex, 10],
  [copilot, 10],
])

/**
 * Sets up everything one agent needs and leaves the typing to `typeAndSend`. The folder is trusted
 * beforehand. An agent that isn't a key of `rounds` has no count to pass on, so call this with its
 * keys alone.
 */
async function typeInto(agent: AgentProgram): Promise<void> {
  const { id } = agent
  using repository = await createRepository()
  await using model = await startModel(join(repository.path, 'hello.txt'), agent.dialects)
  await using orvane = await startOrvaneWith({ id, program: installPinned(agent), ...agent.setUp(model.address) })
  await orvane.client.app.addTrustedFolder(repository.path)
  console.log(`  ${id}`)
  await typeAndSend({ orvane, model, adapterId: id, worktreePath: repository.path, rounds: rounds.get(agent)! })
}

export default {
  what: 'prompts arrive whatever stands on the screen, and what a person types never joins them',
  async run() {
    for (const agent of rounds.keys()) await typeInto(agent)
    const { id } = claudeCode
    const program = installPinned(claudeCode)
    using repository = await createRepository()
    await using model = await startModel(join(repository.path, 'hello.txt'), claudeCode.dialects)
    await using server = await startServerFor({ id, ...claudeCode.setUp(model.address) })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)
    page.setDefaultTimeout(60_000)
    // Signing in has left the token in the page's storage, and the client borrows it from there.
    const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
    const client = pageClient(server.origin, token!)
    const { app } = client
    // The server wasn't told where the program lies, so the setting does it. Its value is stored
    // as JSON, hence the quotes around a plain path.
    await app.setSetting(agentSettingKey(id, 'binaryPath'), JSON.stringify(program))
    await app.addTrustedFolder(repository.path)
    const peer = { orvane: { client }, adapterId: id, worktreePath: repository.path }
    const { sessionId } = await startInTask(peer, 'terminal', 'First question')
    await follow(peer, sessionId).until('the first answer', ({ state }) => state === 'unread')
    await page.goto(`${server.origin}/#/session/${sessionId}`)
    await sendHeldPrompt(page, client, sessionId, 'Held question')
    // Counts the prompt within each request: a body that holds it twice splits into three pieces
    // and gives 2. Requests without messages give 0.
    const asked = () =>
      model.requests.map(({ body }) => JSON.stringify(body.messages ?? '').split('Held question').length - 1)
    await waitUntil(() => asked().some((count) => count > 0), { what: 'the held question', timeoutMs: 60_000 })
    // The highest count matters, not the sum. An agent sends the earlier conversation along with
    // each new request, so one prompt may rightly show up in several of them, but twice in a
    // single one means it was sent twice.
    assert.equal(Math.max(...asked()), 1)
    assert(!JSON.stringify(model.requests.map(({ body }) => body)).includes('half a li'))
    console.log('  a held prompt is taken back in the page, and sent once')
  },
} satisfies Peer
