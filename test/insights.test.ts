import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { rangeOfPeriod } from '#ui/insights/data/period.ts'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

test('the insights show what agents did, follow it, and are narrowed by period and filters', async () => {
  using repository = await createRepository()
  const usage = { used: 2000, size: 200_000, cost: { amount: 0.25, currency: 'USD' } }
  using scripted = scriptedAgent({
    prompts: {
      'Mend the cart': [
        { do: 'tool', call: { title: 'npm test', kind: 'execute', rawInput: { command: 'npm test' } }, permission: {} },
        { do: 'say', text: 'It rolls.' },
        { do: 'update', update: { sessionUpdate: 'usage_update', ...usage } },
        { do: 'end', answer: { usage: { totalTokens: 4200, inputTokens: 4000, outputTokens: 200 } } },
      ],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 1100 })
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, insights } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'Ada', ...scripted, env: {}, kind: 'acp' }]))

  await page.goto(`${server.origin}/#/dashboard?seg=insights`)
  await page.getByText('No figures yet').waitFor()
  await page.screenshot({ path: '.cache/screenshots/insights-empty.png' })

  const { task } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click()
  await page.getByText('It rolls.').waitFor()

  await page.goto(`${server.origin}/#/dashboard?seg=insights`)
  const card = (name: string) => page.getByRole('region', { name, exact: true })
  const row = card('Agents and models').getByRole('row', { name: /Ada/ })
  await row.getByText('$0.25').waitFor()
  await row.getByText('4,200').waitFor()
  const { value } = await insights.metric({ id: 'turns', range: rangeOfPeriod('7d', Date.now()) })
  expect(await row.getByRole('cell').nth(1).textContent()).toBe(`${value}`)
  await card('Permissions').getByText('npm test').waitFor()
  await page.screenshot({ path: '.cache/screenshots/insights.png', fullPage: true })

  // What is chosen stands in the address, and the next visit begins with it.
  await page.getByRole('radio', { name: 'Last 24 hours' }).click()
  await page.getByRole('button', { name: 'Filter' }).click()
  await page.getByRole('menuitem', { name: 'Task' }).click()
  await page.getByRole('menuitemcheckbox', { name: /Cart/ }).click()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Remove the filter Cart' }).waitFor()
  expect(page.url()).toContain('period=24h')
  await page.goto(`${server.origin}/#/dashboard`)
  await page.waitForURL(/seg=tasks/)
  await page.goto(`${server.origin}/#/dashboard?seg=insights`)
  await page.reload()
  await page.getByRole('button', { name: /Remove the filter Cart/ }).waitFor()
  await row.getByText('$0.25').waitFor()
  await page.setViewportSize({ width: 420, height: 900 })
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.screenshot({ path: '.cache/screenshots/insights-phone.png', fullPage: true })
}, 300_000)
