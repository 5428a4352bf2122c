import { chmodSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test } from 'vitest'
import { startAccountService } from './kit/account-service.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

const firstMessage = { name: 'First message' }

test('a task goes from the launcher to its page, and nothing typed is lost on the way', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using open = scriptedAgent({})
  using closed = scriptedAgent({ needsSignIn: true })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  page.setDefaultTimeout(60_000)
  await addAgent(page, { name: 'Open', ...open })
  await addAgent(page, { name: 'Closed', ...closed })

  const arrival = Promise.withResolvers<void>()
  await page.route('**/launcher-form*', (route) => arrival.promise.then(() => route.continue()))
  const launcher = page.getByRole('dialog', { name: 'New task' })
  await page.getByRole('button', { name: 'New task' }).click()
  await launcher.locator('textarea').waitFor()
  await page.keyboard.type('Fix the')
  arrival.resolve()
  await launcher.getByLabel('Folder').waitFor()
  await page.keyboard.type(' cart')
  await page.keyboard.press('Escape')
  await launcher.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'New task' }).click()
  await expect.poll(() => launcher.getByRole('textbox', firstMessage).textContent()).toBe('Fix the cart')

  await launcher.getByLabel('Folder').fill(repository.path)
  await launcher.getByLabel('Folder').blur()
  await launcher.getByText('Closed').click()
  await launcher.getByRole('button', { name: 'Start', exact: true }).click()
  await launcher.getByRole('button', { name: 'Trust and start' }).click()
  const signIn = page.getByRole('dialog', { name: 'Sign in to Closed' })
  await signIn.waitFor()
  await page.keyboard.press('Escape')
  await signIn.waitFor({ state: 'detached' })
  await page.getByText('Closed needs you to sign in').waitFor()
  await expect.poll(() => page.getByRole('textbox', firstMessage).textContent()).toBe('Fix the cart')
  await page.getByText('Open', { exact: true }).click()
  await page.getByRole('button', { name: 'Start', exact: true }).click()
  await page.getByText('You said: Fix the cart').waitFor()

  // The launcher's own window hands over a task without a folder, and the main window starts it.
  const window = await page.context().newPage()
  await window.addInitScript(
    'globalThis.launcher = { openTaskAndClose: async (handOff) => (localStorage.handOff = JSON.stringify(handOff)) }',
  )
  await window.goto(`${server.origin}/?mode=launcher`)
  await window.getByRole('radio', { name: 'Open', checked: true }).waitFor()
  await startTask(window, { folder: '', prompt: 'Tidy the docs' })
  const readHandOff = () => window.evaluate<string | undefined>('localStorage.handOff')
  await expect.poll(readHandOff, { timeout: 60_000 }).toBeDefined()
  const handOff = (await readHandOff())!
  await page.addInitScript(
    `const handOffs = [${handOff}]
    globalThis.launcher = { consumePending: async () => handOffs.splice(0), onNavigate: () => () => {} }`,
  )
  await page.reload()
  await page.getByText('You said: Tidy the docs').waitFor()

  await page.setViewportSize({ width: 480, height: 800 })
  await page.getByRole('button', { name: 'Navigation' }).click()
  await page
    .getByRole('dialog')
    .getByRole('link', { name: /Tidy the docs/ })
    .click()
  await page.getByText('You said: Tidy the docs').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(page.url()).toContain(`/task-detail/${(JSON.parse(handOff) as { taskId: string }).taskId}`)
  await expect.poll(() => page.evaluate('document.documentElement.scrollWidth')).toBe(480)
}, 400_000)

test.skipIf(process.platform === 'win32')(
  'after the sign-in to the account, an agent that is missing, too old or signed out says so and keeps the prompt',
  async () => {
    using accounts = await startAccountService()
    using folder = temporaryFolder({ 'bin/.keep': '' })
    const program = join(folder.path, 'bin', 'copilot')
    const env = { ORVANE_ACCOUNT_URL: accounts.url, ORVANE_AGENTS: 'copilot' }
    const noLogins = { GH_TOKEN: undefined, GITHUB_TOKEN: undefined, COPILOT_GITHUB_TOKEN: undefined }
    const PATH = join(folder.path, 'bin') + delimiter + process.env.PATH
    await using server = await startServer({ env: { ...env, ...noLogins, PATH } })
    await using browser = await startBrowser()
    const page = await browser.signIn(server)
    page.setDefaultTimeout(60_000)

    const opened = page.context().waitForEvent('request', (request) => request.url().startsWith(accounts.url))
    await page.getByRole('button', { name: 'Sign in' }).click()
    const login = new URL((await opened).url())
    await page.getByText('Go on in your browser').waitFor()
    const code = accounts.signInAt(login.href, accounts.addAccount('ada'))
    const comeBack = (state: string | null) =>
      fetch(`${login.searchParams.get('redirect_uri')}?code=${code}&state=${state}`)
    expect((await comeBack('forged')).status).toBe(400)
    expect((await comeBack(login.searchParams.get('state'))).status).toBe(200)

    const main = page.getByRole('main')
    const install = (version: string) => {
      writeFileSync(program, `#!/bin/sh\necho ${version}\n`)
      chmodSync(program, 0o755)
    }
    await page.getByRole('button', { name: 'Other agents' }).click()
    await page.getByRole('menuitem').click()
    await startTask(page, { folder: folder.path, prompt: 'Hello' })
    await main.getByText('GitHub Copilot is not installed').waitFor()
    install('0.0.1')
    await main.getByRole('button', { name: 'Check again' }).click()
    await main.getByText('is not installed').waitFor({ state: 'detached' })
    await main.getByRole('button', { name: 'Start' }).click()
    await main.getByText('Update it with').waitFor()
    await main.getByText('Hello', { exact: true }).waitFor()
    install('99.10.0')
    await main.getByRole('link', { name: 'New session' }).click()
    await startTask(page, { folder: folder.path, prompt: 'Hello' })
    await main.getByText('GitHub Copilot needs you to sign in').waitFor()
    await expect.poll(() => page.getByRole('textbox', firstMessage).textContent()).toBe('Hello')
  },
  400_000,
)
