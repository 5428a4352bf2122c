import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('a note is written, ticked and restored without losing a word, and a lost worktree is made again', async () => {
  using repository = await createRepository()
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, git } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  // The address of the task is expected to show as a link named Cart, after the task's name. The
  // whole text is kept in a constant because the restored first version is compared with it to the
  // letter.
  const text = `What it needs for orvane://task/${task.id}:\n\n- [ ] a wheel\n- [ ] an axle`
  const { id: noteId } = await app.addTaskContextItem(task.id, { title: 'Plan', content: text })
  // Reads the note from the server, not from the page, so the polls below prove that a text was
  // saved. It gives `undefined` when the note is missing or is not Markdown, and the polls then
  // simply try again.
  const readNote = async () => {
    const { items } = await app.getTaskContext(task.id)
    const note = items.find(({ id }) => id === noteId)
    return note?.type === 'markdown' ? note : undefined
  }
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/task-resources-${name}.png` })
  // `exact` matters for plain strings, which would otherwise match part of a label; Playwright
  // ignores it for regular expressions.
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  const editor = page.getByRole('textbox', { name: 'Plan' })

  const editorIsWanted = Promise.withResolvers<void>()
  // Holds back requests whose address contains `markdown-editor` until `editorIsWanted` is
  // resolved. It has to be in place before the task is opened, or the editor could be loaded
  // before the test has typed into what stands in for it.
  await page.route(/markdown-editor/, async (route) => {
    await editorIsWanted.promise
    await route.continue()
  })
  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  const open = (name: string) => page.getByRole('button', { name }).first().click()
  await open('Plan')
  await page.getByRole('link', { name: 'Cart' }).waitFor()
  // The click changes `- [ ] an axle` into `- [x] an axle` in the stored text, without the note
  // being opened for editing.
  await page.getByRole('checkbox', { name: 'an axle' }).click()
  await expect.poll(async () => (await readNote())?.content).toContain('- [x] an axle')

  // What is typed before the editor has come is in it, and still there for whoever opens something else in its place.
  await press('Edit note')
  // No field is clicked first, so Edit note itself must have put the caret at the end: `an axle`
  // becomes `an axle of`.
  await page.keyboard.type(' of')
  // `and` asks for one element that is both a textarea and the field named Plan, which shows that
  // the plain field is still there while the editor is held back.
  await page.locator('textarea').and(editor).waitFor()
  editorIsWanted.resolve()
  await editor.getByText('an axle of').waitFor()
  // Typed without clicking again, so the focus and the caret must have passed from the textarea to
  // the editor that replaced it.
  await page.keyboard.type(' oak')
  // The note is left without saving it by hand. The `$` in the next check makes sure that the text
  // ends in the words typed last.
  await open('Prompt')
  await expect.poll(async () => (await readNote())?.content).toMatch(/an axle of oak$/)

  // Somebody writes at the same time, and the page is loaded anew before either text is chosen.
  await open('Plan')
  await press('Edit note')
  await editor.press('Control+End')
  await editor.pressSequentially(' or ash')
  // The version is read just before the write, so this write is accepted and the text in the open
  // editor is no longer based on the newest one. The Escape that follows therefore meets a
  // conflict: the server ends in `, painted`, the editor in ` or ash`.
  const { content, version } = (await readNote())!
  await app.updateTaskContextItem(task.id, noteId, { content: `${content}, painted`, expectedVersion: version })
  await editor.press('Escape')
  await page.getByText('Your text is kept').waitFor()
  await press('Compare')
  await screenshot('conflict')
  // The choice is still open at this point, so the unsaved text has to outlive the page that held
  // it.
  await page.reload()
  await page.getByText('Your text is kept').waitFor()
  await press('Keep my text')
  // Keeping one's own text replaces the other one: the end is `of oak or ash`, with no `, painted`
  // behind it.
  await expect.poll(async () => (await readNote())?.content).toMatch(/of oak or ash$/)

  await press('Earlier versions')
  await page.getByRole('button', { name: /First$/ }).click()
  await screenshot('version')
  await press('Restore this version')
  // The first version comes back whole, with `an axle` unticked again and without the words added
  // since. Undo then leads back to the text that stood before the restore.
  await expect.poll(async () => (await readNote())?.content).toBe(text)
  await press('Undo')
  await expect.poll(async () => (await readNote())?.content).toMatch(/of oak or ash$/)

  // Trust is withdrawn through the API while the page is open; the page has to offer Trust by
  // itself, and Commit… once it was pressed.
  await app.updateRepo(repoId, { trusted: false })
  await press('Trust')
  await page.getByRole('button', { name: 'Commit…' }).waitFor()

  const { worktreePath } = worktrees[0]!
  rmSync(worktreePath, { recursive: true })
  // The folder was deleted behind the server's back, so the server is asked to look at the
  // worktrees again before the page is expected to offer a new one.
  await git.discoverWorktrees(repoPath, repoId)
  await press('Make worktree again')
  // The new worktree has to stand at the very path of the lost one, since `worktreePath` was read
  // at launch.
  await expect.poll(() => existsSync(worktreePath)).toBe(true)
  await page.getByRole('button', { name: 'Commit…' }).waitFor()
  await screenshot('worktree')

  await page.getByRole('button', { name: 'Plan' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  await page.getByRole('textbox', { name: 'Name' }).fill('Wheels')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await readNote())?.title).toBe('Wheels')

  // `as const` keeps the strategy a literal; in an object built apart from the call it would widen
  // to `string`.
  const repoConfig = { repoId, repoPath, strategy: 'new-branch', branchName: 'bolt' } as const
  const { worktreePath: boltPath } = await app.createTaskWorktree(task.id, repoConfig)
  // One file that was not committed, which the dialog has to count before the worktree is deleted.
  writeFileSync(join(boltPath, 'bolt.txt'), 'M8')
  await page.getByRole('button', { name: 'bolt' }).first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete worktree…' }).click()
  const dialog = page.getByRole('alertdialog')
  await dialog.getByText('1 uncommitted file is lost.').waitFor()
  await dialog.getByRole('checkbox').click()
  await screenshot('delete')
  await dialog.getByRole('button', { name: 'Delete worktree' }).click()
  await expect.poll(() => existsSync(boltPath)).toBe(false)
  // `git branch --list` prints nothing for a name without a branch, so with the box ticked the
  // branch must be gone as well as the folder.
  await expect.poll(() => repository.git('branch', '--list', 'bolt')).toBe('')
}, 300_000)

test('a note that an agent deletes while somebody writes in it comes back with their words', async () => {
  using scripted = scriptedAgent({ opened: [] })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, agent } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  // Without repositories the task has no worktree; this test needs just its notes and a session to
  // send prompts to.
  const { task } = await app.launchTask({ adapterId: 'custom:a', taskName: 'Cart', prompt: 'say Here', repos: [] })
  const { id: noteId } = await app.addTaskContextItem(task.id, { title: 'Plan', content: 'A wheel' })
  // This note has no title, so it is later listed by its first line, as in "Restore Two axles".
  const { id: otherId } = await app.addTaskContextItem(task.id, { content: 'Two axles\nof oak' })
  const [session] = await agent.listTaskSessions(task.id)
  // Has the agent itself delete a note, through its tool, which takes the id with a `note:`
  // prefix. The promise is that of sending the prompt, so callers wait for the effect by other
  // means.
  const deleteByAgent = (id: string) =>
    agent.sendPrompt(session!.id, promptOf({ do: 'call', tool: 'task_note_delete', args: { noteId: `note:${id}` } }))
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/deleted-note-${name}.png` })
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByRole('button', { name: 'Plan' }).first().click()
  await press('Edit note')
  const editor = page.getByRole('textbox', { name: 'Plan' })
  await editor.press('Control+End')
  // These words are typed just before the deletion, and the editor is not left in between. The
  // restored note has to read `A wheel` plus ` and an axle`, not merely what was first stored.
  await editor.pressSequentially(' and an axle')
  await deleteByAgent(noteId)
  await page.getByText(/has deleted “Plan”/).waitFor()
  await screenshot('notice')
  await press('Restore note')
  await editor.getByText('A wheel and an axle').waitFor()
  await screenshot('back')
  await editor.press('Escape')
  // Items without a `content` field give `false`, which equals none of the texts looked for.
  const contents = async () =>
    (await app.getTaskContext(task.id)).items.map((item) => 'content' in item && item.content)
  await expect.poll(contents).toContain('A wheel and an axle')

  // Nobody had this one open.
  await deleteByAgent(otherId)
  // Waits until the server has dropped the note, so that the list of deleted notes is not opened
  // too early.
  await expect.poll(contents).not.toContain('Two axles\nof oak')
  await press('Add resource')
  await press(/^Notes/)
  await press(/^Deleted notes/)
  await page.getByRole('listitem').filter({ hasText: 'Two axles' }).waitFor()
  await screenshot('list')
  await press('Restore Two axles')
  await expect.poll(contents).toContain('Two axles\nof oak')
  await screenshot('restored')
}, 300_000)

test('a linked issue and pull request show what their host tells of them', async () => {
  const github = new GitHubStandIn()
  github.addToken('token-of-ada', 'ada')
  const issue = github.addIssue('ada/shop', { title: 'Carts lose wheels', body: 'They **fall** off.', author: 'bob' })
  github.addComment(issue, { author: 'eve', body: 'Mine too.' })
  const pull = github.addPullRequest('ada/shop', { title: 'Hold the wheels', body: 'With a bolt.', author: 'ada' })
  github.addReview(pull, { author: 'bob', state: 'CHANGES_REQUESTED' })
  await using hosts = await startHosts([github])
  await using server = await startServer({ env: hosts.env })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { task } = await app.launchTask({ taskName: 'Cart', prompt: 'Mend the cart', repos: [] })
  await app.addTaskLink(task.id, { url: `https://github.com/ada/shop/issues/${issue.number}` })
  await app.addTaskLink(task.id, { url: `https://github.com/ada/shop/pull/${pull.number}` })
  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page
    .getByRole('button', { name: /issues/ })
    .first()
    .click()
  await page.getByText('Connect GitHub').waitFor()
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/providers-${name}.png` })

  // A refused token says what to do, and the right one is all it takes.
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  const dialog = page.getByRole('dialog')
  const tokenField = dialog.getByLabel('Token', { exact: true })
  // The host knows `token-of-ada` alone. After the refusal the dialog stays open, and the same
  // field takes the second try.
  await tokenField.fill('wrong')
  await tokenField.press('Enter')
  await dialog.getByText('GitHub refused the token').waitFor()
  await screenshot('token-refused')
  await tokenField.fill('token-of-ada')
  await tokenField.press('Enter')
  await dialog.waitFor({ state: 'detached' })

  // Eve's comment lives on the host, so seeing it proves that the issue was fetched with the new
  // token, without a reload.
  await page.getByText('Mine too.').waitFor()
  await page.screenshot({ path: '.cache/screenshots/task-resources-issue.png' })

  const pullRow = page.getByRole('button', { name: 'Hold the wheels' }).first()
  await pullRow.hover()
  const card = page.getByRole('dialog', { name: 'Hold the wheels' })
  await card.getByText('Review · Changes requested').waitFor()
  await screenshot('card')
  await pullRow.click()
  await page.getByRole('img', { name: 'bob — requested changes' }).waitFor()
  // The hover card is itself a dialog. It has to be gone before the body is counted, so that the 1
  // speaks for the page alone, and before `dialog` is used again, which would match the card too.
  await card.waitFor({ state: 'detached' })
  expect(await page.getByText('With a bolt.').count()).toBe(1)
  await page.screenshot({ path: '.cache/screenshots/task-resources-pr.png' })
  await page.getByRole('button', { name: 'Manage pull request' }).click()
  // Polled because `inputValue` gives what the field holds at that moment, which need not be the
  // title yet when the dialog opens.
  await expect.poll(() => dialog.getByRole('textbox').first().inputValue()).toBe('Hold the wheels')
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  // What GitHub offers is done from here.
  await page
    .getByRole('button', { name: /Carts lose wheels/ })
    .first()
    .click()
  await page.getByRole('button', { name: 'Manage issue' }).click()
  await page.getByRole('menuitem', { name: 'Close issue' }).click()
  await dialog.getByRole('button', { name: 'Close issue' }).click()
  await expect.poll(() => issue.state).toBe('CLOSED')

  // A host that is slow has not failed.
  const answer = Promise.withResolvers<void>()
  // Holds the matching requests until `answer` is resolved. The route is set before the reload,
  // which is what sends them again.
  await page.route(/correlations/i, async (route) => {
    await answer.promise
    await route.continue()
  })
  await page.reload()
  await page.getByRole('heading', { name: 'Carts lose wheels' }).waitFor()
  // The heading is awaited first so that this single count reads a drawn page. While the answer is
  // held back, the title has to be there and the message of a failure must not.
  expect(await page.getByText('did not answer').count()).toBe(0)
  answer.resolve()
  await page.getByText('Mine too.').waitFor()
}, 240_000)
