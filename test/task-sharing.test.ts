/*
 * Shares a task by a link, imports it as a second task on the same server, then stops the sharing
 * and checks that the link no longer works. Local account and drafts services are started first,
 * because the server gets their addresses through its environment. The link travels inside a note
 * of the shared task, so that the page is seen to open the import dialog from a click on it. The
 * note is rewritten after the link was made, which lets the copy show what the link holds.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startAccountService } from './kit/account-service.ts'
import { startBrowser } from './kit/browser.ts'
import { startDraftsService } from './kit/drafts-service.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('a task is shared by a link, which makes another task of it until it is stopped', async () => {
  using accounts = await startAccountService()
  using drafts = await startDraftsService()
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  // `git remote add` merely writes the address into the configuration; nothing is fetched from it
  // here.
  await repository.git('remote', 'add', 'upstream', 'https://git.example/acme/app.git')
  using scripted = scriptedAgent({})
  await using server = await startServer({ env: { ORVANE_ACCOUNT_URL: accounts.url, ORVANE_DRAFTS_URL: drafts.url } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  // `addAccount` returns the token of the new account, and storing it is what makes the server act
  // as ada, a member of one organization.
  await app.setAccessToken(accounts.addAccount('ada', { organizations: [{ id: 'acme', name: 'Acme' }] }))
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task } = await app.launchTask({
    taskName: 'Cart',
    prompt: 'say It is the rounding',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const { id: noteId } = await app.addTaskContextItem(task.id, { title: 'Plan', content: 'Round once' })

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  // The prompt `say It is the rounding` contains the same words, so `exact` is needed to find the
  // agent's answer and not the prompt.
  await page.getByText('It is the rounding', { exact: true }).waitFor()
  const openSharing = async () => {
    await page.getByRole('button', { name: 'Actions of the task' }).click()
    await page.getByRole('menuitem', { name: 'Share task' }).click()
  }
  await openSharing()
  const sharing = page.getByRole('dialog', { name: 'Share task' })
  await sharing.getByRole('radio', { name: /Anyone with the link/ }).click()
  // Picks the conversation to go along with the link; the file read from the copy further down
  // depends on it.
  await sharing.getByRole('checkbox', { name: /It is the rounding/i }).click()
  await sharing.getByRole('button', { name: 'Create share link' }).click()
  const link = await sharing.getByRole('status').getByRole('textbox').inputValue()
  await sharing.getByRole('button', { name: 'Close' }).last().click()

  // The note has not been changed since it was made, so its version is still 1. The link must
  // exist by now, since this text carries it.
  await app.updateTaskContextItem(task.id, noteId, { content: `[Take it](${link})`, expectedVersion: 1 })
  await page.getByRole('button', { name: 'Plan' }).click()
  const follow = page.getByText('Take it')
  await follow.click()
  const importing = page.getByRole('dialog', { name: 'Import shared task' })
  await importing.getByRole('button', { name: 'Import task' }).click()
  // The import leads the page to the new task, so the address losing the old id marks the moment
  // when the copy can be looked up.
  await expect.poll(() => page.url()).not.toContain(task.id)
  // The server knows two tasks by now, so the one with another id is the copy.
  const copy = (await app.listTasks()).find(({ id }) => id !== task.id)!
  const { items } = await app.getTaskContext(copy.id)
  // The original note holds the link by now. `Round once` in the copy shows that the link gives
  // the task as it stood when it was shared.
  expect(items.flatMap((item) => (item.type === 'markdown' ? item.content : []))).toContain('Round once')
  // The conversation does not arrive as a session but as a file resource, in Markdown with a
  // heading for the speaker.
  const conversation = (await app.listTaskResources(copy.id)).find((held) => held.kind === 'file')
  expect(readFileSync(conversation!.path, 'utf8')).toContain('## Agent\n\nIt is the rounding')

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await openSharing()
  await sharing.getByRole('button', { name: 'Stop sharing' }).click()
  await sharing.getByText('No links yet').waitFor()
  await sharing.getByRole('button', { name: 'Close' }).last().click()
  // The same link as before, still in the note. The dialog opens again, but with an alert and an
  // import button that is marked as disabled.
  await follow.click()
  await importing.getByRole('alert').waitFor()
  await expect(importing.getByRole('button', { name: 'Import task' }).getAttribute('aria-disabled')).resolves.toBe(
    'true',
  )
}, 300_000)
