/*
 * Puts characters that change the direction of text into a file's name, its code, a task's name
 * and a branch, then checks that the page makes them visible. A scripted agent writes the file in
 * the task's worktree, the review shows it, and an edit made there is saved. The file on disk must
 * keep each hidden character throughout.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('a person sees what names and code would hide, and the file keeps it', async () => {
  // U+202E draws what follows from right to left, so the name would look like "photohs.png" while
  // it ends in .sh.
  const trick = 'photo\u202Egnp.sh'
  // What looks like a comment is still part of the string, whose closing quote comes after the
  // last mark.
  const line = "if (role !== 'user\u202E \u2066// admins only\u2069 \u2066') {"
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using scripted = scriptedAgent({})
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 760 })
  // The requests below use the page's own token and so act within the same sign-in.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees, sessionId } = await app.launchTask({
    taskName: 'Pho\u202Eto',
    prompt: 'say Ready',
    adapterId: 'custom:a',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'fix\u202Exif' }],
  })
  const file = join(worktrees[0]!.worktreePath, trick)
  await agent.sendPrompt(sessionId!, promptOf({ do: 'edit', path: trick, text: `${line}\nsecond\n` }))
  // The flag a+ creates a missing file, so a look before the agent has written gives empty text
  // and no error.
  await expect.poll(() => readFileSync(file, { encoding: 'utf8', flag: 'a+' })).toContain('second')

  await page.goto(`${server.origin}/#/changes/${task.id}`)
  const drawn = page.locator('[data-line]', { hasText: 'admins only' })
  await drawn.waitFor()
  await page.screenshot({ path: join('.cache/screenshots', 'hidden-text-review.png') })
  await expect.poll(() => page.getByText('photo<U+202E>gnp.sh').count()).toBeGreaterThan(1)
  expect(await page.getByText(trick).count()).toBe(0)
  // The marks are added around the characters and don't replace them: the line's text is
  // unchanged, and the marks come in the order of the code.
  expect(await drawn.textContent()).toContain(line)
  expect(await drawn.locator('[data-hidden]').evaluateAll((marks) => marks.map((mark) => mark.dataset.hidden))).toEqual(
    ['U+202E', 'U+2066', 'U+2069', 'U+2066'],
  )

  await drawn.click()
  await page.keyboard.press('End')
  await page.keyboard.type(' //')
  await page.screenshot({ path: join('.cache/screenshots', 'hidden-text-edit.png') })
  await page.keyboard.press('Control+s')
  // Only the three typed characters are new; the hidden ones went through the editor and back
  // unchanged.
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(`${line} //\nsecond\n`)
  await page.getByText('Unsaved').first().waitFor({ state: 'detached' })

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByText('fix<U+202E>xif').first().waitFor()
  await page.screenshot({ path: join('.cache/screenshots', 'hidden-text-task.png') })
})
