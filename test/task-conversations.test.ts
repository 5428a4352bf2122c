/*
 * Checks that conversations found on disk can be read and continued from five places in the
 * interface. The test launches a task, writes five transcripts into the server's home, two for the
 * task's worktree and three for the repository itself, and then takes up a different one in each
 * place: the task's new session, the column beside the dashboard's list, the form for a new task,
 * the launcher's window and the list of things to do. The steps build on each other, because the
 * session counts and the conversations still on offer depend on what was continued before.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { answer, prompt, title, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { startBrowser } from './kit/browser.ts'
import { previewTask } from './kit/preview-task.ts'
import { temporaryFolder, writeFiles } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

const scriptedProgram = fileURLToPath(
  new URL('../src/backend/agents/terminal/testing/scripted-program.ts', import.meta.url),
)
/**
 * Each digit gives one id in the form of a UUID: `1` becomes
 * `11111111-0000-4000-8000-000000000000`. The ids serve as file names of the transcripts.
 */
const [first, second, third, fourth, fifth] = ['1', '2', '3', '4', '5'].map(
  (digit) => `${digit.repeat(8)}-0000-4000-8000-000000000000`,
)

test('conversations that were begun elsewhere are read and go on in a task', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  // A shell script called `claude` that replaces itself with Node running the scripted program and
  // hands on its arguments, so no real agent is needed.
  using programs = temporaryFolder({ claude: `#!/bin/sh\nexec "${process.execPath}" "${scriptedProgram}" "$@"\n` })
  const program = join(programs.path, 'claude')
  // Without the execute bit the script could not be started as a program.
  chmodSync(program, 0o755)
  // A `CLAUDE_CONFIG_DIR` from the developer's own environment would point away from the `.claude`
  // folder in the server's home, where the transcripts are written below.
  await using server = await startServer({ env: { ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined } })
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  // With the page's own token the test can call the API as the person who is signed in there.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { agent, app } = pageClient(server.origin, token!)
  await app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(program))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const { task, worktrees } = await app.launchTask({
    taskName: 'Cart',
    prompt: 'Mend the cart',
    adapterId: 'claude-code',
    strategy: 'terminal',
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const cwd = worktrees[0]!.worktreePath
  // Every character but a letter or digit becomes a hyphen, so `/tmp/shop_1/cart` is kept under
  // `.claude/projects/-tmp-shop-1-cart`.
  const storeOf = (folder: string) => `.claude/projects/${folder.replace(/[^a-z\d]/gi, '-')}`
  const store = storeOf(cwd)
  // This has to wait for the launch, because the worktree's path is part of the folder name and of
  // the `cwd` in each prompt.
  writeFiles(server.home, {
    [`${store}/${first}.jsonl`]: toLines({ ...prompt('Why?'), cwd }, answer('It has no cookie'), title('Cart')),
    [`${store}/${second}.jsonl`]: toLines({ ...prompt('Draw one'), cwd }, answer('Here it is'), title('Draw a logo')),
    [`${storeOf(repoPath)}/${third}.jsonl`]: toLines(
      { ...prompt('Sort them'), cwd: repoPath },
      answer('Sorted'),
      title('Sort the goods'),
    ),
    // Its program has given it no name.
    [`${storeOf(repoPath)}/${fourth}.jsonl`]: toLines({ ...prompt('Count them'), cwd: repoPath }, answer('Seven')),
    [`${storeOf(repoPath)}/${fifth}.jsonl`]: toLines(
      { ...prompt('Weigh them'), cwd: repoPath },
      answer('Light'),
      title('Weigh the goods'),
    ),
  })
  const screenshot = (name: string) => page.screenshot({ path: `.cache/screenshots/conversations-${name}.png` })

  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByRole('button', { name: 'New session' }).first().click()
  await screenshot('draft')
  await page.getByRole('button', { name: 'Continue a conversation' }).click()
  await screenshot('off')
  await page.getByRole('button', { name: 'Look for them' }).click()
  const logo = page.getByRole('option', { name: /Draw a logo/ })
  await logo.waitFor()
  await screenshot('list')
  await logo.click({ button: 'right' })
  await screenshot('menu')
  await page.getByRole('menuitem', { name: 'Open preview' }).click()
  await page.getByText('Here it is').waitFor()
  await screenshot('preview')
  await page.getByRole('button', { name: 'Continue in this task' }).click()
  // The session stands in the place of what was read.
  await page.getByRole('toolbar', { name: 'Draw a logo' }).getByText('Claude Code').waitFor()
  // One session came from the launch, the other from the conversation just continued.
  expect(await agent.listTaskSessions(task.id)).toHaveLength(2)
  await screenshot('continued')

  // Beside the dashboard's list it is read in a tab, and goes on there too.
  await page.goto(`${server.origin}/#/dashboard`)
  await previewTask(page, 'Cart')
  const column = page.getByRole('region', { name: 'Cart', exact: true })
  await column.getByRole('button', { name: /^Session \d of 2/ }).click()
  await page.getByRole('menuitem', { name: 'Conversations of other programs' }).press('ArrowRight')
  await screenshot('beside-list-menu')
  await page.getByRole('menuitem', { name: /^Cart/ }).click()
  await column.getByText('It has no cookie').waitFor()
  await screenshot('beside-list')
  await column.getByRole('button', { name: 'Continue in this task' }).click()
  // The session takes the place of what was read.
  await column.getByRole('tab', { name: /^Cart/, selected: true }).waitFor()
  // The conversation has the title `Cart` too, so the tab's name alone would not tell a running
  // session from the transcript being read. That the button is gone does.
  await column.getByRole('button', { name: 'Continue in this task' }).waitFor({ state: 'detached' })
  await screenshot('beside-list-continued')

  await page.getByRole('banner').getByRole('button', { name: 'New task' }).click()
  // The form that stands above the list takes the focus.
  const launcher = page.getByRole('tabpanel', { name: 'Tasks' })
  await launcher.getByRole('button', { name: 'Continue a conversation' }).click()
  await screenshot('new-task')
  await launcher.getByRole('option', { name: /Sort the goods/ }).click()
  await page.getByRole('toolbar', { name: 'Sort the goods' }).first().waitFor()
  await screenshot('own-task')

  // The launcher's own window hands the task over.
  const window = await page.context().newPage()
  // The script has to be added before `goto`, so that `launcher` exists when the page's own code
  // starts. Both functions leave their traces in `localStorage`, where the test can read them
  // afterwards.
  await window.addInitScript(
    `globalThis.launcher = {
      openTaskAndClose: async (handOff) => (localStorage.handOff = JSON.stringify(handOff)),
      close: async () => (localStorage.closed = 'yes'),
    }`,
  )
  // The window comes from the same browser context and so shares the `localStorage` that holds the
  // session token.
  await window.goto(`${server.origin}/?mode=launcher`)
  await window.getByRole('button', { name: 'Continue a conversation' }).click()
  await window.getByRole('option', { name: /Count them/ }).waitFor()
  // Escape leaves the list, and not the window.
  await window.keyboard.press('Escape')
  await window.getByRole('button', { name: 'Continue a conversation' }).click()
  // A key that was never set reads as `undefined`, so this shows that `close` was not called.
  expect(await window.evaluate<string | undefined>('localStorage.closed')).toBeUndefined()
  await window.getByRole('option', { name: /Count them/ }).click()
  const readHandOff = () => window.evaluate<string | undefined>('localStorage.handOff')
  // The hand-off is written only when the page calls `openTaskAndClose`, and the launch before it
  // may take a while.
  await expect.poll(readHandOff, { timeout: 60_000 }).toBeDefined()
  const { taskId } = JSON.parse((await readHandOff())!) as { taskId: string }
  // The transcript without a title is listed by its first prompt, and the task gets that name as
  // well.
  expect(await app.getTask(taskId)).toMatchObject({ name: 'Count them' })

  // What nobody has taken up yet stands among the things to do.
  await page.goto(`${server.origin}/#/dashboard?seg=todo`)
  const todo = page.getByRole('region', { name: 'To do' })
  await todo.getByRole('button', { name: /^Conversations outside of Orvane/ }).click()
  await screenshot('to-do')
  // This is the last of the five that no earlier step has continued.
  await todo.getByRole('button', { name: /^Weigh the goods/ }).click()
  await page.getByRole('toolbar', { name: 'Weigh the goods' }).first().waitFor()
}, 300_000)
