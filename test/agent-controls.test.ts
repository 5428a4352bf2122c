/*
 * Drives a real page and server with a scripted agent, and checks what arrives at the agent as
 * well as what the page shows. The steps share one session and build on each other: mode, model, a
 * mentioned file, then a prompt that runs into a usage limit.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { waitUntil } from './kit/processes.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

test('the agent gets the mode, the model and the files that the person picks, and works on after a limit when they say so', async () => {
  using folder = temporaryFolder({ 'notes/opening-hours.md': '# Hours\n' })
  // The script covers the later prompt 'Now work hard' and fails it with the kind of error that
  // brings up the usage limit bar. 'Hello' isn't scripted and is just echoed.
  using agent = scriptedAgent({
    prompts: {
      'work hard': [
        { do: 'say', text: 'Half of it is done.' },
        { do: 'fail', message: 'You have hit your usage limit', data: { errorKind: 'rate_limit' } },
      ],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: folder.path, prompt: 'Hello' })
  await page.getByText('You said: Hello').waitFor()

  // The button's name contains the current mode. Its new name shows that the page has changed, and
  // the wait after it that the agent was told.
  await page.getByRole('button', { name: 'Mode: Ask' }).click()
  await page.getByRole('option', { name: 'Plan' }).click()
  await page.getByRole('button', { name: 'Mode: Plan' }).waitFor()
  await waitUntil(() => agent.received('session/set_mode')[0]?.params.modeId === 'plan', { what: 'the mode' })

  await page.getByRole('button', { name: 'Agent settings: Steady' }).click()
  await page.getByRole('button', { name: 'Model: Steady' }).click()
  await page.getByRole('option', { name: 'Quick' }).click()
  await page.getByRole('button', { name: 'Model: Quick' }).waitFor()
  await waitUntil(() => agent.received('session/set_config_option')[0], { what: 'the model' })
  expect(agent.received('session/set_config_option')[0]!.params).toMatchObject({ configId: 'model', value: 'quick' })
  await page.keyboard.press('Escape')

  // No repository knows the folder's files.
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  // Typed key by key, as a person would, so that the suggestions for the mention open. The agent
  // must then get the path within the folder, not just the typed part.
  await prompt.pressSequentially('Read @hours')
  await page.getByRole('option', { name: 'opening-hours.md' }).click()
  await page.keyboard.press('Enter')
  const texts = () => agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
  await waitUntil(() => texts().some((text) => text.includes('Read @notes/opening-hours.md')), { what: 'the mention' })

  await prompt.fill('Now work hard')
  await page.keyboard.press('Enter')
  const bar = page.getByRole('region', { name: 'Usage limit' })
  await bar.waitFor()
  const count = () => agent.received('session/prompt').length
  // Taken before the click, so that exactly one further prompt proves the new try.
  const before = count()
  await bar.getByRole('button', { name: 'Try again' }).click()
  await waitUntil(() => count() === before + 1, { what: 'another try' })
  await bar.waitFor({ state: 'detached' })
}, 300_000)
