/*
 * Checks the figures of the insights page against work whose sums are known beforehand. Rows for
 * one agent are written straight into the insights database of a running server, and a second,
 * scripted agent then does a real turn whose usage must show up beside them. After that the test
 * narrows the page by period and task and looks whether the choice survives a new visit. The empty
 * page is looked at before any row exists, so that step has to stay first.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { insightsFileName, openInsightsDatabase } from '#backend/storage/insights/database/insights-database.ts'
import { insertion } from '#backend/storage/insights/store/rows.ts'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { loadAnew, startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

const minute = 60_000

/** What an agent did yesterday, with another number for everything that is counted. */
function recordKnownWork(dataDir: string, adapter_id: string, repo_id: string): void {
  // Opens the database file in the data folder of the running server, so the page can show these
  // rows without a restart.
  const database = openInsightsDatabase(join(dataDir, insightsFileName))
  // The turns start 26 and 25 hours ago, outside the last 24 hours but within seven days. If the
  // first fell into the hour from 23:00, the second would start after midnight, so both move back
  // two hours, to 21 and 22 o'clock local time.
  const dayAgo = Date.now() - 26 * 60 * minute
  // Both turns belong to one day.
  const at = new Date(dayAgo).getHours() === 23 ? dayAgo - 120 * minute : dayAgo
  // This is also the id of the first task in the loop below, so the session and that task belong
  // together.
  const [session_id, task_id] = ['known', 'task-0']
  // What insertion returns for a table and a row is spread into the arguments of run.
  const add = (table: string, ...rows: object[]) => rows.forEach((row) => database.run(...insertion(table, row)))
  add('sessions', { session_id, task_id, adapter_id, repo_id, started_at: at })
  add('deleted_names', { kind: 'task', id: task_id, name: 'Barrow', deleted_at: at })
  // The key doubles as the offset in hours: turn 1 starts one hour after turn 0, and its 17
  // minutes become 1,020,000 ms.
  const turn = (turn_key: number, minutes: number, cost_amount: number, tokens: [number, number]) => {
    const [started_at, duration_ms] = [at + turn_key * 60 * minute, minutes * minute]
    const usage = { input_tokens: tokens[0], output_tokens: tokens[1], cost_amount, cost_currency: 'USD' }
    return { session_id, turn_key, started_at, ended_at: started_at + duration_ms, duration_ms, ...usage }
  }
  // Together 25 + 17 = 42 minutes, 3,500 + 1,250 = 4,750 tokens and 1.25 + 0.50 = 1.75 dollars,
  // which are the figures expected on the page.
  add('turns', turn(0, 25, 1.25, [3000, 500]), turn(1, 17, 0.5, [1000, 250]))
  const wait = (block_key: string, kind: string, minutes: number, subject: string, outcome: string) => {
    return { session_id, block_key, kind, asked_at: at, answered_at: at + minutes * minute, subject, outcome }
  }
  // The waits add up to 1 + 3 + 8 + 7 = 19 minutes. The permissions have a median of 3, where a
  // mean would give 4, and two of the three were allowed.
  add(
    'blocks',
    wait('a', 'permission', 1, 'execute:git push', 'allow_once'),
    wait('b', 'permission', 3, 'execute:git push', 'allow_always'),
    wait('c', 'permission', 8, 'execute:git push', 'reject_once'),
    wait('d', 'question', 7, '', 'answered'),
  )
  // Six calls of the skill and the one command below share the name "review", and the page must
  // count them together as 7.
  for (let call = 0; call < 6; call += 1)
    add('tool_calls', { session_id, at, call_key: `${call}`, kind: 'other', subject: 'skill:review' })
  add('events', { session_id, at, kind: 'command', name: '/review' })
  // Of five closed tasks, each step was reached by one less.
  for (let task = 0; task < 5; task += 1) {
    const id = `task-${task}`
    // Tasks 0 to 3 get a session and tasks 0 to 2 a turn, which makes the steps 5, 4 and 3.
    const reached = { sessions: Number(task < 4), turns: Number(task < 3) }
    add('tasks', { task_id: id, repo_id, adapter_id, created_at: at, closed_at: at + minute, ...reached })
    // Task 0 gets both events, task 1 is merely opened and the others get none. Without Math.max
    // task 3 would slice to -1, which cuts from the end and would leave it an "opened".
    for (const kind of ['opened', 'merged'].slice(0, Math.max(2 - task, 0))) {
      const pull = { provider: 'github', pr_url: id, task_id: id, kind, event_key: kind, occurred_source: 'host' }
      add('pr_events', { ...pull, occurred_at: at, observed_at: at })
    }
  }
  database.close()
}

test('the insights show what agents did, follow it, and are narrowed by period and filters', async () => {
  using repository = await createRepository()
  const usage = { used: 2000, size: 200_000, cost: { amount: 0.25, currency: 'USD' } }
  // The steps belong to the exact text "Mend the cart", which launchTask sends below. Its 4,000 +
  // 200 tokens and 0.25 dollars are what Ada's row must show.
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
  // Takes over the session of the signed-in page, so the client acts as the same user.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  // The ids are the lower-case initials, "a" and "b", which the rest of the test addresses as
  // custom:a and custom:b.
  await app.setSetting(
    customAgentsKey,
    JSON.stringify(
      ['Ada', 'Bob'].map((name) => ({ id: name[0]!.toLowerCase(), name, ...scripted, env: {}, kind: 'acp' })),
    ),
  )

  await page.goto(`${server.origin}/#/dashboard?seg=insights&period=30d`)
  await page.getByText('No figures yet').waitFor()
  await page.screenshot({ path: '.cache/screenshots/insights-empty.png' })

  recordKnownWork(server.dataDir, 'custom:b', repoId)
  await page.goto(`${server.origin}/#/dashboard?seg=insights&period=7d`)
  const card = (name: string) => page.getByRole('region', { name, exact: true })
  // Folds line breaks and runs of spaces into one space, so that a table row reads as one string,
  // whatever its layout.
  const figuresOf = async (name: string) => (await card(name).innerText()).replaceAll(/\s+/g, ' ')
  for (const [name, figures] of [
    ['In all', '42m Agent time 2 Turns 4,750 Tokens $1.75 Cost 19m Waited for you'],
    ['Agents and models', 'Bob 42m 2 4,750 $1.75'],
    ['Tasks and repositories', 'repository 4,750 $1.75'],
    ['Permissions', 'git push 3'],
    ['Waiting for you', 'Permission 3 3m median Question 1 7m median'],
    ['Skills and commands', 'review 7'],
    ['Closed tasks', 'Started 5 Given to an agent 4 Worked on 3 With a pull request 2 Merged 1'],
  ] as const)
    await expect.poll(() => figuresOf(name)).toContain(figures)
  await card('Agents at work').getByRole('img', { name: 'Agents at work. 42m' }).waitFor()
  await card('Permissions').getByLabel('Allowed 2 · Rejected 1').waitFor()

  const { task } = await app.launchTask({
    adapterId: 'custom:a',
    taskName: 'Cart',
    prompt: 'Mend the cart',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  // The tool call asks for permission, so the scripted answer comes after this click.
  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click()
  await page.getByText('It rolls.').waitFor()

  await page.goto(`${server.origin}/#/dashboard?seg=insights`)
  // A locator looks the row up anew at each use, so it still works after the page is reloaded
  // below.
  const row = card('Agents and models').getByRole('row', { name: /Ada/ })
  await row.getByText('$0.25').waitFor()
  await row.getByText('4,200').waitFor()
  // Counted from zero, this is the cell after the agent time: the number of turns.
  expect(await row.getByRole('cell').nth(1).textContent()).toBe('1')
  await card('Permissions').getByText('npm test').waitFor()
  await page.screenshot({ path: '.cache/screenshots/insights.png', fullPage: true })

  // What is chosen stands in the address, and the next visit begins with it.
  await page.getByRole('radio', { name: 'Last 24 hours' }).click()
  await page.getByRole('button', { name: 'Filter' }).click()
  await page.getByRole('menuitem', { name: 'Task' }).click()
  await page.getByRole('menuitemcheckbox', { name: /Cart/ }).click()
  // Pressed twice because the Task menu was opened out of the Filter menu.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Remove the filter Cart' }).waitFor()
  expect(page.url()).toContain('period=24h')
  // An address without a segment leads to the tasks, even after a visit to the insights.
  await page.goto(`${server.origin}/#/dashboard`)
  await page.waitForURL(/seg=tasks/)
  // This address names neither a period nor a filter, so the Cart filter can't have come from it.
  await loadAnew(page, `${server.origin}/#/dashboard?seg=insights`)
  await page.getByRole('button', { name: /Remove the filter Cart/ }).waitFor()
  await row.getByText('$0.25').waitFor()
  await page.setViewportSize({ width: 420, height: 900 })
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.screenshot({ path: '.cache/screenshots/insights-phone.png', fullPage: true })
}, 300_000)
