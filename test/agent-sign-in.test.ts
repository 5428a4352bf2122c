import { chmodSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { isProcessAlive, waitUntil } from './kit/processes.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

test('an agent is signed in from the page, the session goes on, and a sign-in that is given up leaves no process', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using closed = scriptedAgent({ needsSignIn: true })
  using waiting = scriptedAgent({ needsSignIn: true, answers: { authenticate: 'never' } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  page.setDefaultTimeout(30_000)
  const dialog = page.getByRole('dialog')

  await addAgent(page, { name: 'Waiting', ...waiting })
  await startTask(page, { folder: repository.path, prompt: 'Hello' })
  const { pid } = await waitUntil(() => waiting.received('authenticate')[0], { what: 'the sign-in to begin' })
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the end of the sign-in program' })

  await page.goto(server.origin)
  await addAgent(page, { name: 'Closed', ...closed })
  await startTask(page, { folder: repository.path, prompt: 'Hello again' })
  await page.getByText('You are signed in to Closed').waitFor()
  await page.getByText('You said: Hello again').waitFor()
  expect(await dialog.count()).toBe(0)
}, 300_000)

test.skipIf(process.platform === 'win32')(
  "an agent's own sign-in program runs in a terminal of the page, which closes once it has worked",
  async () => {
    using repository = await createRepository({ 'README.md': '# Shop\n' })
    using agent = scriptedAgent()
    const start = [agent.command, ...agent.args].map((part) => `'${part}'`).join(' ')
    using programs = temporaryFolder({
      'bin/cursor-agent': `#!/bin/sh
case "$1" in
  acp) exec ${start} ;;
  login) printf 'Type your name: '; read name; echo "$name" > "$HOME/login" ;;
  status) [ -s "$HOME/login" ] && echo 'Logged in' || echo 'Not logged in' ;;
esac
`,
    })
    chmodSync(join(programs.path, 'bin', 'cursor-agent'), 0o755)
    const PATH = join(programs.path, 'bin') + delimiter + process.env.PATH
    await using server = await startServer({ env: { PATH, ORVANE_AGENTS: 'cursor' } })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)
    page.setDefaultTimeout(30_000)

    await startTask(page, { folder: repository.path, prompt: 'Hello' })
    const dialog = page.getByRole('dialog')
    await dialog.getByRole('button', { name: 'Sign in with Cursor' }).click()
    await dialog.getByRole('region', { name: 'Sign-in program' }).click()
    await page.keyboard.type('Ada\n')
    await page.getByText('You are signed in to Cursor').waitFor()
    await dialog.waitFor({ state: 'detached' })
    await page.getByRole('main').getByText('You said: Hello').waitFor()
    expect(readFileSync(join(server.home, 'login'), 'utf8')).toBe('Ada\n')
  },
  300_000,
)
