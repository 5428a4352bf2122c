/*
 * Starts four agents that fail in different ways and checks that the page names the cause and
 * offers a fitting button. One command doesn't exist, one agent dies with a complaint, one prints
 * something else and ends, and one wants a sign-in. The last is then closed and found again from
 * the list of tasks. Two bad paths for a repository follow, and neither may cost the prompt
 * already written.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { waitUntil } from './kit/processes.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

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
  // The sign-in is never completed, so this session still waits for it when it is looked up among
  // the tasks.
  using closed = scriptedAgent({ needsSignIn: true, answers: { authenticate: 'never' } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)

  const folder = repository.path
  const starts = [
    { name: 'Missing', command: 'no-such-agent', says: 'Install it, or correct its command', offers: 'Restart' },
    { name: 'Dying', ...dying, says: 'No key in ~/.dying', offers: 'Restart' },
    { name: 'Strange', ...strange, says: 'a program that speaks the Agent Client Protocol', offers: 'Restart' },
    { name: 'Closed', ...closed, says: 'Sign in to Closed', offers: 'Close' },
  ]
  // `says` and `offers` are what the page must show. The rest of each entry describes the agent
  // and goes to `addAgent` as it is.
  for (const { says, offers, ...agent } of starts) {
    await page.goto(server.origin)
    await addAgent(page, agent)
    await startTask(page, { folder, prompt: 'Hello' })
    await page.getByText(says).waitFor()
    await page.getByRole('button', { name: offers, exact: true, disabled: false }).first().waitFor()
    // Only here is the command itself at fault, so the settings have to open with that very
    // command, ready to be corrected.
    if (agent.name === 'Missing') {
      await page.getByRole('button', { name: 'Agent settings', exact: true }).click()
      const command = page.getByRole('textbox', { name: 'Command', exact: true })
      await waitUntil(async () => (await command.inputValue()) === agent.command, { what: 'its command' })
    }
  }
  // Relies on Closed being the last of the starts: the page still shows its session.
  await page.getByRole('button', { name: 'Close', exact: true }).first().click()
  await page.getByText('Waits for your sign-in to Closed').waitFor()
  await page.goto(`${server.origin}/#/dashboard?seg=tasks`)
  await page.getByRole('region', { name: 'Tasks' }).getByText('Sign-in needed').click()
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await page.getByText('Sign in to Closed').waitFor()

  await page.goto(server.origin)
  const prompt = page.getByRole('textbox', { name: 'What is to be done' })
  await prompt.fill('Hello')
  await page.getByRole('button', { name: 'Repository', exact: true }).click()
  const places = page.getByRole('combobox', { name: /^Name, path or address/ })
  for (const [path, says] of [
    [join(folder, 'README.md'), 'is no folder'],
    [join(folder, 'none'), 'There is nothing at'],
  ] as const) {
    // The first path exists but is a file, the second doesn't exist at all, and each has its own
    // message.
    await places.fill(path)
    await page.getByRole('option', { name: `Open ${path}` }).click()
    await page.getByText(says).waitFor()
  }
  await page.keyboard.press('Escape')
  expect(await prompt.textContent()).toBe('Hello')
}, 300_000)
