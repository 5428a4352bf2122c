/*
 * Follows the start of a task in a real browser through what can come between: a cancelled clone,
 * a repository without trust, answers that get lost, and a repository that is still being opened.
 * Playwright routes hold chosen requests on a promise that the test resolves, or cut them off
 * after the server has answered. The page, git and the agent's log then show whether the work was
 * done, and done once. A route has to be in place before the click that sends its request.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent } from './kit/start-screen.ts'

const address = 'https://github.com/acme/shop'

test('a pasted pull request whose repository is not here yet is cancelled, cloned, trusted, and worked on once', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  const remote = await repository.addRemote()
  await repository.addBranch('cart', { 'cart.txt': 'Mended\n' })
  // The clone is made from the remote, so the branch of the pull request has to be there and not
  // just in the local repository.
  await repository.git('push', 'origin', 'cart')
  const github = new GitHubStandIn()
  const pat = github.addToken('token-of-ada', 'ada')
  const { number } = github.addPullRequest('acme/shop', { title: 'Mend the cart', headRef: 'cart' })
  await using hosts = await startHosts([github])
  using agent = scriptedAgent({})
  // Git replaces the longest prefix that matches, hence both spellings: with the short one alone,
  // `shop.git` would turn into the remote's path with `.git` behind it. Backslashes become slashes
  // because git reads a backslash in its configuration as an escape.
  const gitConfig = `[user]\n\tname = Ada\n\temail = ada@example.com\n[url "${remote.replaceAll('\\', '/')}"]\n\tinsteadOf = ${address}.git\n\tinsteadOf = ${address}\n`
  await using server = await startServer({ env: hosts.env, homeFiles: { '.gitconfig': gitConfig } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  // The test's own requests use the token of the page, and so act in the same signed-in session.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, provider } = pageClient(server.origin, token!)
  await provider.registerSelfHosted({ providerId: 'github', domain: github.origin, pat, expectedAccountId: 'local' })
  // Somebody with pull requests and no task yet begins with those.
  await page.goto(`${server.origin}/#/dashboard?seg=tasks`)
  await addAgent(page, { name: 'Scripted', ...agent })

  // Keeps the clone from reaching the server until Cancel has been pressed, so the cancelling
  // surely falls into the middle of it.
  const cancelled = Promise.withResolvers<void>()
  await page.route('**/git/clone', (route) => cancelled.promise.then(() => route.continue()))
  const answers: boolean[] = []
  // Each answer is noted before the page learns of it. A refusal is passed on unchanged, so the
  // page can offer to trust the repository; a success is turned into a broken connection.
  await page.route('**/task-launch', async (route) => {
    const answer = await route.fetch()
    answers.push(answer.ok())
    // The back end has done its work, and the page never hears of it.
    if (answer.ok()) await route.abort('connectionreset')
    else await route.fulfill({ response: answer })
  })

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate((text) => navigator.clipboard.writeText(text), `${address}/pull/${number}`)
  await page.getByRole('textbox', { name: 'What is to be done' }).press('ControlOrMeta+V')
  await page.getByRole('button', { name: 'Remove shop' }).waitFor()
  await page.getByText(`#${number} Mend the cart`).waitFor()
  await page.getByRole('button', { name: 'Start task' }).click()
  await page.getByText('Clone shop').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  cancelled.resolve()
  await page.getByText('You cancelled the start').waitFor()
  // No launch was answered before the cancelling took hold.
  expect(answers).toEqual([])

  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByRole('button', { name: 'Trust and try again' }).click()
  await page.getByText(/^You said: .*shop#/).waitFor()
  // The clone's own folder is on `main`, and the one worktree beside it is on the branch of the
  // pull request, not on a new one.
  const worktrees = await repository.git('-C', `${server.home}/Projects/shop`, 'worktree', 'list', '--porcelain')
  expect(worktrees.match(/^branch .*$/gm)).toEqual(['branch refs/heads/main', 'branch refs/heads/cart'])
  expect(await app.listTasks()).toMatchObject([{ name: 'Mend the cart' }])
  // The set keeps the order of first appearance, so `[false, true, true]` also becomes `[false,
  // true]`: refused first, accepted later, however often the page asked again. The single prompt
  // shows that a repeated launch did not start the work twice.
  expect([[...new Set(answers)], agent.received('session/prompt').length]).toEqual([[false, true], 1])

  // Another session, in a worktree of its own. Its answer is lost as well.
  await page.route('**/agent/sessions', async (route) => {
    // Requests to the same address with another method pass untouched; the creation alone loses
    // its answer.
    if (route.request().method() !== 'POST') return route.continue()
    await route.fetch()
    await route.abort('connectionreset')
  })
  await page.keyboard.press('ControlOrMeta+T')
  await page.getByRole('button', { name: 'Works in: cart' }).click()
  await page.getByRole('option', { name: /^shop/ }).last().click()
  await page.getByRole('textbox', { name: 'First message' }).fill('say Elsewhere')
  await page.keyboard.press('Enter')
  await page.getByText('Elsewhere', { exact: true }).waitFor()
  // The form goes away although the page got no answer to its request, so it found the session in
  // another way.
  await page.getByRole('textbox', { name: 'First message' }).waitFor({ state: 'detached' })
  const places = await repository.git('-C', `${server.home}/Projects/shop`, 'worktree', 'list')
  // Three lines are the clone, the worktree of `cart` and the new one; the two prompts are one for
  // each start.
  expect([places.split('\n').length, agent.received('session/prompt').length]).toEqual([3, 2])
}, 400_000)

test('a task that is sent while its repository is still being opened waits for that, and who writes on loses nothing', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using agent = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Scripted', ...agent })
  // The repository stays half opened until the task has been sent.
  const opened = Promise.withResolvers<void>()
  await page.route('**/api/locations', (route) => opened.promise.then(() => route.continue()))

  await page.getByRole('button', { name: 'Repository', exact: true }).click()
  await page.getByRole('combobox', { name: /^Name, path or address/ }).fill(repository.path)
  await page.getByRole('option', { name: `Open ${repository.path}` }).click()
  await page.getByRole('textbox', { name: 'What is to be done' }).fill('say Hello')
  await page.keyboard.press('Enter')
  // The busy button proves that the sending was accepted and is waiting, before the opening is let
  // go.
  await page.getByRole('button', { name: 'Start task' }).and(page.locator('[aria-busy=true]')).waitFor()
  opened.resolve()
  await page.getByRole('button', { name: /^Trust and/ }).click()
  await page.getByText('Hello', { exact: true }).waitFor()
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  // One entry with any content is enough: the task was started with the repository, not without
  // it.
  expect(await pageClient(server.origin, token!).app.listTasks()).toMatchObject([{ worktreeEntries: [{}] }])

  const launched = Promise.withResolvers<void>()
  // Now the launch itself is held, so the task's page comes up before the server has heard of the
  // task.
  await page.route('**/task-launch', (route) => launched.promise.then(() => route.continue()))
  await page.goto(`${server.origin}/#/dashboard?seg=tasks`)
  await page.getByRole('textbox', { name: 'What is to be done' }).fill('say Again')
  await page.keyboard.press('Enter')
  await page.waitForURL(/task-detail/)
  // No field is clicked first, so the words arrive only if the new page has put the focus into its
  // prompt field.
  await page.keyboard.type('and the shelves')
  launched.resolve()
  // Equality, not containment: the first prompt must neither come back into the field nor mix with
  // the new words.
  await expect.poll(() => page.getByRole('textbox', { name: 'Prompt' }).textContent()).toBe('and the shelves')
})
