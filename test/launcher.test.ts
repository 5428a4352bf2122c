/*
 * Checks that a prompt survives on its way from the launcher to a running session: a closed
 * dialog, a reload, a sign-in that is given up, and the handover from one window to another. In
 * the first test both windows belong to one browser context and so share local storage, while init
 * scripts supply the `launcher` object through which the page hands over and receives tasks. In
 * the second, a shell script that prints a version takes the place of an agent, and each new
 * version brings the next obstacle.
 */
import { chmodSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { startAccountService } from './kit/account-service.ts'
import { loadAnew, startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent } from './kit/start-screen.ts'

const toBeDone = { name: 'What is to be done' }

test('a task goes from the launcher to its page, and nothing typed is lost on the way', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using open = scriptedAgent({})
  // This agent asks for a sign-in, and the test leaves that dialog with Escape instead of
  // completing it.
  using closed = scriptedAgent({ needsSignIn: true, answers: { authenticate: 'never' } })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Open', ...open })
  await addAgent(page, { name: 'Closed', ...closed })

  // A page that has not shown the composer yet.
  await loadAnew(page, `${server.origin}/#/task-detail/gone`)
  // While the composer's code is held back, the launcher shows a plain `textarea`. `Fix the` goes
  // into that and ` cart` into the composer that replaces it, so the whole sentence later proves
  // that the change lost nothing.
  const arrival = Promise.withResolvers<void>()
  await page.route('**/new-task-composer*', (route) => arrival.promise.then(() => route.continue()))
  const launcher = page.getByRole('dialog', { name: 'New task' })
  await page.getByRole('button', { name: 'New task' }).click()
  await launcher.locator('textarea').waitFor()
  await page.keyboard.type('Fix the')
  arrival.resolve()
  await launcher.getByRole('button', { name: 'Agent: Closed' }).waitFor()
  await page.keyboard.type(' cart')
  await page.keyboard.press('Escape')
  await launcher.waitFor({ state: 'detached' })

  // Places and words are there again, also after a reload.
  await page.getByRole('button', { name: 'New task' }).click()
  await launcher.getByRole('button', { name: 'Repository', exact: true }).click()
  await page.keyboard.type(repository.path)
  await page.getByRole('option', { name: `Open ${repository.path}` }).click()
  // The reload must not come before the choice has been taken up, or there would be nothing to
  // find again.
  await launcher.getByRole('group', { name: 'repository' }).waitFor()
  await page.reload()
  await page.getByRole('button', { name: 'New task' }).click()
  await launcher.getByRole('group', { name: 'repository' }).waitFor()
  // Polled, because the stored words may arrive after the dialog is drawn.
  await expect.poll(() => launcher.getByRole('textbox', toBeDone).textContent()).toBe('Fix the cart')

  await launcher.getByRole('button', { name: 'Start task' }).click()
  await page.getByRole('button', { name: 'Trust and start' }).click()
  const signIn = page.getByRole('dialog', { name: 'Sign in to Closed' })
  await signIn.waitFor()
  // The task exists by now, but has no session. Its prompt has to turn up in the form for a new
  // one.
  await page.keyboard.press('Escape')
  await signIn.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'New session', exact: true }).click()
  await expect.poll(() => page.getByRole('textbox', { name: 'First message' }).textContent()).toBe('Fix the cart')
  // Changing the agent must leave the text in the field; the answer below repeats it in full.
  await page.getByRole('button', { name: 'Agent: Closed' }).click()
  await page.getByRole('option', { name: 'Open' }).click()
  await page.getByRole('button', { name: 'Start session' }).click()
  await page.getByText('You said: Fix the cart').waitFor()

  // The launcher's own window hands over a task without a folder, and the main window starts it.
  const window = await page.context().newPage()
  // Runs before the page's own scripts. The handover is written to local storage as JSON, where
  // the test can wait for it.
  await window.addInitScript(
    'globalThis.launcher = { openTaskAndClose: async (handOff) => (localStorage.handOff = JSON.stringify(handOff)) }',
  )
  // Its first frame takes the prompt while the page's code still loads.
  const code = Promise.withResolvers<void>()
  await window.route('**/assets/start-*.js', (route) => code.promise.then(() => route.continue()))
  // By default `goto` waits for the load event, which a held script can put off without end, so
  // the test goes on as soon as the answer begins.
  await window.goto(`${server.origin}/?mode=launcher`, { waitUntil: 'commit' })
  // Once something has been painted, there is a first frame that can take keys.
  const hasText = () => performance.getEntriesByName('first-contentful-paint').length > 0
  await expect.poll(() => window.evaluate(hasText)).toBe(true)
  await window.keyboard.type('Early')
  code.resolve()
  await expect.poll(() => window.getByRole('textbox', toBeDone).textContent()).toBe('Early')
  await window.getByRole('button', { name: 'Agent: Open' }).waitFor()
  // The launcher still has the repository of the last task, which has to go for a task without a
  // folder.
  await window.getByRole('button', { name: 'Remove repository' }).click()
  await window.getByRole('textbox', toBeDone).fill('Tidy the docs')
  await window.getByRole('button', { name: 'Start task' }).click()
  const readHandOff = () => window.evaluate<string | undefined>('localStorage.handOff')
  await expect.poll(readHandOff, { timeout: 60_000 }).toBeDefined()
  const handOff = (await readHandOff())!
  // The JSON text is set into the script as an expression. `splice(0)` hands out the whole list
  // and empties it, so a second call in the same page gets nothing; a further load would begin
  // with the full list again.
  await page.addInitScript(
    `const handOffs = [${handOff}]
    globalThis.launcher = { consumePending: async () => handOffs.splice(0), onNavigate: () => () => {} }`,
  )
  await page.reload()
  await page.getByText('You said: Tidy the docs').waitFor()

  // In a narrow window the navigation is a dialog behind a button, and following a link has to
  // close it.
  await page.setViewportSize({ width: 480, height: 800 })
  await page.getByRole('button', { name: 'Navigation' }).click()
  await page
    .getByRole('dialog')
    .getByRole('link', { name: /Tidy the docs/ })
    .click()
  await page.getByText('You said: Tidy the docs').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The same id as in the handover: the main window took over that task instead of making another.
  expect(page.url()).toContain(`/task-detail/${(JSON.parse(handOff) as { taskId: string }).taskId}`)
  // A document wider than the window would mean that something sticks out sideways.
  await expect.poll(() => page.evaluate('document.documentElement.scrollWidth')).toBe(480)
}, 400_000)

test.skipIf(process.platform === 'win32')(
  'after the sign-in to the account, an agent that is missing, too old or signed out says so and keeps the prompt',
  async () => {
    using accounts = await startAccountService()
    // The file makes the `bin` folder exist, so it can stand in the path before there is a program
    // in it.
    using folder = temporaryFolder({ 'bin/.keep': '' })
    const program = join(folder.path, 'bin', 'copilot')
    const env = { ORVANE_ACCOUNT_URL: accounts.url, ORVANE_AGENTS: 'copilot' }
    // Logins from the environment of the machine that runs the test must not count, or the agent
    // would not be found signed out at the end.
    const noLogins = { GH_TOKEN: undefined, GITHUB_TOKEN: undefined, COPILOT_GITHUB_TOKEN: undefined }
    // The folder comes first, so the script is found before any other program of that name.
    const PATH = join(folder.path, 'bin') + delimiter + process.env.PATH
    await using server = await startServer({ env: { ...env, ...noLogins, PATH } })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)

    // The wait begins before the click, since the request could otherwise be missed. It listens on
    // the whole context because another page may send it.
    const opened = page.context().waitForEvent('request', (request) => request.url().startsWith(accounts.url))
    await page.getByRole('button', { name: 'Sign in' }).click()
    const login = new URL((await opened).url())
    await page.getByText('Go on in your browser').waitFor()
    const code = accounts.signInAt(login.href, accounts.addAccount('ada'))
    // Plays the browser that returns from the account service. A wrong state is refused, and does
    // not use up the code: the same code works right after with the right state.
    const comeBack = (state: string | null) =>
      fetch(`${login.searchParams.get('redirect_uri')}?code=${code}&state=${state}`)
    expect((await comeBack('forged')).status).toBe(400)
    expect((await comeBack(login.searchParams.get('state'))).status).toBe(200)

    const main = page.getByRole('main')
    // Prints the version whatever it is asked. A newly written file is not executable, hence the
    // `chmodSync`.
    const install = (version: string) => {
      writeFileSync(program, `#!/bin/sh\necho ${version}\n`)
      chmodSync(program, 0o755)
    }
    const dialog = page.getByRole('dialog')
    await page.getByRole('textbox', toBeDone).fill('Hello')
    await page.getByRole('button', { name: /^Agent: / }).click()
    await page.getByRole('option', { name: 'Install another agent' }).click()
    await dialog.getByText('GitHub Copilot', { exact: true }).waitFor()
    install('0.0.1')
    await dialog.getByRole('button', { name: 'Look again' }).click()
    // The server was started for one agent alone, so a single installation leaves nothing more to
    // offer, even one that is too old. Its age comes up at the start of the task.
    await dialog.getByText('Every agent that Orvane knows is installed').waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('button', { name: 'Agent: GitHub Copilot' }).waitFor()
    await page.getByRole('button', { name: 'Start task' }).click()
    await main.getByText('Update it with').waitFor()
    // The version is now high enough, and the next obstacle shows: the missing login.
    install('99.10.0')
    await main.getByRole('button', { name: 'Restart' }).click()
    await main.getByText('GitHub Copilot is not signed in').waitFor()
    await main.getByRole('button', { name: 'Sign in' }).first().waitFor()
    // The prompt is still on the page after both failed starts.
    await main.getByRole('paragraph').getByText('Hello', { exact: true }).waitFor()
  },
  400_000,
)
