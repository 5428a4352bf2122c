/*
 * Runs the review of a task's changes from end to end: real server, browser, repository with a
 * remote, and an agent that does what its prompt spells out. One helper sets all of this up and
 * hands it over as a single disposable object, which each test holds with "await using". The tests
 * then change files or commit behind the page's back while something is being read, typed or
 * commented, and check that text, focus, scroll position and comments stay with their lines.
 * Results are read from disk, Git or the server's requests wherever the page alone wouldn't prove
 * them.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

const linesOf = (name: string) => Array.from({ length: 60 }, (_, line) => `export const ${name}${line} = ${line}\n`)

/** A change of all its lines is more than is drawn. */
const longText = (word: string) => Array.from({ length: 40_000 }, (_, line) => `${word} line ${line} \n`).join('')

/** A server with a task in one worktree, and a page that can show its changes. */
async function openTask(files: Record<string, string>) {
  // Whatever has been started is disposed of in reverse order if a later step of the setup throws.
  await using stack = new AsyncDisposableStack()
  const repository = stack.use(await createRepository(files))
  const remote = await repository.addRemote()
  const scripted = stack.use(scriptedAgent({}))
  const server = stack.use(await startServer())
  const browser = stack.use(await startBrowser())
  const page = await browser.signIn(server)
  // This is for the page's own actions and waits. Polls through expect have their own limit, so
  // slow ones below pass one.
  page.setDefaultTimeout(120_000)
  await page.setViewportSize({ width: 1360, height: 860 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const requests = pageClient(server.origin, token!)
  const { app } = requests
  // The id "a" that is stored here is what the launch below refers to as "custom:a", so the
  // setting has to be saved first.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const {
    task,
    worktrees,
    sessionId = '',
  } = await app.launchTask({
    taskName: 'Cart',
    prompt: 'say Ready',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const { worktreePath } = worktrees[0]!
  // From here on the returned object owns everything. Without the move, leaving this function
  // would close the server and browser that the caller is about to use.
  const owned = stack.move()
  return {
    page,
    requests,
    repository,
    remote,
    sessionId,
    worktreePath,
    taskId: task.id,
    showTask: () => page.goto(`${server.origin}/#/task-detail/${task.id}`),
    screenshot: (name: string) => page.screenshot({ path: join('.cache/screenshots', `changes-${name}.png`) }),
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}

test('what an agent changed is discussed, mended, committed, brought up to date and pushed, all from the review', async () => {
  await using opened = await openTask({
    'src/cart.ts': linesOf('item').join(''),
    'README.md': '# Shop\n',
    'long.txt': longText('old'),
  })
  const { page, requests, repository, remote, worktreePath, sessionId, taskId, screenshot } = opened
  const git = (...args: string[]) => repository.git('-C', worktreePath, ...args)
  const cart = () => readFileSync(join(worktreePath, 'src/cart.ts'), 'utf8').split('\n')
  await requests.agent.sendPrompt(
    sessionId,
    promptOf({ do: 'edit', path: 'src/cart.ts', text: linesOf('item').with(30, 'export const total = 42\n').join('') }),
  )
  // The file on disk is what tells that the agent is done, before the page is opened.
  await expect.poll(() => cart()[30]).toBe('export const total = 42')

  await opened.showTask()
  await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
  await page.locator('[data-item-path="src/cart.ts"]').waitFor()
  // The shortcut is pressed from within the prompt, so it must work while a text field has the
  // focus and lead from there into the list of files.
  await page.getByRole('textbox', { name: 'Prompt' }).focus()
  await page.keyboard.press('Control+2')
  await page.locator('[data-changed-files] :focus').waitFor()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  const review = page.getByRole('dialog')
  // A locator is looked up anew at each use, so this one goes on finding the line after it has
  // been drawn again or edited.
  const changed = review.locator('[data-line]', { hasText: 'total' })
  await changed.waitFor()
  await screenshot('opened')
  // Where the system has the say over colours, signs tell added lines from removed ones.
  await page.emulateMedia({ forcedColors: 'active' })
  const signs = await review
    .locator('[data-column-number][data-line-type^="change-"]')
    .evaluateAll((cells) => cells.map((cell) => getComputedStyle(cell, '::before').content))
  // A computed content value comes with its quotes. The removed line stands before the added one.
  expect(signs).toEqual(['"−"', '"+"'])
  await page.emulateMedia({ forcedColors: 'none' })

  const draftOn = (line: number) =>
    page.locator('[data-review-draft]').getByRole('textbox', { name: `Comment on line ${line}` })
  // A key also leads back to a comment that was begun with the pointer.
  await review.locator('[data-line="33"]').hover()
  await review.locator('[data-utility-button]').click()
  await draftOn(33).fill('Later')
  await page.keyboard.press('Escape')
  await page.keyboard.press('c')
  await draftOn(33).and(page.locator(':focus')).waitFor()
  // A draft with text outlives Escape, as was just seen, so it is emptied before it is closed.
  await draftOn(33).fill('')
  await page.keyboard.press('Escape')
  await page.keyboard.press('F7')
  const { x, y } = (await review.locator('[data-line="33"]').boundingBox())!
  await page.mouse.click(x - 20, y + 5)
  await page.keyboard.press('c')
  await draftOn(33).waitFor()
  await page.keyboard.press('Escape')
  // By the keys alone: to the change, a line further and back, and a comment on it.
  await page.keyboard.press('F7')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('c')
  await draftOn(32).waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('c')
  await draftOn(31).waitFor()
  await page.keyboard.type('Why this number?')
  await page.keyboard.press('Control+Shift+Enter')
  const thread = review.locator('[data-review-comment]')
  await thread.getByText('Why this number?').waitFor()
  const [comment] = await requests.app.listReviewItems(taskId)
  // The agent's tool takes the id with a prefix, while the stored item has the bare one.
  const reply = { commentId: `comment:${comment!.id}`, body: 'It is the sum.', resolve: false }
  await requests.agent.sendPrompt(sessionId, promptOf({ do: 'call', tool: 'review_comment_reply', args: reply }))
  await thread.getByText('It is the sum.').waitFor()
  await screenshot('answered')

  // Changes of which nobody told, as on a network folder, are read when the person asks for it.
  const isReadAgain = page.waitForRequest(/\/git\/diff-files/)
  await review.getByRole('button', { name: 'Refresh' }).click()
  await isReadAgain

  // An edit begins at the line that the keys have led to, and for a removed one at what stands there now.
  await review.getByRole('group', { name: 'Changes in cart' }).focus()
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Control+e')
  const isTyping = () =>
    page.evaluate(() => {
      let focused = document.activeElement
      // The document names just the outermost host as its active element. The loop goes down
      // through open shadow roots to the element that really has the focus.
      while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
      return focused instanceof HTMLElement && focused.isContentEditable
    })
  await expect.poll(isTyping, { timeout: 60_000 }).toBe(true)
  await page.keyboard.press('End')
  await page.keyboard.type(' + 1')
  await review.getByText('Unsaved', { exact: true }).first().waitFor()
  await page.keyboard.press('Escape')
  // Escape ends the typing but not the edit: the same keys lead back into it, and it is saved
  // further down.
  expect(await isTyping()).toBe(false)
  await page.keyboard.press('Control+e')
  await expect.poll(isTyping).toBe(true)
  // Its lines are others than those on disk.
  await page.keyboard.press('Control+Shift+C')
  await page.getByText('Save or discard your edit to comment').first().waitFor()
  await review.getByRole('button', { name: 'Save', exact: true }).click()
  await expect.poll(() => cart()[30]).toBe('export const total = 42 + 1')

  writeFileSync(join(worktreePath, 'notes.md'), '# Notes\n\nThe total is a *sum*.\n')
  await review.locator('[data-item-path="notes.md"]').waitFor()
  // Whoever stays for an unsaved edit isn't led away from it once the agent goes on.
  await changed.click()
  await expect.poll(isTyping, { timeout: 60_000 }).toBe(true)
  await page.keyboard.type('0')
  await review.getByText('Unsaved', { exact: true }).first().waitFor()
  await page.keyboard.press('F7')
  // Leaving the file with an unsaved edit brings up a question, and Cancel must leave the edit as
  // it was.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click()
  await changed.click()
  await expect.poll(isTyping).toBe(true)
  const draft = join(worktreePath, 'draft.md')
  // A new file makes the list change while the cursor is in the edit. Seeing its row first makes
  // sure that the list has really been updated when the focus is checked.
  writeFileSync(draft, '')
  await review.locator('[data-item-path="draft.md"]').waitFor()
  expect(await isTyping()).toBe(true)
  // It is taken away again so that exactly two changed files are left for the staging below.
  rmSync(draft)
  await review.locator('[data-item-path="draft.md"]').waitFor({ state: 'detached' })
  await review.getByRole('button', { name: 'Discard', exact: true }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Discard edit' }).click()
  await review.getByText('Unsaved', { exact: true }).first().waitFor({ state: 'detached' })
  // Git compares no file that it doesn't know yet, and all of it is new.
  await review.locator('[data-item-path="src/cart.ts"]').click()
  await page.keyboard.press('Control+Shift+A')
  await review.getByText('Notes').first().waitFor()
  await page.keyboard.press('F7')
  await page.getByText('Change 1 of 1 in cart.ts').waitFor()
  await page.keyboard.press('F7')
  // F7 goes on into the next file once the current one has no further change.
  await page.getByText('Change 1 of 1 in notes.md').waitFor()
  // The same keys begin an edit and end it, and no other file's.
  await page.keyboard.press('Control+e')
  await expect.poll(isTyping, { timeout: 60_000 }).toBe(true)
  await page.keyboard.press('Control+e')
  await expect.poll(isTyping).toBe(false)
  await review.getByRole('checkbox', { name: 'Stage all changes' }).click()
  await review.getByText('2 of 2 staged').waitFor()
  // The discarded edit left no trace, and the saved one is staged together with the new file.
  expect(await git('status', '--porcelain')).toBe('A  notes.md\nM  src/cart.ts')
  await review.getByRole('button', { name: 'Commit…' }).click()
  const message = review.getByLabel('Commit message')
  await message.fill('Count the total')
  await message.press('Control+Enter')
  await message.waitFor({ state: 'detached' })
  expect(await git('log', '-1', '--format=%s')).toBe('Count the total')
  await screenshot('committed')
  // The conversation beneath has ended its turn, and nobody has seen that yet.
  const { state } = (await requests.agent.listSessions()).find(({ id }) => id === sessionId)!
  expect(state).toBe('unread')

  // The only commit of a clean branch is all its changes.
  await git('commit', '--quiet', '--allow-empty', '--message', 'Nothing more')
  await review.getByText('Nothing more').waitFor()
  // A commit's file is read whole, down to its last line.
  await review.locator('[data-line-row]', { hasText: 'Count the total' }).click()
  await review.locator('[data-item-path="src/cart.ts"]').click()
  const showView = (name: string) => review.getByRole('toolbar').getByText(name, { exact: true }).click()
  await showView('File')
  await review.getByText('As of').waitFor()
  await review.locator('[data-line="3"]').hover()
  await page.mouse.wheel(0, 5000)
  const lastLineTop = async () => (await review.locator('[data-line="60"]').boundingBox())?.y
  await expect.poll(lastLineTop).toBeLessThan(800)
  // Its keys work from the list, too, and Escape closes only what is innermost.
  await review.locator('[data-item-path="src/cart.ts"]').click()
  await page.keyboard.press('Control+f')
  const search = review.getByPlaceholder('Find')
  await search.fill('item5')
  await page.keyboard.press('Escape')
  // The search has closed and the review hasn't: the next key still works in it.
  await search.waitFor({ state: 'detached' })
  await page.keyboard.press('F7')
  const onChange = review.getByRole('textbox', { name: 'Comment on line 31' })
  const comments = async () => {
    // The keys are pressed again at each poll, since the first press may come before the view can
    // act on it. However often that happens, there must be one field.
    await page.keyboard.press('Control+Shift+C')
    return onChange.count()
  }
  await expect.poll(comments).toBe(1)
  // It is typed key by key because the words contain a "c", which outside a field would begin a
  // comment.
  await onChange.pressSequentially('Since when?')
  expect(await onChange.inputValue()).toBe('Since when?')
  await onChange.fill('')
  await onChange.press('Escape')
  await onChange.waitFor({ state: 'detached' })
  await review.locator('[data-item-path="notes.md"]').click()
  await review.getByRole('heading', { name: 'Notes' }).waitFor()
  await screenshot('committed-document')
  await showView('Changes')
  await review.getByText('All changes', { exact: true }).first().click()

  // What is typed into a file whose changes are too many to be drawn stays in the one view that has it.
  writeFileSync(join(worktreePath, 'long.txt'), longText('new'))
  await review.locator('[data-item-path="long.txt"]').click()
  await review.getByText('Too large to compare here').waitFor()
  await showView('File')
  await review.locator('[data-line]', { hasText: 'new line 2 ' }).first().click()
  await expect.poll(isTyping, { timeout: 60_000 }).toBe(true)
  await page.keyboard.press('End')
  await page.keyboard.type('of mine')
  await review.getByText('Unsaved', { exact: true }).first().waitFor()
  await showView('Changes')
  await page.getByText('Unable to show your unsaved edit in Changes view').waitFor()
  await review.getByText('new line 2 of mine').waitFor()
  await expect.poll(isTyping, { timeout: 60_000 }).toBe(true)
  await page.keyboard.press('Control+s')
  await expect.poll(() => readFileSync(join(worktreePath, 'long.txt'), 'utf8')).toContain('new line 2 of mine')
  // The tree must be clean again before the branch is brought up to date.
  await git('checkout', '--', 'long.txt')
  await review.locator('[data-item-path="long.txt"]').waitFor({ state: 'detached' })

  // A notice stays while the pointer is on it.
  await page.mouse.move(0, 0)
  await review.getByRole('button', { name: 'Close', exact: true }).click()
  await review.waitFor({ state: 'detached' })
  await git('push', '--quiet', '--set-upstream', 'origin', 'cart')
  // This commit is what both the branch and its remote must return to after the undo.
  const pushed = await git('rev-parse', 'HEAD')
  // Main gets one commit that the branch lacks and has it pushed, hence "1 commit behind".
  await repository.commit({ 'README.md': '# Another shop\n' }, 'Main moves')
  await repository.git('push', '--quiet', 'origin', 'main')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  // The remote repository is asked directly, so a stale tracking branch in the worktree can't pass
  // for a push.
  const onRemote = () => repository.git('-C', remote, 'rev-parse', 'cart')
  await page.getByRole('region', { name: 'Branch status' }).getByText('1 commit behind').waitFor()
  await press('Update')
  await page.getByRole('checkbox', { name: 'Push once it is applied' }).check()
  await press('Prepare update')
  await press('Apply and push')
  await page.getByText('It is pushed.').waitFor()
  // The branch has main's new text, and the remote has the very commit that the worktree is on.
  expect([await git('show', 'HEAD:README.md'), await onRemote()]).toEqual([
    '# Another shop',
    await git('rev-parse', 'HEAD'),
  ])
  await page.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Undo update and push' }).click()
  // The remote is awaited first, then the local branch is compared: undoing takes back both the
  // update and its push.
  await expect.poll(onRemote, { timeout: 120_000 }).toBe(pushed)
  expect(await git('rev-parse', 'HEAD')).toBe(pushed)
}, 900_000)

test('a review stands still while an agent writes, and a copy from it has the bytes of the file', async () => {
  // Numbers from 10 to 33 all have two digits, so sorting by name gives the same order as sorting
  // by number.
  const names = Array.from({ length: 24 }, (_, index) => `src/file-${index + 10}.ts`)
  // Mixed line endings: such a file is only read.
  const long = Array.from({ length: 5000 }, (_, line) => `line ${line}${line % 7 === 0 ? '\r' : ''}\n`)
  await using opened = await openTask({
    'long/mixed.txt': long.join(''),
    'README.md': '# Shop\n',
    ...Object.fromEntries(names.map((name) => [name, linesOf('value').join('')])),
  })
  const { page, requests, taskId, worktreePath, screenshot } = opened
  const write = (name: string, lines: readonly string[]) => writeFileSync(join(worktreePath, name), lines.join(''))
  const changed = (index: number) =>
    linesOf('value').with(5, `export const early = ${index}\n`).with(50, `export const late = ${index}\n`)
  write('long/mixed.txt', long.with(3000, 'changed 😀\r\n'))
  for (const [index, name] of names.entries()) write(name, changed(index))

  await opened.showTask()
  await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
  await page.locator('[data-item-path="long/mixed.txt"]').click()
  const review = page.getByRole('dialog')
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await review.locator('[data-line]', { hasText: 'changed 😀' }).click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // Just a part of 5,000 lines is in sight, yet the copy must hold all of them, with the carriage
  // return on each seventh line and the emoji intact.
  await expect.poll(copied, { timeout: 60_000 }).toBe(readFileSync(join(worktreePath, 'long/mixed.txt'), 'utf8'))

  // Among many files, one of them folded, and with half a comment.
  await page.keyboard.press('Control+Shift+A')
  await review.getByRole('button', { name: 'Collapse src/file-10.ts' }).click()
  const line = (text: string) => review.locator('[data-line]', { hasText: text })
  await page.mouse.move(900, 500)
  // "late = 9" stands in file-19 alone. Scrolling goes in small steps because files further down
  // may not be drawn yet.
  for (let step = 0; step < 60 && !(await line('late = 9').isVisible()); step++) {
    await page.mouse.wheel(0, 300)
    await page.waitForTimeout(100)
  }
  // While the code is scrolled, nothing follows the pointer.
  await vi.waitFor(
    async () => {
      // Each try hovers at a slightly different place, so the pointer really moves and the button
      // can appear. The short limit on the click leaves time for further tries.
      await line('late = 9').hover({ position: { x: 60 + Math.random() * 9, y: 5 } })
      await review.getByRole('button', { name: 'Comment on this line' }).click({ timeout: 1000 })
    },
    { timeout: 60_000 },
  )
  const draft = review.locator('[data-review-draft]').getByRole('textbox')
  await draft.fill('Half a sen')
  await screenshot('half-written')

  // A line that is drawn anew right then has no place.
  const top = () => vi.waitFor(async () => (await line('late = 9').boundingBox())!.y)
  // The line under the comment is the fixed point: its height in the window is compared after
  // every write.
  const before = await top()
  const drift: number[] = []
  for (let count = 0; count < 30; count++) {
    // As 7 and 24 have no common factor, the first 24 rounds reach each file once, in jumps: 0, 7,
    // 14, 21, 4 and so on. Files above and below the draft thus change in turn.
    const index = (count * 7) % names.length
    write(names[index]!, [...changed(index), ...Array.from({ length: count + 1 }, (_, at) => `// note ${at}\n`)])
    await page.waitForTimeout(200)
    drift.push(Math.abs((await top()) - before))
  }
  // The last round adds 30 notes to a file that already has two added lines. Seeing +32 means that
  // the page has caught up with the writing.
  await expect.poll(() => review.getByText('+32').count(), { timeout: 60_000 }).toBeGreaterThan(0)
  // One pixel is allowed for rounding, both during the writes and after the last of them.
  expect(Math.max(...drift, Math.abs((await top()) - before))).toBeLessThanOrEqual(1)
  expect(await draft.inputValue()).toBe('Half a sen')
  await page.mouse.wheel(0, -100_000)
  // The file that was folded at the start is still folded after all the updates.
  await review.getByRole('button', { name: 'Expand src/file-10.ts' }).waitFor()
  // Each line is counted once, whether its file is in sight, was so before, or is still to be read.
  await page.keyboard.press('Control+f')
  await review.getByPlaceholder('Find').fill('const early')
  await review.getByText(`of ${names.length}`, { exact: false }).waitFor()
  await page.keyboard.press('Escape')

  // Comments lead to where their lines are by now, and to files without changes; those on files that are gone open in
  // their list.
  const [worktree] = (await requests.app.listTaskResources(taskId)).filter(({ kind }) => kind === 'worktree')
  const comments = {
    moved: { path: names[9]!, quoted: ['export const value40 = 40'] },
    plain: { path: 'README.md', quoted: ['# Shop'] },
    gone: { path: 'gone.md', quoted: ['# Shop'] },
  }
  const outside = join(worktreePath, '..', 'outside.txt')
  writeFileSync(outside, 'Far from here\n')
  const elsewhere = { outside: { path: outside, quoted: ['Far from here'], homeKey: 'elsewhere', root: null } }
  // The place is spread after the defaults, so the outside one replaces homeKey and root, while
  // the others keep those of the worktree.
  for (const [id, place] of Object.entries({ ...comments, ...elsewhere })) {
    await requests.app.createReviewItem({
      homeKey: worktree!.id,
      root: worktreePath,
      ...place,
      id,
      taskId,
      kind: 'comment',
      worktreeId: '',
      side: 'additions',
      startLine: 1,
      endLine: 1,
      scope: 'working',
      body: `On the ${id} one`,
      originSessionId: null,
    })
  }
  await review.getByRole('radio', { name: /comment/i }).click()
  for (const id of Object.keys(comments)) {
    await review.locator(`[data-comment-row="${id}"]`).click()
    await review.locator(`[data-review-comment="${id}"]`).getByText(`On the ${id} one`).waitFor()
  }
  await review.locator('[data-comment-row="moved"]').click()
  const selected = () =>
    page.evaluate(() => {
      // The selection is painted as a CSS highlight and isn't the document's own. A highlight may
      // hold static ranges, which can't give their text, so the ends are copied into a live one.
      // Without a highlight the result is empty and the poll goes on.
      const [marked] = CSS.highlights.get('orvane-code-selection') ?? []
      const range = new Range()
      if (marked) range.setStart(marked.startContainer, marked.startOffset)
      if (marked) range.setEnd(marked.endContainer, marked.endOffset)
      return range.toString()
    })
  await expect.poll(selected, { timeout: 60_000 }).toBe(comments.moved.quoted[0])
  // This comment belongs to no file of the worktree, so it is unfolded in the list and its file
  // opened from there.
  await review.locator('[data-comment-row="outside"]').press('ArrowRight')
  await review.locator('[data-review-comment="outside"]').getByRole('button', { name: 'Line 1' }).click()
  await page.getByText('Far from here').last().waitFor()
  await screenshot('outside')
  await page.keyboard.press('Escape')
  // Escape has closed the outside file alone, and the review beneath is still there.
  await expect.poll(() => review.count()).toBe(1)

  await page.setViewportSize({ width: 390, height: 800 })
  await review.getByRole('button', { name: 'Close', exact: true }).click()
  await review.waitFor({ state: 'detached' })
}, 600_000)

// With --all nothing uncommitted is left. With the path alone, docs/cart.md stays changed, so the
// review goes on having something to show beside the commit.
test.each([
  { name: 'all changes', committed: '--all' },
  { name: 'its lines alone', committed: 'src/cart.ts' },
])(
  'a comment is written on where it was when an agent commits $name, and renames the file while it is edited',
  async ({ committed }) => {
    await using opened = await openTask({ 'docs/cart.md': '# Cart\n', 'src/cart.ts': linesOf('item').join('') })
    const { page, repository, worktreePath } = opened
    writeFileSync(join(worktreePath, 'docs/cart.md'), '# The cart\n')
    writeFileSync(join(worktreePath, 'src/cart.ts'), linesOf('item').with(30, 'export const total = 42\n').join(''))
    await opened.showTask()
    await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
    await page.locator('[data-item-path="src/cart.ts"]').click()
    const review = page.getByRole('dialog')
    await review.locator('[data-line]', { hasText: 'total' }).waitFor()
    await page.keyboard.press('F7')
    await page.keyboard.press('c')
    const draft = review.getByRole('textbox', { name: 'Comment on line 31' })
    await draft.waitFor()
    // The handle is bound to this very element, whereas a locator would find its successor too.
    // That is how the page can tell the old field from a new one.
    const field = await draft.elementHandle()
    const isInNewField = () =>
      page.evaluate((before) => {
        const focused = document.activeElement
        // With nothing focused, or the focus outside a draft, the last part is undefined or null,
        // and the loose comparison turns both into false.
        return focused !== before && focused?.closest('[data-review-draft]') != null
      }, field)
    let words = 'Why'
    await page.keyboard.type(words)
    // It isn't awaited yet, so that the typing below falls into the time in which Git commits and
    // the page redraws.
    const commit = repository.git('-C', worktreePath, 'commit', '--message', 'Count the total', committed)
    // No letter is lost while the lines are drawn anew.
    while (!(await isInNewField())) {
      // Letters go on until a new field has the focus, so the text becomes "Why", "Whyy" and so
      // on. The same letters are collected in words, which is later compared with the field.
      await page.keyboard.type('y')
      words += 'y'
    }
    await commit
    await page.keyboard.type(' this number?')
    words += ' this number?'
    await review.getByText('Count the total').waitFor()
    await review.getByText('2 of 2').waitFor()

    // The click begins an edit in the same file that the draft is on, so both must now follow its
    // renames.
    await review.locator('[data-line]', { hasText: 'item32' }).click()
    await review.getByRole('textbox', { name: 'src/cart.ts' }).waitFor()
    await page.keyboard.type('// Mine ')
    await review.getByText('Unsaved').first().waitFor()
    const rename = async (from: string, to: string) => {
      await repository.git('-C', worktreePath, 'mv', `src/${from}.ts`, `src/${to}.ts`)
      // Waiting for the new name makes the page see each rename by itself instead of two as one.
      await review.locator(`[data-item-path="src/${to}.ts"]`).waitFor()
    }
    await rename('cart', 'basket')
    await rename('basket', 'bag')
    // After two renames the committed name is still given as the origin, not the one in between.
    await review.getByText('← src/cart.ts').waitFor()
    expect(await draft.inputValue()).toBe(words)
    await draft.press('ControlOrMeta+Enter')
    await review.locator('[data-review-comment]', { hasText: words }).waitFor()
    // Once more after sending: the stored comment has to follow a rename as its draft did.
    await rename('bag', 'box')
    await review.locator('[data-review-comment]', { hasText: words }).waitFor()
    await review.getByRole('button', { name: 'Keep editing' }).click()
    // The unsaved text was typed into src/cart.ts and is offered again under the third new name.
    await review.locator('[data-line]', { hasText: '// Mine' }).waitFor()
  },
  600_000,
)

test('a comment that is written among all changes stays open when an agent commits and lands its file', async () => {
  await using opened = await openTask({ 'docs/cart.md': '# Cart\n', 'src/cart.ts': linesOf('item').join('') })
  const { page, repository, worktreePath } = opened
  writeFileSync(join(worktreePath, 'docs/cart.md'), '# The cart\n')
  writeFileSync(join(worktreePath, 'src/cart.ts'), linesOf('item').with(30, 'export const total = 42\n').join(''))
  await opened.showTask()
  await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
  await page.locator('[data-item-path="docs/cart.md"]').click()
  const review = page.getByRole('dialog')
  await review.getByRole('button', { name: 'Show all changes' }).click()
  await review.locator('[data-line]', { hasText: 'total' }).waitFor()
  await page.keyboard.press('F7')
  await page.keyboard.press('F7')
  await page.keyboard.press('c')
  const field = review.locator('[data-review-draft]').getByRole('textbox', { name: 'Comment on line 31' })
  await field.waitFor()
  await page.keyboard.type('Why')
  await repository.git('-C', worktreePath, 'commit', '--message', 'Count the total', 'src/cart.ts')
  // Main now contains the commit, so src/cart.ts no longer differs from it and would drop out of
  // the review if no draft were open there. docs/cart.md is still uncommitted.
  await repository.git('-C', worktreePath, 'push', 'origin', 'HEAD:main')
  await review.getByText('Unchanged in this scope').waitFor()
  // The following words go to whatever has the focus, so it must still be this field.
  await field.and(page.locator(':focus')).waitFor()
  await page.keyboard.type(' this number?')
  expect(await field.inputValue()).toBe('Why this number?')

  // The others are there again once it is sent.
  await field.press('ControlOrMeta+Enter')
  await review.locator('[data-line]', { hasText: 'The cart' }).waitFor()
}, 600_000)

test('a comment leads to its own line after a reload, although an agent has put others above it and renamed the file', async () => {
  const twins = ['first', 'second'].flatMap((name) => [`export function ${name}() {\n`, '  return null\n', '}\n'])
  await using opened = await openTask({ 'src/cart.ts': twins.join(''), 'src/old.ts': twins.join('') })
  const { page, requests, repository, worktreePath, taskId } = opened
  const [worktree] = (await requests.app.listTaskResources(taskId)).filter(({ kind }) => kind === 'worktree')
  const inWorktree = (...args: string[]) => repository.git('-C', worktreePath, ...args)
  const twin = {
    id: 'twin',
    taskId,
    kind: 'comment',
    homeKey: worktree!.id,
    worktreeId: '',
    root: worktreePath,
    path: 'src/cart.ts',
    side: 'additions',
    startLine: 5,
    endLine: 5,
    quoted: ['  return null'],
    scope: 'working',
    body: 'Why nothing?',
    originSessionId: null,
  } as const
  await requests.app.createReviewItem(twin)
  const removed = {
    ...twin,
    path: 'src/old.ts',
    side: 'deletions',
    baseRevision: await inWorktree('rev-parse', 'HEAD'),
  }
  // The side is given again because the object above has widened it to any string.
  await requests.app.createReviewItem({ ...removed, id: 'removed', side: 'deletions' })
  await opened.showTask()
  await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
  await page.getByRole('radio', { name: /comment/i }).click()
  // The comment has been shown once before the files change, and the reload comes after that.
  await page.locator('[data-comment-row="twin"]').waitFor()

  writeFileSync(join(worktreePath, 'src/old.ts'), ['// one\n', '// two\n', '// three\n', ...twins].join(''))
  await inWorktree('commit', '--all', '--message', 'Explain')
  writeFileSync(join(worktreePath, 'src/old.ts'), '// one\n')
  await inWorktree('mv', 'src/cart.ts', 'src/basket.ts')
  writeFileSync(join(worktreePath, 'src/basket.ts'), ['// one\n', '// two\n', '// three\n', ...twins].join(''))
  await page.reload()
  await page.getByRole('radio', { name: /comment/i }).click()
  await page.locator('[data-comment-row="twin"]').click()
  const comment = page.getByRole('dialog').locator('[data-review-comment="twin"]')
  await comment.getByRole('button', { name: 'Line 8' }).waitFor()
  await page.screenshot({ path: join('.cache/screenshots', 'changes-moved-comment.png') })
  // The new place is stored, not just displayed. The empty object accepts the second comment as it
  // is but still requires that there are two.
  expect(await requests.app.listReviewItems(taskId)).toMatchObject([{ path: 'src/basket.ts', startLine: 8 }, {}])
  const review = page.getByRole('dialog')
  await review.locator('[data-item-path="src/old.ts"]').click()
  await review.getByRole('toolbar').getByText('Changes', { exact: true }).click()
  await review.locator('[data-review-comment="removed"]').getByRole('button', { name: 'Line 8' }).waitFor()
  await page.screenshot({ path: join('.cache/screenshots', 'changes-removed-comment.png') })
}, 600_000)

test('what was being written about a new file, and into it, is there after a reload, though an agent has renamed the file', async () => {
  const twins = ['first', 'second'].flatMap((name) => [`export function ${name}() {\n`, '  return null\n', '}\n'])
  await using opened = await openTask({ 'notes.md': 'Notes\n' })
  const { page, worktreePath } = opened
  writeFileSync(join(worktreePath, 'cart.ts'), twins.join(''))
  const showFile = async (name: string) => {
    await opened.showTask()
    await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
    await page.locator(`[data-item-path="${name}"]`).click()
  }
  await showFile('cart.ts')
  const review = page.getByRole('dialog')
  await review.locator('[data-line]', { hasText: 'return null' }).first().waitFor()
  await page.keyboard.press('F7')
  await page.keyboard.press('c')
  // A new file is one change from its first line to its last, so a comment on that change covers
  // all six lines.
  await review.getByRole('textbox', { name: 'Comment on lines 1 to 6' }).waitFor()
  await page.keyboard.type('Why nothing?')
  // The draft stays open while an edit is begun in the same file, so both are unsent when the page
  // is left.
  await review.locator('[data-line]', { hasText: 'function first' }).click()
  await review.getByRole('textbox', { name: 'cart.ts' }).waitFor()
  await page.keyboard.type('// Mine ')
  await review.getByText('Unsaved').first().waitFor()

  // A page with unsaved text may ask before it is left, and an unanswered question would hold up
  // the navigation.
  page.on('dialog', (dialog) => void dialog.accept())
  await page.goto('about:blank')
  // The page is gone at this moment and can't watch the rename. Git doesn't know the file either,
  // so no history links the two names.
  renameSync(join(worktreePath, 'cart.ts'), join(worktreePath, 'basket.ts'))
  writeFileSync(join(worktreePath, 'basket.ts'), ['// one\n', '// two\n', '// three\n', ...twins].join(''))
  await showFile('basket.ts')
  const draft = review.getByRole('textbox', { name: 'Comment on lines 4 to 9' })
  await expect.poll(() => draft.inputValue()).toBe('Why nothing?')
  await page.screenshot({ path: join('.cache/screenshots', 'changes-renamed-draft.png') })
  await review.getByRole('button', { name: 'Keep editing' }).click()
  await review.locator('[data-line]', { hasText: '// Mine' }).waitFor()
}, 600_000)
