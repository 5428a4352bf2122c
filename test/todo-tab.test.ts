import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { previewTask } from './kit/preview-task.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { GitLabStandIn } from './kit/hosts/gitlab/gitlab.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

/**
 * For steps that wait on a task launch or on the next permitted refresh of a host, which can take
 * far longer than a click.
 */
const patience = { timeout: 60_000 }

test('a task starts from an issue in the to-do tab, and goes to Review and to Done with its pull request', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  const remote = await repository.addRemote()
  await repository.git('remote', 'set-url', 'origin', 'https://github.com/ada/shop.git')

  const github = new GitHubStandIn()
  const gitlab = new GitLabStandIn()
  const issue = github.addIssue('ada/shop', { title: 'The wheels fall off', author: 'bob', assignees: ['ada'] })
  github.addPullRequest('ada/shop', { title: 'Paint the cart', author: 'bob', reviewRequests: ['ada'] })
  // This one neither comes from `ada`, nor is assigned to her, nor asks for her review, so it must
  // stay out of the list. Each of the other three items has one of these ties.
  github.addPullRequest('ada/shop', { title: 'Of nobody', author: 'bob' })
  gitlab.addMergeRequest('ada/lab', { title: 'Lab work', author: 'ada' })
  using scripted = scriptedAgent({})
  await using hosts = await startHosts([github, gitlab])
  await using server = await startServer({ env: hosts.env })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  // The token exists only after signing in, and lets `app` act in the same session as the page.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, provider } = pageClient(server.origin, token!)
  const { id: repoId } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))

  // Without a host, the tab says how to connect one.
  await page.goto(`${server.origin}/#/dashboard`)
  const tabs = page.getByRole('tablist', { name: 'Tabs of the dashboard' })
  await tabs.getByRole('tab', { name: 'To do' }).click()
  const todo = page.getByRole('region', { name: 'To do' })
  await todo.getByRole('heading', { name: 'What do you have to do?' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-connect.png' })

  const register = (providerId: 'github' | 'gitlab', domain: string, pat: string) =>
    provider.registerSelfHosted({ providerId, domain, pat, expectedAccountId: 'local' })
  await register('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  await register('gitlab', 'gitlab.com', gitlab.addToken('glpat-ada', 'ada'))
  // The name becomes part of a regular expression, so a caller may pass a pattern. `The wheels
  // fall off.*Review` finds the row only once it also shows its stage. The `^#\d+ ` before it
  // demands the item's number at the start.
  const row = (name: string) => todo.getByRole('button', { name: new RegExp(`^#\\d+ ${name}`) })
  await row('The wheels fall off').waitFor()
  await row('Paint the cart').waitFor()
  await row('Lab work').waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-list.png' })
  // `count` doesn't wait, so it proves something only after the three rows above have appeared.
  expect(await todo.getByRole('button', { name: /Of nobody/ }).count()).toBe(0)
  await todo.getByRole('button', { name: 'Create pull request' }).click()
  const creation = page.getByRole('dialog', { name: 'Create pull request' })
  await creation.getByRole('textbox', { name: 'Title' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-create-pull-request.png' })
  await page.keyboard.press('Escape')
  await creation.waitFor({ state: 'detached' })

  // The list is filtered by typing, and walked through by keyboard. An item is read beside it.
  const search = todo.getByRole('combobox', { name: 'Find an item' })
  // The pull request must go, which shows that the filter works on the kind of item and not on its
  // title. Clearing the field brings the row back for the keyboard steps.
  await search.fill('type:issue')
  await row('Paint the cart').waitFor({ state: 'detached' })
  await search.fill('')
  // From this row, two steps down land on the issue, and Enter opens it in a column named after
  // its title.
  await row('Paint the cart').focus()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  const column = page.getByRole('region', { name: 'The wheels fall off' })
  await column.getByRole('button', { name: 'Implement' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-item.png' })
  // The column must come back without a click, so which item is open can't live in the page's
  // memory alone.
  await page.reload()
  await column.getByRole('button', { name: 'Implement' }).waitFor()
  await column.getByRole('button', { name: 'Close' }).click()

  // The palette leads to an item from anywhere.
  await tabs.getByRole('tab', { name: 'Tasks' }).click()
  await page.keyboard.press('F1')
  const palette = page.getByRole('dialog', { name: 'Go to' })
  await palette.getByRole('combobox').fill('wheels')
  await palette.getByRole('option', { name: /The wheels fall off/ }).click()
  await column.getByRole('button', { name: 'Implement' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-from-palette.png' })
  await column.getByRole('button', { name: 'Close' }).click()

  // What a person hides of a host leaves the list.
  await page.goto(`${server.origin}/#/settings/integrations`)
  await page.getByRole('button', { name: 'Choose what shows' }).first().click()
  const choice = page.getByRole('dialog', { name: /GitHub/ })
  const shop = choice.getByRole('switch', { name: 'ada/shop' })
  // The switch is on at first, so this click hides the repository and the second one below shows
  // it again. A locator searches anew at each use, so `shop` also finds the switch when the dialog
  // is opened a second time.
  await shop.click()
  await page.goto(`${server.origin}/#/dashboard?seg=todo`)
  // Seeing the GitLab row first proves that the list has loaded. Otherwise the missing row below
  // could just mean an empty page.
  await row('Lab work').waitFor()
  await row('Paint the cart').waitFor({ state: 'detached' })
  await page.goBack()
  await page.getByRole('button', { name: 'Choose what shows' }).first().click()
  await shop.click()
  await page.goto(`${server.origin}/#/dashboard?seg=todo`)

  // The launch request waits in the route until `launching` is resolved. That keeps the launch
  // under way while the button is pressed twice and the column is closed.
  const launching = Promise.withResolvers<void>()
  await page.route('**/task-launch', (route) => launching.promise.then(() => route.continue()))
  await row('The wheels fall off').click()
  await column.getByRole('button', { name: 'Implement' }).waitFor()
  // Some people press everything twice, and wherever they find it.
  await todo.getByRole('button', { name: `Implement #${issue.number} in a new task` }).dblclick()
  // The launch was started from the list, yet the button in the column must be disabled too, so
  // both have to know of the same launch.
  await expect.poll(() => column.getByRole('button', { name: 'Implement' }).isDisabled()).toBe(true)
  await column.getByRole('button', { name: 'Close' }).click()
  launching.resolve()
  const link = { identifier: String(issue.number) }
  // Matching an array also compares its length, so a second task from the double click would fail
  // here. It also waits for the branch, which the lines below rely on.
  await expect
    .poll(() => app.listTasks(), patience)
    .toMatchObject([{ issueLinks: [link], worktreeEntries: [{ branch: expect.any(String) }] }])
  const [task] = await app.listTasks()
  const { branch } = task!.worktreeEntries[0]!
  await page.waitForURL(/task-detail/, patience)
  // Counted once more after the page has moved to the task, in case a second launch came late.
  expect(await app.listTasks()).toHaveLength(1)

  const stageOf = async () => (await app.listTaskStages()).find(({ taskId }) => taskId === task!.id)?.stage
  // Makes a commit with the branch's own tree and the branch as its parent, without checking
  // anything out or touching the worktree's files. The command prints the new hash, and
  // `update-ref` then moves the branch to it.
  const headSha = await repository.git('commit-tree', `${branch}^{tree}`, '-p', branch!, '-m', 'Hold the wheels')
  await repository.git('update-ref', `refs/heads/${branch}`, headSha)
  await repository.git('push', remote, `${branch}:${branch}`)
  // The push named `remote` and not `origin`, so the remote-tracking ref is set by hand. Setting
  // the upstream in the next step needs that ref to exist.
  await repository.git('update-ref', `refs/remotes/origin/${branch}`, headSha)
  await repository.git('branch', '--set-upstream-to', `origin/${branch}`, branch!)
  // A published branch leads to its pull request.
  await page.getByRole('button', { name: 'Create pull request' }).click()
  await creation.getByRole('combobox', { name: 'Repository' }).getByText('ada/shop').waitFor()
  expect(await creation.getByLabel('From branch').inputValue()).toBe(branch)
  await page.keyboard.press('Escape')
  await creation.waitFor({ state: 'detached' })
  // The branch name and commit hash are those of the task's branch, which is how this pull request
  // can be recognised as the task's. The returned object is kept because changing it later is what
  // merges the pull request.
  const pull = github.addPullRequest('ada/shop', {
    title: 'Hold the wheels',
    author: 'ada',
    headRef: branch!,
    headSha,
    reviewRequests: ['bob'],
  })
  await page.goto(`${server.origin}/#/dashboard?seg=todo`)
  await row('The wheels fall off').waitFor()
  await todo.getByRole('button', { name: 'Create pull request' }).click()
  // Opened from the dashboard, where no task is in view, the dialog must still propose the
  // published branch. The value is polled because it may be filled in after the field appears.
  await expect.poll(() => creation.getByLabel('From branch').inputValue()).toBe(branch)
  await page.screenshot({ path: '.cache/screenshots/todo-create-from-published.png' })
  await page.keyboard.press('Escape')
  await creation.waitFor({ state: 'detached' })
  // Hosts are left alone for a moment after each time.
  const refresh = (disabled: boolean) => todo.getByRole('button', { name: 'Refresh', disabled })
  // One failing host gets one line, and its rows stay.
  hosts.intercept('gitlab.com', 'cut')
  await todo.getByRole('button', { name: 'Refresh' }).click()
  await todo.getByText('GitLab can’t be reached').waitFor()
  await row('Lab work').waitFor()
  await todo.getByRole('button', { name: /^View options/ }).click()
  await page.getByRole('menuitem', { name: 'Provider' }).press('ArrowRight')
  await page.getByRole('menuitemcheckbox', { name: 'GitLab' }).hover()
  await page.getByRole('tooltip').getByText('can’t be reached').waitFor({ state: 'attached' })
  await page.screenshot({ path: '.cache/screenshots/todo-provider-warning.png' })
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await expect.poll(stageOf, patience).toBe('review')
  await row('The wheels fall off.*Review').waitFor()
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.setViewportSize({ width: 390, height: 800 })
  await page.screenshot({ path: '.cache/screenshots/todo-phone.png' })
  // While its own host can’t be reached, a task stays where it is.
  const end = hosts.intercept('github.com', 'cut')
  // Seeing the disabled button first shows that the pause after the previous refresh is being
  // kept. The click then waits up to 60 seconds for the button to become enabled.
  await refresh(true).waitFor()
  await refresh(false).click(patience)
  await todo.getByText('GitHub can’t be reached').waitFor()
  await row('The wheels fall off.*Review').waitFor()
  expect(await stageOf()).toBe('review')
  end()
  // GitHub can be reached again before the pull request changes, so the next refresh is the one
  // that can find it merged and move the task from `review` to `done`.
  Object.assign(pull, { state: 'MERGED', mergedAt: new Date().toISOString(), mergedWith: 'MERGE' })
  await refresh(false).click(patience)
  await expect.poll(stageOf, patience).toBe('done')

  // An item knows the tasks that worked on it, also when they were put away.
  await app.archiveTask(task!.id)
  await row('The wheels fall off').click()
  await column.getByRole('region', { name: 'Earlier tasks' }).getByRole('button').waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-earlier-tasks.png' })
  await column.getByRole('button', { name: 'Back' }).click()
  // Brought back so that the task can be found under Tasks and previewed below.
  await app.unarchiveTask(task!.id)

  // A host that wants to be left alone is named, and nobody can press again until then.
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.getByRole('tab', { name: /^Tasks/ }).click()
  await previewTask(page, /The wheels fall off/)
  const resources = page.getByRole('region', { name: 'Resources' })
  // With no requests left, the refresh below has to end in the notice that names GitHub.
  github.remainingRequests = 0
  await resources.getByRole('button', { name: 'Refresh' }).click()
  await page.getByText(/^No more requests to GitHub/).waitFor()
  await page.screenshot({ path: '.cache/screenshots/todo-rate-limit.png' })
}, 300_000)
