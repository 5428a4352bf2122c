/*
 * Runs one long browser scenario in which review comments on a changed file follow their lines
 * through rewrites of that file. A scripted agent works in a new worktree, and the test itself
 * writes the edits there, so each rewrite is a whole-file replacement that the open page has to
 * pick up. Stored items are read back through `app`, while the page shows what a person would see.
 * The steps build on each other: every later line number depends on the file content written just
 * before it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRepository } from './kit/repositories.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { openTerminalPages } from './kit/terminal-pages.ts'

const lines = Array.from({ length: 400 }, (_, at) => `export const value${at + 1} = ${at + 1}`)
const changed = lines.with(199, "export const value200 = 'two hundred'")

test('a comment stays with its lines while an agent writes, reaches the agent, and has its answer below it', async () => {
  await using pages = await openTerminalPages('code-page')
  const { app, agent } = pages.requests
  const reply = { commentId: 'comment:first', body: 'It is **two hundred** now.', resolve: false }
  // The scripted reply is keyed by the body of the first comment, so the two texts must stay
  // equal.
  using scripted = scriptedAgent({
    prompts: { 'Why a text?': [{ do: 'call', tool: 'review_comment_reply', args: reply }] },
  })
  using repository = await createRepository({ 'a.ts': `${lines.join('\n')}\n`, 'b.ts': 'one\n' })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const {
    task,
    worktrees,
    sessionId = '',
  } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Values',
    prompt: 'Mend the values',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'values' }],
  })
  const { worktreePath } = worktrees[0]!
  const file = join(worktreePath, 'a.ts')
  writeFileSync(file, `${changed.join('\n')}\n`)
  writeFileSync(join(worktreePath, 'b.ts'), 'two\n'.repeat(500))
  const comment = (id: string, line: number, quoted: string, body: string) =>
    app.createReviewItem({
      id,
      taskId: task.id,
      kind: 'comment',
      homeKey: 'worktree',
      worktreeId: '',
      root: worktreePath,
      path: 'a.ts',
      side: 'additions',
      startLine: line,
      endLine: line,
      quoted: [quoted],
      scope: 'working',
      body,
      originSessionId: null,
    })
  await comment('first', 200, "export const value200 = 'two hundred'", 'Why a text?')
  await comment('settled', 201, lines[200]!, 'And this one?')
  const answer = { commentId: 'comment:settled', body: 'It stays a number.', resolve: true }
  await agent.sendPrompt(sessionId, promptOf({ do: 'call', tool: 'review_comment_reply', args: answer }))
  const stored = async (id: string) => (await app.listReviewItems(task.id)).find((item) => item.id === id)
  await expect.poll(async () => (await stored('settled'))?.resolvedAt).not.toBeNull()

  await using shown = await pages.open([], { repository: worktreePath, task: task.id, width: 1280, height: 900 })
  const { page } = shown
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/code-comments-${name}.png` })
  const first = page.locator('[data-review-comment="first"]')
  await first.getByText('Why a text?').waitFor()
  // The person has not read what was answered there.
  await page.locator('[data-review-comment="settled"]').getByText('It stays a number.').waitFor()
  await screenshot('unsent')

  await first.getByRole('button', { name: 'Send now' }).click()
  await first.getByText('two hundred', { exact: true }).waitFor()
  // The id in brackets is the same one the scripted reply passes as `commentId`: the item's id
  // behind `comment:`.
  expect(JSON.stringify(scripted.received('session/prompt'))).toContain('[comment:first]')
  await screenshot('answered')
  await expect.poll(async () => (await stored('first'))?.repliesSeenAt).not.toBeNull()

  // A second one is begun with the keys.
  await page.locator('[data-line]', { hasText: "'two hundred'" }).click()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Shift+ArrowDown')
  // The lines stay picked where they are, although others that are shown now say the same.
  const write = (all: readonly string[]) => writeFileSync(file, `${all.join('\n')}\n`)
  write(lines.toSpliced(300, 0, ...lines.slice(200, 202)))
  await first.getByText('Outdated').waitFor()
  await page.keyboard.press('c')
  const draft = page.locator('[data-review-draft]')
  // Focus is part of the condition because the typing that follows goes to whichever element has
  // it.
  await draft.getByRole('textbox', { name: 'Comment on lines 201 to 202' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Half a sen')
  await screenshot('draft')

  const inserted = Array.from({ length: 30 }, (_, at) => `// note ${at}`)
  // Thirty lines on top shift everything down: 200 becomes 230, and the draft's 201 to 202 become
  // 231 to 232. The quoted text is back, so the first comment has a place again.
  write([...inserted, ...changed])
  await first.getByRole('button', { name: 'Line 230' }).waitFor()
  const field = draft.getByRole('textbox', { name: 'Comment on lines 231 to 232' })
  await field.waitFor()
  expect(await field.inputValue()).toBe('Half a sen')
  await page.reload()
  await expect.poll(() => field.inputValue()).toBe('Half a sen')

  await page.locator('[data-line]', { hasText: "'two hundred'" }).hover()
  // Scrolling far enough removes the draft from the DOM, so its text has to survive without the
  // field. On return the field is focused anew, and End puts the caret behind "Half a sen" before
  // the rest is typed.
  await page.mouse.wheel(0, 9000)
  await expect.poll(() => draft.count()).toBe(0)
  await page.mouse.wheel(0, -9000)
  await field.focus()
  await page.keyboard.press('End')
  await page.keyboard.type('tence')
  await page.keyboard.press('Control+Enter')
  // The page creates this item, so the test doesn't know its id and finds it by its finished body.
  const second = async () => (await app.listReviewItems(task.id)).find(({ body }) => body === 'Half a sentence')
  await expect.poll(second).toMatchObject({
    startLine: 231,
    endLine: 232,
    quoted: lines.slice(200, 202),
    delivery: { state: 'attached' },
  })

  // Removes `value196` to `value207`, which takes away the lines both comments quote.
  write([...inserted, ...changed.toSpliced(195, 12)])
  await first.getByText('Outdated').waitFor()
  await screenshot('outdated')

  await comment('folded', 50, lines[19]!, 'Among unchanged lines')
  await page.getByRole('button', { name: "1 comment isn't shown here" }).click()
  await page.locator('[data-review-comment="folded"]').getByText('Among unchanged lines').waitFor()
  await screenshot('unfolded')
  await page.evaluate(() => (document.documentElement.className = 'light'))
  await page.setViewportSize({ width: 420, height: 800 })
  await screenshot('narrow')
}, 240_000)
