/*
 * Sets up an agent, a preset, a model endpoint and an action in the settings, then starts tasks to
 * see each of them used. The first half only fills in forms, with the mistakes a person makes on
 * the way, and the second half depends on what it has saved. A scripted agent repeats or carries
 * out its prompts, and a local endpoint records the calls it gets, so the effects can be read from
 * the chat and from `model.calls`.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { startModelEndpoint } from './kit/model-endpoint.ts'
import { waitUntil } from './kit/processes.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { startTask } from './kit/start-screen.ts'

test('an agent, a model and an action that are set up in the settings do their work', async () => {
  using folder = temporaryFolder()
  using agent = scriptedAgent()
  // Gives the same answer to every call. That text turns up later as the name of the task.
  await using model = await startModelEndpoint(() => 'Greet the world')
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 900 })
  // The heading is awaited as well, since the fields of the page before may have the same names.
  const open = async (name: string) => {
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('link', { name, exact: true }).click()
    await page.getByRole('heading', { name, exact: true, level: 2 }).waitFor()
  }
  // Exact, because "Model" would otherwise also match "Model endpoint".
  const field = (name: string) => page.getByRole('textbox', { name, exact: true })
  const saved = () => page.getByText('Saved', { exact: true }).first().waitFor()
  // The shortcut needs an app that already listens, so the start screen has to be there first.
  await page.getByRole('textbox', { name: 'What is to be done' }).waitFor()
  await page.keyboard.press('Control+,')

  // A bad variable is named, and what was typed stays; the way out asks about it.
  await open('Agents')
  await page.getByRole('button', { name: 'Add your own' }).click()
  await field('Name').fill('Scripted')
  await field('Command').fill(agent.command)
  await field('Arguments').fill(agent.args.join('\n'))
  // The second line has no equals sign, so the message names that one and not the first.
  await field('Environment').fill('GREETING=hello\nnonsense')
  await page.getByRole('button', { name: 'Add agent' }).click()
  await page.getByText('These lines are no NAME=value: nonsense').waitFor()
  await page.getByRole('button', { name: 'Agents', exact: true }).click()
  await page.getByRole('button', { name: 'Keep editing' }).click()
  // Only this field is filled again. The agent can be added because "Keep editing" has left the
  // name, command and arguments as they were.
  await field('Environment').fill('GREETING=hello')
  await page.getByRole('button', { name: 'Add agent' }).click()
  const row = page.getByRole('button', { name: /^Scripted/ })
  await row.click()

  // The stored value is never shown, and a change of something else keeps it.
  expect(await field('Environment').inputValue()).toBe('GREETING=••••••••')
  // The environment field holds only dots at this point, and the form is saved with them in it.
  await field('Name').fill('Robot')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  const renamed = page.getByRole('button', { name: /^Robot/ })
  // After saving, the focus is back on the agent's row, so somebody with a keyboard goes on from
  // where they were.
  await expect.poll(() => renamed.evaluate((element) => element === document.activeElement)).toBe(true)

  await page.getByRole('radiogroup', { name: 'Start new tasks with' }).getByText('The default agent').click()
  const standard = page.getByRole('group', { name: 'Default agent' })
  await standard.getByRole('button', { name: /^Agent: / }).click()
  await page.getByRole('option', { name: 'Robot' }).click()
  await standard.getByRole('button', { name: /^Agent settings/ }).click()
  await page.getByRole('button', { name: /^Model: / }).click()
  await page.getByRole('option', { name: 'Quick' }).click()
  // The button's label carries the chosen model, which is how the choice is read here and further
  // down.
  await standard.getByRole('button', { name: 'Agent settings: Quick' }).waitFor()
  await page.keyboard.press('Escape')

  // A preset begins with what its agent was last used with.
  await page.getByRole('button', { name: 'Add a preset' }).click()
  await field('Name').fill('Swift')
  // Exact, to leave out the group "Default agent" on the same page.
  const preset = page.getByRole('group', { name: 'Agent', exact: true })
  await preset.getByRole('button', { name: /^Agent: / }).click()
  await page.getByRole('option', { name: 'Robot' }).click()
  // The button is looked for in the preset, but the lists it opens are looked for in the whole
  // page. Escape closes them, so that the next click reaches the form.
  const setModel = async (name: string) => {
    await preset.getByRole('button', { name: /^Agent settings: / }).click()
    await page.getByRole('button', { name: /^Model: / }).click()
    await page.getByRole('option', { name }).click()
    await page.keyboard.press('Escape')
  }
  await setModel('Quick')
  const picked = preset.getByRole('button', { name: 'Agent settings: Quick' })
  await picked.waitFor()
  // Picked, reset and picked again: the label has to vanish in between, which shows that the reset
  // took effect. The preset is saved with Quick.
  await page.getByRole('button', { name: 'Reset Agent settings' }).click()
  await picked.waitFor({ state: 'detached' })
  await setModel('Quick')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('button', { name: /^Swift/ }).waitFor()

  await open('Agent tools')
  // A key without an address is refused and not stored, which is why it is typed a second time
  // below, once the endpoint is known.
  await page.getByLabel('API key').fill('secret')
  await page.keyboard.press('Enter')
  await page.getByText(/Set the address of the model endpoint first/).waitFor()
  await field('Model endpoint').fill(model.address)
  await page.keyboard.press('Enter')
  await saved()
  await field('Model').fill('small')
  await page.keyboard.press('Enter')
  await page.getByLabel('API key').fill('secret')
  await page.keyboard.press('Enter')
  // A stored key shows only as this placeholder.
  await page.getByPlaceholder('A key is stored').waitFor()

  await open('Actions')
  await page.getByRole('button', { name: 'Add an action' }).click()
  await field('Name').fill('Tidy up')
  await field('Prompt').fill('Tidy up the folder.')
  // It is saved, but the answer is lost.
  await page.route(
    '**/api/actions/save',
    async (route) => {
      // The request reaches the server, then the page is told that the connection broke. This
      // happens once, so a further attempt gets through.
      await route.fetch()
      await route.abort('connectionreset')
    },
    { times: 1 },
  )
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  // Playwright refuses a locator with two matches, so an action that was saved twice would fail
  // here or at the menu item below.
  await page.getByRole('button', { name: /^Tidy up/ }).waitFor()

  await page.keyboard.press('Escape')
  await startTask(page, { folder: folder.path, prompt: 'Hello' })
  await page.getByText('You said: Hello').waitFor()
  // The naming runs beside the task, so its call may come after the agent's answer.
  const [call] = await waitUntil(() => (model.calls.length > 0 ? model.calls : undefined), { what: 'the naming' })
  // Shows that both the model name and the key from the settings went out with the call.
  expect([call?.model, call?.headers.authorization]).toEqual(['small', 'Bearer secret'])
  await page.getByText('Greet the world').first().waitFor()

  await page.getByRole('textbox', { name: 'Prompt' }).fill('Be quick.')
  await page.getByRole('button', { name: 'More ways to send' }).click()
  await page.getByRole('menuitem', { name: 'Tidy up' }).click()
  // The agent repeats what it was sent, so this shows that the action's own prompt reached it.
  await page.getByText('You said: Tidy up the folder.').waitFor()

  // The next task starts with the default agent, and what its person approves for good is listed until they take it back.
  const taskId = /task-detail\/([^?/]+)/.exec(page.url())![1]!
  await page.getByRole('button', { name: 'New task' }).click()
  await page.getByRole('button', { name: 'Agent settings: Quick' }).waitFor()
  // This second task has its agent rename the first one. Changing another task needs approval, and
  // that is what "Always approve" then stores.
  await startTask(page, { prompt: promptOf({ do: 'call', tool: 'task_update', args: { taskId, name: 'Renamed' } }) })
  await page.getByRole('button', { name: 'Always approve' }).click()
  await page.keyboard.press('Control+,')
  await open('Approvals')
  await page.getByRole('group', { name: 'Change other tasks' }).getByRole('button', { name: 'Ask again' }).click()
  // Taking the approval back leaves the page with none listed, and the text for that appears.
  await page.getByText('Agents ask each time.').waitFor()
}, 600_000)
