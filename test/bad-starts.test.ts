import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startSession } from './kit/start-screen.ts'

test('a start that goes wrong says why, and what to do next', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using dying = scriptedAgent({
    start: [
      { do: 'complain', text: 'No key in ~/.dying\n' },
      { do: 'die', code: 3 },
    ],
  })
  using strange = scriptedAgent({
    start: [
      { do: 'print', text: 'Usage: strange [FILE]\n' },
      { do: 'die', code: 0 },
    ],
  })
  using closed = scriptedAgent({ needsSignIn: true })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  page.setDefaultTimeout(30_000)

  const folder = repository.path
  const starts = [
    { name: 'Missing', command: 'no-such-agent', says: 'Install it, or correct its command', offers: 'Restart' },
    { name: 'Dying', ...dying, says: 'No key in ~/.dying', offers: 'Restart' },
    { name: 'Strange', ...strange, says: 'a program that speaks the Agent Client Protocol', offers: 'Restart' },
    { name: 'Closed', ...closed, says: 'Closed works here once you are signed in', offers: 'Sign in' },
    { name: 'In a file', ...closed, folder: join(folder, 'README.md'), says: 'a file, not a folder', offers: 'Start' },
    { name: 'Nowhere', ...closed, folder: join(folder, 'none'), says: 'No folder named none', offers: 'Start' },
  ]
  for (const { says, offers, ...agent } of starts) {
    await page.goto(server.origin)
    await addAgent(page, agent)
    await startSession(page, { folder, prompt: 'Hello', ...agent })
    const main = page.getByRole('main')
    await main.getByText(says).waitFor()
    await main.getByRole('button', { name: offers, exact: true, disabled: false }).waitFor()
  }
  expect(await page.getByRole('textbox', { name: 'First message' }).textContent()).toBe('Hello')
}, 300_000)
