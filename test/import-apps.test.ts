/*
 * Imports workspaces that two other apps have recorded, and checks that they become tasks in the
 * folders where they already lie. Git worktrees are made first, then the stores and one chat
 * transcript are written into the home folder of a started server. A client imports all but one
 * workspace, with a restart in the middle, and the browser imports the one held back, whose chat
 * then goes on. The steps share one server and build on each other, so their order matters. The
 * bytes of both stores are taken before the first import and compared at the end, so no step may
 * write to them.
 */
import { chmodSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { answer, prompt, title, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { writeStore } from '#backend/onboarding/import/testing/write-store.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { startBrowser } from './kit/browser.ts'
import { temporaryFolder, writeFiles } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

/**
 * Resolved from this module's own address, so the working directory of the test run doesn't
 * matter.
 */
const scriptedProgram = fileURLToPath(
  new URL('../src/backend/agents/terminal/testing/scripted-program.ts', import.meta.url),
)
/**
 * The same id stands in the store's session row and in the name of the transcript file, which ties
 * the two together.
 */
const chatId = '1'.repeat(8) + '-0000-4000-8000-000000000000'

test('workspaces of other apps become tasks where they are, once each, also when the back end is killed meanwhile', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  // With exec the shell is replaced by the scripted program, so signals and the exit code are the
  // program's own, and "$@" hands on the arguments unsplit.
  using programs = temporaryFolder({ claude: `#!/bin/sh\nexec "${process.execPath}" "${scriptedProgram}" "$@"\n` })
  const program = join(programs.path, 'claude')
  chmodSync(program, 0o755)
  // Two of the seven can't be imported: the folder of "gone" is deleted below, and "old" is
  // archived in the store.
  const names = ['cart', 'search', 'login', 'images', 'prices', 'gone', 'old']
  const folders: string[] = []
  // One after another, so that a folder has the same index as its name; the store's rows and the
  // deletion below look folders up by it.
  for (const name of names) folders.push(await repository.addWorktree(name))
  const [cart, search] = folders as [string, string]
  rmSync(folders[names.indexOf('gone')]!, { recursive: true })

  await using server = await startServer({ env: { ORVANE_AGENTS: 'claude-code', CLAUDE_CONFIG_DIR: undefined } })
  // Of the two sessions only the one of "cart" gets a transcript on disk; the id "lost" leads to
  // no file.
  const store = writeStore(join(server.home, '.conductor/store.db'), {
    repos: [{ id: 'r', root_path: repository.path, name: 'shop' }],
    workspaces: names.map((name, at) => ({
      id: name,
      repository_id: 'r',
      workspace_path: folders[at]!,
      workspace_name: `Work on ${name}`,
      branch: name,
      state: name === 'old' ? 'archived' : 'ready',
      notes: name === 'cart' ? 'Mind the cents' : null,
      intended_target_branch: 'main',
    })),
    sessions: [
      { workspace_id: 'cart', claude_session_id: chatId, title: 'The cart forgets', updated_at: '2026-01-02 10:00:00' },
      { workspace_id: 'search', claude_session_id: 'lost', title: 'Lost', updated_at: null },
    ],
  })
  // Another app, in an older layout, has worked in one of these folders too.
  const older = writeStore(join(server.home, '.t3/userdata/state.sqlite'), {
    projection_projects: [{ project_id: 'p', workspace_root: repository.path, title: 'Shop' }],
    projection_threads: [
      { thread_id: 't', project_id: 'p', title: 'Search', branch: 'search', worktree_path: search },
      { thread_id: 'u', project_id: 'p', title: 'Plan the shop', branch: 'main', worktree_path: null },
    ],
  })
  // Must be read before the first import, since the last assertion compares against it.
  const bytes = [store, older].map((path) => readFileSync(path))
  // Characters other than letters and digits become hyphens, so /tmp/my_shop gives the folder name
  // -tmp-my-shop.
  const kept = `.claude/projects/${cart.replace(/[^a-z\d]/gi, '-')}/${chatId}.jsonl`
  writeFiles(server.home, {
    [kept]: toLines({ ...prompt('Why does it forget?'), cwd: cart }, answer('It has no cookie'), title('Cart')),
  })

  const { agent, app } = await pageClientAt(server.signInAddress)
  // Settings are stored as JSON text, so the path is put in quotes, as the locale is further down.
  await app.setSetting(agentSettingKey('claude-code', 'binaryPath'), JSON.stringify(program))
  expect(await app.listImportSources()).toMatchObject([{ label: 'Conductor' }, { label: 'T3 Code' }])
  // Seven workspaces less the deleted and the archived one.
  expect(await app.countImportable('conductor')).toBe(5)
  // Leaves out "cart", which the dialog imports later, but sends the keys of "gone" and "old"
  // along, six in all.
  const importAll = () =>
    app.startImportRun({
      origin: 'dialog',
      sources: [{ sourceId: 'conductor', workspaceKeys: names.slice(1), automationKeys: [] }],
    })
  // Sorted, so that the order in which tasks were made has no part in the comparison.
  const listTaskNames = async () => (await app.listTasks()).map(({ name }) => name).toSorted()
  await importAll()
  // Polls every 2 ms to catch the run soon after its first task; a slower poll would more often
  // see it finished, and the restart would interrupt nothing.
  await expect.poll(async () => (await listTaskNames()).length, { interval: 2 }).toBeGreaterThan(0)
  await server.restart()
  const imported = ['search', 'login', 'images', 'prices'].map((name) => `Work on ${name}`).toSorted()
  // Nothing has asked for another import since the restart, so an interrupted run has to reach all
  // four tasks by itself.
  await expect.poll(listTaskNames).toEqual(imported)
  await expect.poll(async () => (await app.getImportRun())?.state).not.toBe('running')
  // The same six keys again. All count as done without a failure, yet the names stay the same
  // four, so neither a repeated nor an unusable workspace makes a task.
  await importAll()
  await expect.poll(async () => (await app.getImportRun())?.state).toBe('finished')
  expect(await app.getImportRun()).toMatchObject({ done: 6, total: 6, failures: [] })
  expect(await listTaskNames()).toEqual(imported)

  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  const picture = (name: string) => page.screenshot({ path: `.cache/screenshots/import-${name}.png` })
  await page.getByRole('banner').getByText('imported').waitFor()
  await page.keyboard.press('F1')
  // Waits until the list is filled before typing into it.
  await page.getByRole('dialog', { name: 'Go to' }).getByRole('option').first().waitFor()
  await page.keyboard.type('Import from another')
  await page.getByRole('option', { name: 'Import from another app' }).waitFor()
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Import from another app' })
  await dialog.getByText('Work on cart').waitFor()
  await picture('dialog')
  await dialog.getByText('Imported already').click()
  await dialog.getByRole('button', { name: 'Open Work on search' }).waitFor()
  // The second store knows the folder of "search" too, under the title "Search". It is offered as
  // the existing task "Work on search", so a folder is recognised across apps.
  await dialog.getByRole('radio', { name: 'T3 Code' }).click()
  await dialog.getByText('Plan the shop').waitFor()
  await dialog.getByRole('button', { name: 'Open Work on search' }).waitFor()
  await picture('second-app')
  await page.emulateMedia({ colorScheme: 'dark' })
  await page.setViewportSize({ width: 400, height: 700 })
  await app.setSetting('locale', '"es"')
  await page.getByText('Ya importados').waitFor()
  await picture('narrow')
  // Back to English, because the locators that follow look for English names.
  await app.setSetting('locale', '"en"')
  await page.getByText('Imported already').waitFor()
  await page.emulateMedia({ colorScheme: 'light' })
  await page.setViewportSize({ width: 1280, height: 800 })
  await dialog.getByRole('radio', { name: 'Conductor' }).click()
  await dialog.getByRole('checkbox', { name: 'Work on cart' }).click()
  await dialog.getByRole('button', { name: 'Import 1 workspace' }).click()
  await page.getByRole('button', { name: '1 imported' }).click()
  // The chat counts because the transcript of "cart" is there to be taken over.
  await page.getByText('1 task made and 1 chat taken over', { exact: true }).waitFor()
  await picture('finished')
  await page.getByRole('dialog', { name: 'Import' }).getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: '1 imported' }).waitFor({ state: 'detached' })

  const task = (await app.listTasks()).find(({ name }) => name === 'Work on cart')!
  const [session] = await agent.listTaskSessions(task.id)
  // The label is the title from the store, "The cart forgets", not "Cart" from the transcript.
  expect(session).toMatchObject({ label: 'The cart forgets', worktreePath: cart })
  await page.goto(`${server.origin}/#/task-detail/${task.id}`)
  await page.getByText('It has no cookie').waitFor()
  await picture('task')

  const repo = (await app.getRepos())[0]!
  await app.updateRepo(repo.id, { trusted: true })
  await agent.switchSessionStrategy(session!.id, 'terminal')
  await agent.sendPrompt(session!.id, 'Then give it one')
  // The new prompt has to turn up in the very file that was laid down before the import, which
  // shows that the old chat is continued and no fresh one begun.
  await expect.poll(() => readFileSync(join(server.home, kept), 'utf8'), { timeout: 60_000 }).toContain('give it one')
  expect([store, older].map((path) => readFileSync(path))).toEqual(bytes)
}, 300_000)
