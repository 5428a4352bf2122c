import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

const linesOf = (name: string) => Array.from({ length: 60 }, (_, line) => `export const ${name}${line} = ${line}\n`)

/** A server with a task in one worktree, and a page that can show its changes. */
async function openTask(files: Record<string, string>) {
  await using stack = new AsyncDisposableStack()
  const repository = stack.use(await createRepository(files))
  const remote = await repository.addRemote()
  const scripted = stack.use(scriptedAgent({}))
  const server = stack.use(await startServer())
  const browser = stack.use(await startBrowser())
  const page = await browser.signIn(server)
  page.setDefaultTimeout(120_000)
  await page.setViewportSize({ width: 1360, height: 860 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const requests = pageClient(server.origin, token!)
  const { app } = requests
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
  await using opened = await openTask({ 'src/cart.ts': linesOf('item').join(''), 'README.md': '# Shop\n' })
  const { page, requests, repository, remote, worktreePath, sessionId, taskId, screenshot } = opened
  const git = (...args: string[]) => repository.git('-C', worktreePath, ...args)
  const cart = () => readFileSync(join(worktreePath, 'src/cart.ts'), 'utf8').split('\n')
  await requests.agent.sendPrompt(
    sessionId,
    promptOf({ do: 'edit', path: 'src/cart.ts', text: linesOf('item').with(30, 'export const total = 42\n').join('') }),
  )
  await expect.poll(() => cart()[30]).toBe('export const total = 42')

  await opened.showTask()
  await page.locator('[data-rail-row]').getByRole('button', { name: 'cart', exact: true }).click()
  await page.locator('[data-item-path="src/cart.ts"]').click()
  const review = page.getByRole('dialog')
  const changed = review.locator('[data-line]', { hasText: 'total' })
  await changed.waitFor()
  await screenshot('opened')

  // By the keys alone: to the change, and a comment on it.
  await page.keyboard.press('F7')
  await page.keyboard.press('c')
  await page.locator('[data-review-draft]').getByRole('textbox', { name: 'Comment on line 31' }).waitFor()
  await page.keyboard.type('Why this number?')
  await page.keyboard.press('Control+Shift+Enter')
  const thread = review.locator('[data-review-comment]')
  await thread.getByText('Why this number?').waitFor()
  const [comment] = await requests.app.listReviewItems(taskId)
  const reply = { commentId: `comment:${comment!.id}`, body: 'It is the sum.', resolve: false }
  await requests.agent.sendPrompt(sessionId, promptOf({ do: 'call', tool: 'review_comment_reply', args: reply }))
  await thread.getByText('It is the sum.').waitFor()
  await screenshot('answered')

  await changed.click()
  const isTyping = () =>
    page.evaluate(() => {
      let focused = document.activeElement
      while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
      return focused instanceof HTMLElement && focused.isContentEditable
    })
  await expect.poll(isTyping, { timeout: 60_000 }).toBe(true)
  await page.keyboard.press('End')
  await page.keyboard.type(' + 1')
  await review.getByText('Unsaved · cart.ts').waitFor()
  // Its lines are others than those on disk.
  await page.keyboard.press('Control+Shift+C')
  await page.getByText('Save or discard your edit to comment').first().waitFor()
  await review.getByRole('button', { name: 'Save', exact: true }).click()
  await expect.poll(() => cart()[30]).toBe('export const total = 42 + 1')

  await review.getByRole('checkbox', { name: 'Stage all changes' }).click()
  await review.getByText('1 of 1 staged').waitFor()
  expect(await git('status', '--porcelain')).toBe('M  src/cart.ts')
  await review.getByRole('button', { name: 'Commit…' }).click()
  const message = review.getByLabel('Commit message')
  await message.fill('Count the total')
  await message.press('Control+Enter')
  await message.waitFor({ state: 'detached' })
  expect(await git('log', '-1', '--format=%s')).toBe('Count the total')
  await screenshot('committed')

  await page.keyboard.press('Escape')
  await review.waitFor({ state: 'detached' })
  await git('push', '--quiet', '--set-upstream', 'origin', 'cart')
  const pushed = await git('rev-parse', 'HEAD')
  await repository.commit({ 'README.md': '# Another shop\n' }, 'Main moves')
  await repository.git('push', '--quiet', 'origin', 'main')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const onRemote = () => repository.git('-C', remote, 'rev-parse', 'cart')
  await page.getByRole('region', { name: 'Branch status' }).getByText('1 commit behind').waitFor()
  await press('Update')
  await page.getByRole('checkbox', { name: 'Push once it is applied' }).check()
  await press('Prepare update')
  await press('Apply and push')
  await page.getByText('It is pushed.').waitFor()
  expect([await git('show', 'HEAD:README.md'), await onRemote()]).toEqual([
    '# Another shop',
    await git('rev-parse', 'HEAD'),
  ])
  await page.getByRole('button', { name: 'More actions' }).click()
  await page.getByRole('menuitem', { name: 'Undo update and push' }).click()
  await expect.poll(onRemote, { timeout: 120_000 }).toBe(pushed)
  expect(await git('rev-parse', 'HEAD')).toBe(pushed)
}, 600_000)
