import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { waitUntil } from './kit/processes.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

const scripted = fileURLToPath(new URL('../src/backend/agents/terminal/testing/scripted-program.ts', import.meta.url))

/** A server whose Claude Code is the scripted program, and a page that shows a session of it. */
async function openTerminalMode(folder: string) {
  const program = join(folder, 'claude')
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "${scripted}" "$@"\n`, { mode: 0o755 })
  const server = await startServer({ env: { ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined } })
  const browser = await startBrowser()
  const page = await browser.signIn(server)
  page.setDefaultTimeout(30_000)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const client = pageClient(server.origin, token!)
  await client.app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(program))
  const { sessionId } = await client.agent.startSession({
    adapterId: 'claude-code',
    strategy: 'terminal',
    worktreePath: folder,
    initialPrompt: 'first',
  })
  await page.goto(`${server.origin}/#/session/${sessionId}`)
  /** What the program was given as prompts. */
  const prompts = () => {
    const path = join(server.home, 'program.jsonl')
    const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : []
    const notes = lines.map((line) => JSON.parse(line) as { kind: string; value: unknown })
    return notes.filter(({ kind }) => kind === 'prompt').map(({ value }) => value)
  }
  return {
    client,
    page,
    prompts,
    sessionId,
    record: async () => (await client.agent.listSessions()).find(({ id }) => id === sessionId)!,
    async [Symbol.asyncDispose]() {
      await browser[Symbol.asyncDispose]()
      await server[Symbol.asyncDispose]()
    },
  }
}

async function write(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Prompt' }).fill(text)
  await page.keyboard.press('Enter')
}

test('a prompt that is held behind a half-written line is taken back, outlives a reload, and is sent once', async () => {
  using folder = temporaryFolder()
  await using mode = await openTerminalMode(folder.path)
  const { client, page, prompts, record, sessionId } = mode
  await waitUntil(async () => (await record()).state === 'unread' || (await record()).state === 'idle', {
    what: 'the end of the first turn',
  })
  await client.terminal.sendInput((await record()).terminalId!, 'half a li')

  await page.getByRole('button', { name: 'Write a prompt' }).click()
  await write(page, 'second')
  const strip = page.getByRole('region', { name: 'Prompt on its way' })
  await strip.getByText('There is text on the terminal').waitFor()
  expect(prompts()).toEqual(['first'])

  await strip.getByRole('button', { name: 'Take back' }).click()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const attempts = () => client.agent.getTerminalSubmissionRecovery(sessionId)
  await waitUntil(async () => (await attempts())[0]?.restored, { what: 'the prompt to be back' })
  await page.reload()
  await expect.poll(() => prompt.textContent(), { timeout: 30_000 }).toBe('second')
  expect(await strip.count()).toBe(0)

  await client.terminal.sendInput((await record()).terminalId!, '\x15')
  await prompt.press('Enter')
  await waitUntil(() => prompts().length > 1, { what: 'the prompt to arrive' })
  await expect.poll(() => prompt.textContent()).not.toContain('second')
  await waitUntil(async () => (await attempts()).length === 0, { what: 'the attempt to be settled' })
  expect(prompts()).toEqual(['first', 'second'])
}, 300_000)
