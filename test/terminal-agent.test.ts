/*
 * Runs a real back end and browser against an interactive shell that is registered as the agent's
 * binary, and restarts the back end twice. The first restart falls into a running loop, and the
 * rows read from the page then have to show the loop's output whole. The second comes after the
 * shell has exited with an error, and the message has to survive it and a reload of the page.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { loadAnew, startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

/** Tells its version where nobody watches, and is a shell in a terminal. */
const program = `#!/bin/sh
[ -t 0 ] || { echo 2.1.358; exit; }
export PS1='$ ' HISTFILE=
exec bash --norc --noprofile -i`

test('an agent’s program goes on in its terminal while the back end is killed, and its page finds it again', async () => {
  using folder = temporaryFolder({ claude: program })
  chmodSync(join(folder.path, 'claude'), 0o755)
  await using server = await startServer({ env: { ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  await app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(join(folder.path, 'claude')))
  await app.addTrustedFolder(folder.path)
  const session = { adapterId: 'claude-code', strategy: 'terminal', worktreePath: folder.path } as const
  const { sessionId } = await agent.startSession(session)

  // Without a graphics card the widget draws with elements, whose text can be read.
  await page.addInitScript('HTMLCanvasElement.prototype.getContext = () => null')
  // An init script runs only in documents loaded after it was added, so the page needs a fresh
  // load here.
  await loadAnew(page, `${server.origin}/#/session/${sessionId}`)
  const screen = () => page.locator('.xterm-rows > div').allTextContents()
  const shows = (line: string) =>
    expect.poll(async () => (await screen()).map((row) => row.trim()), { timeout: 60_000 }).toContain(line)
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  await shows('$')
  // The loop takes about eight seconds, so the restart after step 1 falls in its midst.
  await page.keyboard.type('for i in 1 2 3 4 5 6 7 8; do sleep 1; echo "step" $i; done\n')
  await shows('step 1')
  await server.restart()
  await shows('step 8')
  await page.keyboard.type('echo "still" here\n')
  await shows('still here')
  // Typed lines begin with the prompt, so rows that start with step are output. The exact list
  // rules out both a lost step and one drawn twice.
  const steps = (await screen()).filter((row) => row.startsWith('step'))
  expect(steps.map((row) => row.trim())).toEqual([1, 2, 3, 4, 5, 6, 7, 8].map((step) => `step ${step}`))

  // The next back end still knows that the program has failed.
  await page.keyboard.type('exit 3\n')
  const reason = page.getByText('Claude Code ended unexpectedly.')
  await reason.waitFor()
  await server.restart()
  await page.reload()
  await reason.waitFor()
}, 400_000)
