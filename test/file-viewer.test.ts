/*
 * Follows one file through the viewer while a person and an agent both change it. The test plays
 * the agent's part by writing straight to the worktree, and compares the whole file after each
 * save. Edits to different lines must both survive; edits to the same line must leave the disk as
 * it is and keep the typed text on the page. The steps share one file and one open editor, so each
 * starts from the text the previous one left.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

/**
 * Line numbers count from 1, also in the changes given to textOf: key 30 replaces lines[29].
 * Comparing its full result also proves that the byte order mark, the CRLF breaks and the missing
 * last break survive a save.
 */
const lines = Array.from({ length: 40 }, (_, index) => `line ${index + 1}`)
/** The file's text as Windows writes it, and without a last line break. */
const textOf = (changes: Readonly<Record<number, string>>) =>
  `\uFEFF${lines.map((line, index) => changes[index + 1] ?? line).join('\r\n')}`

test('a file that an agent names opens at its line; what is typed there reaches the disk beside what the agent has written since, but never over it', async () => {
  using repository = await createRepository({ 'notes.txt': textOf({}) })
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  // Lets the client outside the page act with the session that the browser has signed in to.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // The id "a" given here is what the launch below refers to as "custom:a", so the setting has to
  // be stored first.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees } = await app.launchTask({
    taskName: 'Notes',
    prompt: 'say See `notes.txt:30` in [the notes](notes.txt:2) or [`My/notes.txt`](notes.txt:3)',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'notes' }],
  })
  // The task runs on a new branch in its own worktree, so edits land there and not in the
  // repository created above.
  const file = join(worktrees[0]!.worktreePath, 'notes.txt')
  const disk = () => readFileSync(file, 'utf8')
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/file-viewer-${name}.png` })

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByRole('button', { name: 'the notes', exact: true }).last().waitFor()
  await page.getByRole('button', { name: 'My/notes.txt', exact: true }).last().waitFor()
  await page.getByRole('button', { name: 'notes.txt:30', exact: true }).last().click()
  const viewer = page.getByRole('dialog', { name: 'notes.txt' })
  const line = (text: string) => viewer.locator('[data-line]', { hasText: text }).first()
  await line('line 30').waitFor()
  // Waits for the announcement to be in the document, not to be visible, as it is meant for screen
  // readers.
  await page.locator('[data-slot="announcer"]', { hasText: 'Line 30' }).waitFor({ state: 'attached' })
  await page.keyboard.press('Control+f')
  const search = viewer.getByPlaceholder('Find')
  await search.fill('line 3')
  // It closes the search, and not the file.
  await page.keyboard.press('Escape')
  await search.waitFor({ state: 'detached' })
  await line('line 30').click()
  // Expects the caret to be on the wanted line already and appends to its end. "Unsaved" must have
  // gone since the last save, or the final wait would be met by the old mark; hence the waits for
  // it to detach between the steps.
  const type = async (text: string) => {
    await viewer.locator('[contenteditable=true]:focus').waitFor()
    await page.keyboard.press('End')
    await page.keyboard.type(text)
    await viewer.getByText('Unsaved').waitFor()
  }
  await type(' of mine')
  await screenshot('edited')
  await viewer.getByRole('button', { name: 'Save', exact: true }).click()
  await expect.poll(disk).toBe(textOf({ 30: 'line 30 of mine' }))
  await viewer.getByText('Unsaved').waitFor({ state: 'detached' })
  await line('line 30').click()
  await type('!')
  await page.keyboard.press('Control+s')
  await expect.poll(disk).toBe(textOf({ 30: 'line 30 of mine!' }))

  await viewer.getByText('Unsaved').waitFor({ state: 'detached' })
  await type('?')
  writeFileSync(file, textOf({ 2: 'the agent', 30: 'line 30 of mine!' }))
  await page.keyboard.press('Control+s')
  await expect.poll(disk).toBe(textOf({ 2: 'the agent', 30: 'line 30 of mine!?' }))

  await viewer.getByText('Unsaved').waitFor({ state: 'detached' })
  await type(' And more')
  const written = textOf({ 30: 'the agent' })
  writeFileSync(file, written)
  await page.keyboard.press('Control+s')
  await page.getByText('This file changed on disk. Discard your edit to load the new version.').waitFor()
  await line('And more').waitFor()
  // The refused save has left the agent's text alone, while the line before showed that the typed
  // words are still in the editor.
  expect(disk()).toBe(written)

  // Whoever closes the file is asked, and finds the agent's text afterwards.
  await viewer.getByRole('button', { name: 'Close', exact: true }).click()
  await page.getByRole('alertdialog', { name: 'Save your edit?' }).getByRole('button', { name: 'Discard edit' }).click()
  await viewer.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'the notes', exact: true }).last().waitFor()
  await page.getByRole('button', { name: 'notes.txt:30', exact: true }).last().click()
  await line('the agent').waitFor()
  // Polled because the text may still be changing when the agent's line first appears. The
  // discarded words must not come back with the reopened file.
  await expect.poll(() => line('And more').count()).toBe(0)
  // Nothing is unsaved now, so the new text has to appear by itself, without a question.
  writeFileSync(file, textOf({ 30: 'line 30 by the agent' }))
  await line('line 30 by the agent').waitFor()
  await viewer.getByRole('button', { name: 'Show changes' }).waitFor()
  await screenshot('updated')

  // Nor does what was typed before a crash go over it.
  await line('line 30 by the agent').click()
  // Returns only once "Unsaved" is shown, so there is an edit to lose when the page crashes.
  await type(' and me')
  // A page that is opened before the browser has noticed the crash may never load.
  const crashed = page.waitForEvent('crash')
  // The navigation kills the page's renderer and may therefore reject, which is expected. The
  // crash event is what counts.
  await page.goto('chrome://crash').catch(() => {})
  await crashed
  const latest = textOf({ 3: 'the agent again' })
  writeFileSync(file, latest)
  // A new page in the same context shares its storage, so it is still signed in and can find what
  // the crashed page kept.
  const next = await page.context().newPage()
  await next.goto(`${server.origin}/#/task-detail/${task.id}`)
  await next.getByRole('button', { name: 'notes.txt:30', exact: true }).last().click()
  await next.getByRole('dialog').getByRole('button', { name: 'Keep editing' }).click()
  await next.locator('[data-line]', { hasText: 'line 30 by the agent and me' }).waitFor()
  await next.screenshot({ path: '.cache/screenshots/file-viewer-after-crash.png' })
  await next.keyboard.press('Control+s')
  await next.getByText('This file changed on disk. Discard your edit to load the new version.').waitFor()
  // Choosing to keep the edit brings the words back but gives them no right to overwrite. The disk
  // still holds the agent's latest text.
  expect(disk()).toBe(latest)
}, 600_000)
