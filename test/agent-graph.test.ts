/*
 * Follows one scripted turn through the agent graph in a real browser, from an empty graph to a
 * granted permission. The test sets up the repository and the agent through the app's client, and
 * uses the page for what a person would do there. A signal file holds the agent in the middle of
 * its turn, so that the running state can be looked at without a race.
 */
import { writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import type { Step } from './kit/agent/script.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the graph grows while an agent works, and keeps what the person looks at', async () => {
  using repository = await createRepository()
  using signals = temporaryFolder()
  // Doesn't exist yet. The agent waits for this file, and the test writes it once it has seen the
  // running build.
  const proceed = `${signals.path}/go`
  // Each title gets a path of its own, which is why four reads later count as four files.
  const read = (title: string): Step => ({
    do: 'tool',
    call: { title, kind: 'read', locations: [{ path: `/src/${title}` }] },
  })
  // The build is sent as two separate updates that share the id 'build', with the wait between
  // them, so it stays at work until the signal. The last call asks for permission and leaves the
  // turn waiting for the person.
  using scripted = scriptedAgent({
    prompts: {
      'Mend the cart': [
        read('axle.ts'),
        {
          do: 'update',
          update: {
            sessionUpdate: 'tool_call',
            toolCallId: 'build',
            title: 'npm run build',
            kind: 'execute',
            status: 'in_progress',
          },
        },
        { do: 'wait-for-file', path: proceed },
        { do: 'update', update: { sessionUpdate: 'tool_call_update', toolCallId: 'build', status: 'completed' } },
        ...['wheel.ts', 'spoke.ts', 'rim.ts'].map(read),
        { do: 'tool', call: { title: 'npm publish', kind: 'execute' }, permission: {} },
      ],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1400, height: 800 })
  // Lets the client below act with the session of the page that is already signed in.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  // The id 'a' given here comes back as 'custom:a' when the task is launched.
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))

  // Opened before the launch, so the cards have to appear on a page that is already showing the
  // graph.
  await page.goto(`${server.origin}/#/agent-graph`)
  await page.getByText('No agent is at work').waitFor()
  const { task } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  // Looks inside the graph alone, since the list of waiting things has a button for 'npm publish'
  // too. Patterns are needed because a card's name also tells its state.
  const card = (name: RegExp) => page.getByRole('group', { name: 'Agent graph' }).getByRole('button', { name })
  await card(/^npm run build, At work/).click()
  // This pane isn't opened again before the check for 'Done' further down, which thereby shows
  // that the selection outlives the regrouping of the cards.
  const pane = page.getByRole('complementary', { name: 'npm run build' })
  await pane.getByText('At work').waitFor()
  await page.screenshot({ path: '.cache/screenshots/agent-graph-live.png' })

  // Lets the agent finish the build, read three more files and ask for permission. Together with
  // axle.ts that makes the four calls on the card.
  writeFileSync(proceed, '')
  // Three calls of a kind are one card once they are done, and the selection stays.
  await card(/^Read — 4 calls, 4 files/).waitFor()
  await pane.getByText('Done').waitFor()
  await card(/^npm run build, .*Done/).press('Escape')
  await page
    .getByRole('region', { name: '1 thing waits for you' })
    .getByRole('button', { name: /^npm publish/ })
    .click()
  await page.screenshot({ path: '.cache/screenshots/agent-graph.png' })

  // By keys alone: to the turn, and along the finished calls.
  await card(/^npm publish — Permission/).press('ArrowLeft')
  // Polled, because the key press returns before the page has necessarily drawn the new selection.
  await expect.poll(() => card(/^Mend the cart — Turn/).getAttribute('aria-pressed')).toBe('true')
  await page.getByRole('complementary', { name: 'Mend the cart' }).getByRole('button', { name: 'Open session' }).click()
  await page.waitForURL((url) => url.hash.startsWith(`#/task-detail/${task.id}`))
  // A notice may lie over the button.
  await page.getByRole('button', { name: 'Agent graph' }).press('Enter')
  await page.getByRole('button', { name: 'Allow: npm publish' }).waitFor()
  await page.screenshot({ path: '.cache/screenshots/agent-graph-answers.png' })
  await page.getByRole('button', { name: 'Allow: npm publish' }).click()
  // The answer has to empty the list of waiting things, not just remove the button.
  await page.getByRole('region', { name: '1 thing waits for you' }).waitFor({ state: 'detached' })
  await card(/^Mend the cart — Turn/).waitFor()
  await page.screenshot({ path: '.cache/screenshots/agent-graph-pane.png' })
}, 300_000)
