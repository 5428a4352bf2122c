/*
 * Plays whole sessions in terminal mode: a real back end starts a scripted program as the agent,
 * and a browser page shows the session. openTerminalMode prepares this, waits for the end of a
 * first turn with the prompt 'first', and returns handles on the page, the client and the
 * program's notes. Tests act through the page or the client and then read from the notes what
 * reached the program, so they check its side and not just the screen. What a test sends itself
 * comes at index 1 or later of the prompts.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Route } from 'playwright-core'
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { sendHeldPrompt } from './kit/held-prompt.ts'
import { waitUntil } from './kit/processes.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

const scripted = fileURLToPath(new URL('../src/backend/agents/terminal/testing/scripted-program.ts', import.meta.url))

/** A page that shows a session of the scripted program, which plays Claude Code. */
async function openTerminalMode(folder: string) {
  const program = join(folder, 'claude')
  // With exec the script takes the place of the shell, and "$@" passes the arguments on unchanged.
  // It runs with the same Node.js binary as the tests.
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "${scripted}" "$@"\n`, { mode: 0o755 })
  const server = await startServer({ env: { ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined } })
  const browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const client = pageClient(server.origin, token!)
  const { agent, app } = client
  await app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(program))
  await app.addTrustedFolder(folder)
  const { sessionId } = await agent.startSession({
    adapterId: 'claude-code',
    strategy: 'terminal',
    worktreePath: folder,
    initialPrompt: 'first',
  })
  const record = async () => (await agent.listSessions()).find(({ id }) => id === sessionId)!
  const until = (what: string, isSo: (session: SessionRecord) => unknown) =>
    waitUntil(async () => isSo(await record()), { what, timeoutMs: 60_000 })
  // Without this wait the page could open in the middle of the first turn, and a test could send
  // its own prompt too early.
  await until('the end of the first turn', ({ state }) => state === 'unread')
  await page.goto(`${server.origin}/#/session/${sessionId}`)
  /** What has happened to the program. */
  const notes = (wanted: 'prompt' | 'permission') => {
    const path = join(server.home, 'program.jsonl')
    // The program may be writing while this reads. Cutting off what follows the last newline drops
    // an empty piece or half a line, on which JSON.parse would throw.
    const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : []
    return lines
      .map((line) => JSON.parse(line) as { kind: string; value: unknown })
      .filter(({ kind }) => kind === wanted)
      .map(({ value }) => value)
  }
  return {
    client,
    page,
    sessionId,
    until,
    prompts: () => notes('prompt'),
    permissions: () => notes('permission'),
    async [Symbol.asyncDispose]() {
      // The browser goes first, while the server can still answer it.
      await browser[Symbol.asyncDispose]()
      await server[Symbol.asyncDispose]()
    },
  }
}

test('a prompt that is held behind a half-written line is taken back, outlives a reload, and is sent once', async () => {
  using folder = temporaryFolder()
  await using mode = await openTerminalMode(folder.path)
  await sendHeldPrompt(mode.page, mode.client, mode.sessionId, 'second')
  // Waiting for more than one, not for exactly two, lets a doubled prompt reach the comparison
  // below, which shows it.
  await waitUntil(() => mode.prompts().length > 1, { what: 'the program to read it', timeoutMs: 60_000 })
  expect(mode.prompts()).toEqual(['first', 'second'])
}, 300_000)

test('a prompt that a stopped agent has not got goes on in another session, with its file', async () => {
  using folder = temporaryFolder({ 'note.txt': 'Read me' })
  await using mode = await openTerminalMode(folder.path)
  const { client, page, prompts, sessionId, until } = mode
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const strip = page.getByRole('region', { name: 'Prompt on its way' })

  await page.getByRole('button', { name: 'Write a prompt' }).click()
  await prompt.fill('ASK')
  await prompt.press('Enter')
  // ASK makes the program put a question, and what is sent while it waits for the answer is held
  // back in the strip.
  await until('its question', ({ state }) => state === 'waiting')
  await page.locator('input[type=file]').setInputFiles(join(folder.path, 'note.txt'))
  await page.getByText('note.txt').waitFor()
  await prompt.fill('while it asks')
  await prompt.press('Enter')
  await strip.getByText('while it asks').waitFor()

  await client.agent.stopSession(sessionId, {})
  // The fetch lets the request reach the server, which starts the session; the abort then makes
  // the page see a failure. The page has to cope with a session that exists without its knowing.
  const loseAnswer = async (route: Route) => {
    await route.fetch()
    await route.abort()
  }
  await page.route('**/agent/sessions', loseAnswer, { times: 1 })
  await strip.getByRole('button', { name: 'Send in new session' }).click()
  await page.waitForURL((url) => !url.href.includes(sessionId))
  await prompt.getByText('while it asks').waitFor()
  await page.getByText('note.txt').waitFor()
  // The old session and one new one: had a repeated request started another, there would be three.
  expect(await client.agent.listSessions()).toHaveLength(2)
  expect(await client.agent.getTerminalSubmissionRecovery(sessionId)).toEqual([])
  await waitUntil(async () => !(await prompt.isDisabled()), { what: 'the composer' })
  await prompt.press('Enter')
  // The notes are shared by both sessions: 'first', ASK and this prompt make three.
  await waitUntil(() => prompts().length === 3, { what: 'the prompt to arrive', timeoutMs: 60_000 })
  expect(prompts()[2]).toMatch(/^while it asks @.*note\.txt/)
}, 300_000)

test('a picture that is dropped on the terminal stands on its input line', async () => {
  using folder = temporaryFolder()
  await using mode = await openTerminalMode(folder.path)
  const { client, page, prompts, sessionId, until } = mode
  const terminal = page.getByRole('region', { name: 'Claude Code runs in a terminal' })
  await terminal.waitFor()
  // A DataTransfer can't be sent over from Node.js, so it is built in the page and passed by
  // handle.
  const dataTransfer = await page.evaluateHandle(() => {
    const dropped = new DataTransfer()
    dropped.items.add(new File(['png'], 'shot.png', { type: 'image/png' }))
    return dropped
  })
  // Listening starts before the drop, since the response could otherwise come before anybody waits
  // for it.
  const attached = page.waitForResponse((answer) => answer.request().postData()?.includes('"attachments"') === true)
  await terminal.dispatchEvent('drop', { dataTransfer })
  await attached
  await waitUntil(() => client.agent.submitTerminalInput(sessionId), { what: 'the input line' })
  await until('the end of its turn', () => prompts().length === 2)
  expect(prompts()[1]).toMatch(/^@.*shot\.png/)
}, 300_000)

test('a request of the program is answered below its terminal, with the rule that the program offers', async () => {
  using folder = temporaryFolder()
  await using mode = await openTerminalMode(folder.path)
  const { client, page, permissions, sessionId } = mode
  await client.agent.sendPrompt(sessionId, 'ASK')
  await page.getByRole('button', { name: 'Answer', exact: true }).click()
  const request = page.getByRole('dialog', { name: 'Allow this command?' })
  await request.getByRole('list', { name: 'What “always” covers' }).getByText('Bash').waitFor()
  await request.getByRole('button', { name: 'Always allow' }).click()
  await waitUntil(() => permissions().length === 1, { what: 'the answer', timeoutMs: 60_000 })
  expect(permissions()[0]).toMatch(/"behavior":"allow","updatedPermissions":\[.*"toolName":"Bash"/)
  // The focus goes back to the terminal's input, so that the next key press goes to the program.
  await page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'))
}, 300_000)

test('a session goes on with its conversation as another account', async () => {
  using folder = temporaryFolder()
  await using mode = await openTerminalMode(folder.path)
  const { client, page, prompts, sessionId, until } = mode
  const { agent } = client
  await page.getByRole('button', { name: 'Sign in to Claude Code to see how much of your plan is used.' }).waitFor()
  const { id } = await agent.createClaudeAccount('claude-code', 'Ada', 'shared')
  await agent.authenticateAdapter('claude-code', 'claude-api-key', { ANTHROPIC_API_KEY: 'k' }, id)
  await page.getByRole('button', { name: /^Agent settings: / }).click()
  await page.getByRole('button', { name: /^Agent: / }).click()
  await page.getByRole('option', { name: 'Ada' }).click()
  await page.getByText('The session continues as Ada').waitFor()
  // The prompt has to wait until the record names the new account, or it could still go out under
  // the old one.
  await until('the session of the other account', ({ accountId }) => accountId === id)
  await agent.sendPrompt(sessionId, 'second')
  await waitUntil(() => prompts().length === 2, { what: 'the prompt to arrive', timeoutMs: 60_000 })
  // 'first' stands here once, so the change of account hasn't had it sent again.
  expect(prompts()).toEqual(['first', 'second'])
}, 300_000)
