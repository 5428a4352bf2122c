/*
 * Walks a newcomer through a first visit in a browser: adding an agent, accepting the repository
 * found in their home, giving a first task, then committing and publishing its work. The agent,
 * the clone and the home are made first, because the server is started with that home. A single
 * page then carries the state from step to step, so their order matters, and the steps wait for
 * visible text or focus before they go on. At the end the server restarts, and asking for the
 * guide by its address leads to the dashboard.
 */
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { newcomersHome } from './kit/newcomers-home.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { forwardOf } from './kit/set-up.ts'

/** Moves the focus as a person without a mouse does. */
async function tabTo(page: Page, name: string, key: 'Tab' | 'Shift+Tab'): Promise<void> {
  // Looks before each press, so a button that has the focus already costs none. The limit turns a
  // focus trap into an error naming the button, where an endless loop would end in a bare timeout.
  const control = page.getByRole('button', { name, exact: true })
  await control.waitFor()
  for (let presses = 0; presses < 50; presses++) {
    if (await control.evaluate((element) => element === document.activeElement)) return
    await page.keyboard.press(key)
  }
  throw new Error(`${name} can't be reached by keyboard`)
}

test('a newcomer comes from an empty profile to an agent’s answer by keyboard alone, and is guided once', async () => {
  using agent = scriptedAgent({})
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using home = newcomersHome()
  // The clone's origin is the repository beside it, which gives the later publishing a place to
  // push to. Its folder name is what the page lists as "shop".
  await repository.git('clone', '--quiet', repository.path, join(home.path, 'code/shop'))
  await using server = await startServer({ newcomersHome: home.path })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)

  async function addAgent(name: string, command: string, args: readonly string[]) {
    await forwardOf(page, 'Agents').waitFor()
    await tabTo(page, 'Add your own agent', 'Shift+Tab')
    await page.keyboard.press('Enter')
    const dialog = page.getByRole('dialog', { name: 'Add your own agent' })
    // Pressing the first letter on the field also focuses it; the rest goes to whatever has the
    // focus, so a dialog that moved it meanwhile would leave the name short. The name must not be
    // empty.
    await dialog.getByLabel('Name').press(name[0]!)
    await page.keyboard.type(name.slice(1))
    await dialog.getByLabel('Command').focus()
    await page.keyboard.type(command)
    await dialog.getByLabel('Arguments').focus()
    // One argument a line. Inserted as a whole, since typing a line break would press Enter.
    await page.keyboard.insertText(args.join('\n'))
    await tabTo(page, 'Add agent', 'Tab')
    await page.keyboard.press('Enter')
  }
  // Nobody is told that a program is ready which isn't there, nor is it offered for the first task.
  await addAgent('Mistyped', '/nowhere/agent', [])
  await page.getByRole('listitem').filter({ hasText: 'Mistyped' }).getByText('Not found').waitFor()
  await addAgent('Scripted', agent.command, agent.args)
  await page.getByText('Scripted is here.').waitFor()
  await tabTo(page, 'Continue', 'Tab')
  await page.keyboard.press('Enter')

  await page.getByText('I found one repository.').waitFor()
  const trust = page.getByRole('switch', { name: 'I trust their code' })
  expect(await trust.getAttribute('aria-checked')).toBe('true')
  // Whoever looks at the step before once more finds what they chose here.
  await trust.press('Space')
  await page.goBack()
  await forwardOf(page, 'Agents').waitFor()
  await page.goForward()
  // The switch started out as true, so false can only be the choice made above and not a default
  // drawn anew.
  await expect.poll(() => trust.getAttribute('aria-checked')).toBe('false')
  // Whoever loads the page again goes on where they were.
  await page.reload()
  await forwardOf(page, 'Repositories').press('Enter')
  await forwardOf(page, 'Look').press('Enter')

  await page.getByRole('heading', { name: 'What is to be done?' }).waitFor()
  await page.getByRole('button', { name: 'Remove shop' }).waitFor()
  // The next keys go to the page without naming a field, so they need the focus to be here first.
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('role'))).toBe('textbox')
  await page.keyboard.type('say Welcome aboard')
  await page.keyboard.press('Enter')
  await page.getByText('Welcome aboard', { exact: true }).waitFor()
  expect(agent.received('session/new').at(-1)!.params.cwd).toContain('/shop')

  // What is pressed is gone once it is done, and the focus goes on beside it.
  const focusOn = (name: string) =>
    page.getByRole('button', { name, exact: true }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('edit README.md')
  await page.keyboard.press('Enter')
  await page.getByRole('checkbox', { name: 'Stage all changes' }).press('Space')
  // The checkbox changes its name once everything is staged, which makes it the sign that a commit
  // has something to take.
  await page.getByRole('checkbox', { name: 'Unstage All' }).waitFor()
  await tabTo(page, 'Commit…', 'Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Commit message' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Say more')
  await page.keyboard.press('Control+Enter')
  await page.getByText('1 commit ahead of origin/main').waitFor()
  // Asks for one element that has both the name and the focus; a focus that fell back to the
  // page's body would time out here.
  await focusOn('Commit…')
  await tabTo(page, 'Publish', 'Shift+Tab')
  await page.keyboard.press('Enter')
  // The branch has its name from the first prompt: "say Welcome aboard" became say-welcome-aboard.
  await page.getByText('origin/say-welcome-aboard').waitFor()
  await focusOn('Push and pull options')

  await server.restart()
  await page.goto(`${server.origin}/#/dashboard`)
  await page.getByRole('region', { name: 'Tasks' }).waitFor()
  // That the guide is behind them has to outlast the server's process, hence the restart before
  // this.
  await page.goto(`${server.origin}/#/get-started`)
  await page.waitForURL(/dashboard/)
}, 400_000)
