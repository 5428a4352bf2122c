import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { GitLabStandIn } from './kit/hosts/gitlab/gitlab.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

test('issues and pull requests are found wherever they stand, and two of them bring one worktree', async () => {
  const [github, gitlab] = [new GitHubStandIn(), new GitLabStandIn()]
  const own = { author: 'ada', assignees: ['ada'] }
  const needle = github.addIssue('ada/shop', { ...own, title: 'The cart squeaks', body: 'It needs **oil**.' })
  for (let number = 1; number <= 450; number++) github.addIssue('ada/shop', { ...own, title: `Wheel ${number}` })
  github.addPullRequest('ada/shop', { author: 'ada', title: 'Hold the wheels' })
  // Merged and closed ones are seeded apart because the filter named Closed has to show both.
  // GitHub's states are written in capitals here and GitLab's in small letters.
  github.addPullRequest('ada/shop', { author: 'ada', title: 'Paint the wheels', state: 'MERGED' })
  github.addPullRequest('ada/barn', { author: 'ada', title: 'Store the wheels', state: 'CLOSED' })
  gitlab.addMergeRequest('ada/lab', { author: 'ada', title: 'Measure the wheels' })
  gitlab.addMergeRequest('ada/lab', { author: 'ada', title: 'Weigh the wheels', state: 'merged' })
  using repository = await createRepository()
  await repository.git('remote', 'add', 'origin', 'https://github.com/ada/shop.git')
  await using hosts = await startHosts([github, gitlab])
  await using server = await startServer({ env: hosts.env })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  // The clients below act in the page's own session, so what they connect or launch belongs to the
  // same user as the page.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, provider } = pageClient(server.origin, token!)
  const expectedAccountId = 'local'
  const connect = async (providerId: 'github' | 'gitlab', pat: string) =>
    expect(
      await provider.registerSelfHosted({ providerId, domain: `${providerId}.com`, pat, expectedAccountId }),
    ).toMatchObject({ ok: true })
  const { id: repoId } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task } = await app.launchTask({ taskName: 'Cart', prompt: 'Mend the cart', repos: [] })
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/explorer-${name}.png` })

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByRole('button', { name: 'Add resource' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add to the task' })
  await dialog.getByRole('button', { name: 'Issues', exact: true }).click()
  // No host is connected yet, so this shows the dialog's other face. The connection is then made
  // behind its back, and Continue has to go on without the dialog being opened again.
  await screenshot('unconnected')
  await connect('github', github.addToken('token-of-ada', 'ada'))
  await dialog.getByRole('button', { name: 'Continue' }).click()

  // The host has sorted it behind hundreds of others.
  const row = (name: string | RegExp) => dialog.getByRole('button', { name, pressed: false })
  // Rows are matched only while they are not pressed, so a picked row no longer answers to this
  // locator.
  await row(/^Wheel 450/).waitFor()
  await screenshot('issues')
  const search = dialog.getByRole('searchbox')
  // Six characters fifty times make 300, which is over the limit of 256. The next search has to
  // work again without anything being dismissed.
  await search.fill('wheel '.repeat(50))
  await dialog.getByText('A search can have at most 256 characters.').waitFor()
  await screenshot('too-long')
  await search.fill('squeaks')
  await row(/The cart squeaks/).waitFor()
  await screenshot('found')
  // Enter picks the row that was found, without a click. The pick has to survive the next search,
  // since both titles are needed for the worktrees below.
  await search.press('Enter')
  await search.fill('Wheel 17')
  // The space after the number matters: without it, Wheel 170 to Wheel 179 would match as well and
  // the click would be ambiguous.
  await row(/^Wheel 17 /).click()
  await screenshot('picked')
  for (const title of ['The cart squeaks', 'Wheel 17']) {
    // The button's name ends in the present choice, so finding it also proves that no worktree is
    // the default. The menu is looked up on the page and not inside the dialog.
    await dialog.getByRole('button', { name: `Worktree for ${title}: No worktree` }).click()
    await page.getByRole('menuitemradio', { name: 'On a new branch' }).click()
  }
  await screenshot('worktrees')
  await dialog.getByRole('button', { name: 'Add 2' }).click()
  const resources = async () => (await app.listTaskResources(task.id)).map(({ kind }) => kind).toSorted()
  // Both issues asked for a new branch, yet only one worktree may appear beside the two links. The
  // kinds are sorted, so the order in which they were added does not matter.
  await expect.poll(resources).toEqual(['link', 'link', 'note', 'worktree'])
  // Adding an issue to a task must leave it as it was on the host.
  expect(needle.state).toBe('OPEN')

  // A new task begins with one in the same way.
  await page.getByRole('button', { name: 'New task' }).click()
  await page.getByRole('dialog', { name: 'New task' }).getByRole('button', { name: 'Issues' }).click()
  const staging = page.getByRole('dialog', { name: 'Add to the new task' })
  // The field must get the focus by itself, so that a person can type at once. It is polled
  // because the focus may come after the dialog is drawn.
  await expect
    .poll(() => staging.getByRole('searchbox').evaluate((field) => field === document.activeElement))
    .toBe(true)
  await staging.getByRole('searchbox').fill('squeaks')
  await staging.getByRole('button', { name: /^The cart squeaks/ }).click()
  await staging.getByRole('button', { name: 'Add 1' }).click()
  // The button exists only if the pick reached the new task, so this checks the staging and undoes
  // it. Escape then leaves the dialog without launching anything.
  await page.getByRole('button', { name: /^Remove .*The cart squeaks/ }).click()
  await page.keyboard.press('Escape')

  // With one host down, the other's rows stay. Whoever types on cancels the search before.
  await connect('gitlab', gitlab.addToken('glpat-ada', 'ada'))
  await page.getByRole('button', { name: 'Add resource' }).click()
  await dialog.getByRole('button', { name: 'Pull requests', exact: true }).click()
  await row(/Hold the wheels/).waitFor()
  await row(/Measure the wheels/).waitFor()
  await screenshot('pull-requests')

  // All hosts' closed ones, by a text, and in one repository.
  const choose = async (chip: string, role: 'menuitemradio' | 'option', name: RegExp) => {
    // A chip's name holds its present value, so each call also checks what the call before it left
    // behind.
    await dialog.getByRole('button', { name: chip }).click()
    await page.getByRole(role, { name }).click()
    if (role === 'menuitemradio') return
    // Several can be chosen, so the menu stays.
    await screenshot('repositories')
    await page.keyboard.press('Escape')
  }
  await choose('State: Open', 'menuitemradio', /^Closed/)
  for (const title of [/Paint the wheels/, /Store the wheels/, /Weigh the wheels/]) await row(title).waitFor()
  // Waiting for the open one to go shows that the filter replaced the rows and did not just add to
  // them.
  await row(/Hold the wheels/).waitFor({ state: 'detached' })
  await screenshot('closed')
  await search.fill('Store')
  await row(/Paint the wheels/).waitFor({ state: 'detached' })
  await row(/Store the wheels/).waitFor()
  // The text is cleared first, so that the repository alone decides what is shown: the row from
  // ada/barn must go, and the one from ada/shop must come back.
  await search.fill('')
  await choose('Repositories: Any repository', 'option', /ada\/shop/)
  await row(/Store the wheels/).waitFor({ state: 'detached' })
  await row(/Paint the wheels/).waitFor()
  await screenshot('closed-in-repository')
  await choose('State: Closed', 'menuitemradio', /^Open/)
  await row(/Hold the wheels/).waitFor()
  // The GitLab row can return only if the repository filter is really gone, for it never stood in
  // ada/shop.
  await choose('Repositories: ada/shop', 'option', /Any repository/)
  await row(/Measure the wheels/).waitFor()

  hosts.intercept('https://gitlab.com', 'cut')
  // Only requests that carry this word hang, so the search for it stays open while the next one,
  // for another word, is answered.
  hosts.intercept((request) => request.url.hostname === 'api.github.com' && request.body.includes('holdfast'), 'hang')
  // The wait begins before the typing, as a request that was sent earlier would be missed.
  const cancelled = page.waitForRequest(/pull-requests\/search\/cancel|cancel/)
  await search.fill('holdfast')
  // The search must have reached the host before more is typed, or there would be nothing under
  // way to cancel.
  await expect.poll(() => hosts.requestsTo('holdfast').length).toBeGreaterThan(0)
  await search.fill('wheels')
  await cancelled
  await dialog.getByText('GitLab could not be read').waitFor()
  await row(/Hold the wheels/).waitFor()
  // GitLab is cut off by now, so this row can only come from what was read of it earlier.
  await row(/Measure the wheels/).waitFor()
  await screenshot('one-down')
}, 300_000)
