/*
 * Walks through a whole task in a browser that behaves like a phone: prompt, permission, answer,
 * review, commit and publishing. A scripted agent plays the other side, so its edit is known
 * beforehand and can be looked for in the review and then in the remote's history. Along the way
 * it checks what goes wrong on phones in particular, such as small letters in fields and buttons
 * that wait for a pointer.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

test('on a phone, a task goes from its prompt over a question and a review to its published branch', async () => {
  using repository = await createRepository({ 'cart.js': 'export const total = 1\n' })
  const remote = await repository.addRemote()
  using agent = scriptedAgent({
    prompts: {
      'Round the total': [
        { do: 'tool', call: { title: 'npm test', kind: 'execute' }, permission: {} },
        { do: 'edit', path: 'cart.js', text: 'export const total = 2\n' },
        { do: 'say', text: 'It is rounded now.' },
      ],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server, {
    hasTouch: true,
    isMobile: true,
    viewport: { width: 390, height: 844 },
  })
  // What the browser of an older iPhone lacks.
  await page.addInitScript(() => {
    // Deletes without throwing, even in a browser that doesn't have the function in the first
    // place.
    Reflect.deleteProperty(globalThis, 'requestIdleCallback')
    for (const { prototype } of [Map, WeakMap]) {
      for (const name of ['getOrInsert', 'getOrInsertComputed']) Reflect.deleteProperty(prototype, name)
    }
  })
  // An init script runs only in pages loaded after it was added, and signing in has loaded one
  // already.
  await page.reload()
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'Round the total' })
  // Answers the agent's request to run `npm test`. The edit and the closing words come after that
  // step in its script.
  await press('Allow')
  await page.getByText('It is rounded now.').waitFor()

  // Phones zoom in on a field with smaller letters, and stay there.
  const expectLargeLetters = async (name: string) => {
    const field = page.getByRole('textbox', { name })
    // The computed size comes as text such as "16px", from which `parseFloat` takes 16, the
    // smallest size that passes.
    expect(await field.evaluate((each) => parseFloat(getComputedStyle(each).fontSize))).toBeGreaterThanOrEqual(16)
  }
  await expectLargeLetters('Prompt')

  // No pointer ever brings up what is done with a row, and nobody must touch it unseen.
  await press('Sessions')
  const archive = page.getByRole('button', { name: /^Archive session/ })
  // Nothing has hovered over the row, so the button has to be fully visible on its own.
  expect(await archive.evaluate((button) => getComputedStyle(button).opacity)).toBe('1')
  // The list is a dialog over the page and has to go before the next button can be pressed.
  await page.getByRole('dialog').getByRole('button', { name: 'Close', exact: true }).click()

  await press('Worktrees')
  await page.getByRole('treeitem', { name: /^cart\.js/ }).click()
  const review = page.getByRole('dialog')
  // Wait for the changed line itself, since an open dialog may not have loaded the file yet.
  await review.locator('[data-line]', { hasText: 'total = 2' }).waitFor()
  await review.getByRole('button', { name: 'Close', exact: true }).click()

  await press('Commit…')
  await page.getByLabel('Commit message').fill('Round the total')
  await expectLargeLetters('Commit message')
  // The agent has only written the file, so its change has to be staged for the commit.
  await page.getByRole('checkbox', { name: 'Stage all changes' }).click()
  await press('Commit')
  await page.getByText('1 commit ahead of origin/main').waitFor()
  await press('Publish')
  await page.getByText('origin/round-the-total').waitFor()
  // Asks the remote repository, not the page, whether the branch has arrived. The log lists the
  // newest first: the commit made here, then the one that the repository began with.
  expect(await repository.git('-C', remote, 'log', '--format=%s', 'round-the-total')).toBe(
    'Round the total\nFirst commit',
  )
}, 300_000)
