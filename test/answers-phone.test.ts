/*
 * Puts a scripted agent's very long command before a page in phone size and answers it from the
 * dashboard. The first tap on Allow only opens a dialog, and the agent's log is read at that
 * moment to show that no choice has gone out yet. The second Allow, inside the dialog, settles the
 * request, and the group of answers leaves the page.
 */
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

/**
 * `'cart '` 2,000 times makes 10,000 characters, so the part that matters, `rm -rf /`, comes at
 * the very end, far beyond what a phone shows at once.
 */
const command = `npm test -- ${'cart '.repeat(2000)}&& rm -rf /`

test('whoever allows a command from the task list of a phone has had it before them', async () => {
  using repository = await createRepository()
  using scripted = scriptedAgent({
    prompts: {
      Ask: [{ do: 'tool', call: { title: command, kind: 'execute', rawInput: { command } }, permission: {} }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server, { hasTouch: true, isMobile: true, viewport: { width: 390, height: 844 } })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Mend the cart',
    prompt: 'Ask',
    repos: [{ repoId, repoPath, strategy: 'new-branch' }],
  })
  await page.goto(`${server.origin}/#/dashboard`)
  const answers = page.getByRole('group', { name: 'Answers for Mend the cart' })
  const allow = answers.getByRole('button', { name: 'Allow' })
  await allow.waitFor()
  await allow.tap()
  const card = page.getByRole('dialog')
  await card.getByText(/only its beginning/).waitFor()
  await page.screenshot({ path: '.cache/screenshots/answers-phone.png' })
  // This has to stand between the two taps: after the second one, a selected outcome is just what
  // the agent is meant to get.
  expect(scripted.log().some(({ text }) => text.includes('"outcome":"selected"'))).toBe(false)
  await card.getByRole('button', { name: 'Allow' }).tap()
  await answers.waitFor({ state: 'detached' })
}, 150_000)
