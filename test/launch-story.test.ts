import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent } from './kit/start-screen.ts'

const address = 'https://git.test/acme/shop.git'

test('a task whose repository is not here yet is cancelled, cloned, trusted, and works on a branch of its own', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  const remote = await repository.addRemote()
  using agent = scriptedAgent({})
  const gitConfig = `[user]\n\tname = Ada\n\temail = ada@example.com\n[url "${remote.replaceAll('\\', '/')}"]\n\tinsteadOf = ${address}\n`
  await using server = await startServer({ homeFiles: { '.gitconfig': gitConfig } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  page.setDefaultTimeout(60_000)
  await addAgent(page, { name: 'Open', ...agent })

  const sent = page.waitForRequest(/task-launch$/)
  await page.getByRole('button', { name: 'New task' }).click()
  const launcher = page.getByRole('dialog', { name: 'New task' })
  await launcher.getByRole('button', { name: /^Agent: Open/ }).waitFor()
  await launcher.getByRole('textbox', { name: 'What is to be done' }).fill('First')
  await launcher.getByRole('button', { name: 'Start task' }).click()
  const { input } = (await sent).postDataJSON() as { input: { adapterId: string; strategy: string } }
  await page.getByText('You said: First').waitFor()

  // As the launcher window hands it over.
  const config = { strategy: 'new-branch', branch: null, worktree: true, branchName: 'cart' }
  const request = {
    taskId: 'cart',
    launch: { adapterId: input.adapterId, strategy: input.strategy, prompt: 'Mend it' },
    repos: [],
    pendingClones: [{ cloneUrl: address, name: 'shop', config }],
    folders: [],
  }
  const launch = JSON.stringify({ request, taskName: 'Cart', seed: { prompt: 'Mend it' } })
  await page.addInitScript(
    `const handOffs = [${JSON.stringify({ taskId: 'cart', launch })}]
    globalThis.launcher = { consumePending: async () => handOffs.splice(0), onNavigate: () => () => {} }`,
  )
  const cancelled = Promise.withResolvers<void>()
  await page.route('**/git/clone', (route) => cancelled.promise.then(() => route.continue()))
  const launches: string[] = []
  page.on('request', (sending) => {
    if (sending.url().endsWith('/task-launch')) launches.push(sending.url())
  })
  await page.reload()
  await page.getByText('Clone shop').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  cancelled.resolve()
  await page.getByText('You cancelled the start').waitFor()
  expect(launches).toEqual([])

  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('button', { name: 'Trust and try again' }).click()
  await page.getByText('You said: Mend it').waitFor()
  const worktrees = await repository.git('-C', `${server.home}/Projects/shop`, 'worktree', 'list', '--porcelain')
  expect(worktrees.match(/^branch .*$/gm)).toEqual(['branch refs/heads/main', 'branch refs/heads/cart'])
}, 400_000)
