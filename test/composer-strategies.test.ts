/*
 * Goes through the ways in which the composer can place a task, and compares the choice with where
 * the agent really ends up. A first task brings the repository into the composer. Then each case
 * sets the mode, branch and worktree switch, starts a task, and reads the working folder from the
 * agent's latest session request. Git tells which branch and commit that folder is on.
 */
import { expect, test } from 'vitest'
import { startBrowser } from './kit/browser.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

interface Case {
  mode: 'New branch' | 'Use it' | 'As it is now'
  /**
   * Without a branch the test closes the picker with Escape and keeps what the composer proposes.
   */
  branch?: string
  /** The switch between a worktree and the repository's own folder. */
  worktree: 'on' | 'off' | 'held on' | 'held off'
  worksIn: 'a new folder' | 'the repository' | 'the other worktree'
  /**
   * The value 'a new branch' stands for any name other than main, free, feature and held.
   */
  on: string
  /** The agent finds what only that branch has. */
  hasFeature?: true
}

/**
 * The order matters, because the rounds share one repository. The three that work in its own
 * folder and expect main or a new start come in sequence: main stays checked out until the round
 * with free switches it. The last round therefore starts with free checked out, and finding no
 * feature there proves that it began from main.
 */
const cases: Case[] = [
  { mode: 'New branch', worktree: 'on', worksIn: 'a new folder', on: 'a new branch' },
  {
    mode: 'New branch',
    branch: 'feature',
    worktree: 'on',
    worksIn: 'a new folder',
    on: 'a new branch',
    hasFeature: true,
  },
  { mode: 'Use it', branch: 'feature', worktree: 'on', worksIn: 'a new folder', on: 'feature', hasFeature: true },
  { mode: 'Use it', branch: 'held', worktree: 'held on', worksIn: 'the other worktree', on: 'held' },
  { mode: 'Use it', branch: 'main', worktree: 'held off', worksIn: 'the repository', on: 'main' },
  { mode: 'As it is now', worktree: 'off', worksIn: 'the repository', on: 'main' },
  { mode: 'Use it', branch: 'free', worktree: 'off', worksIn: 'the repository', on: 'free', hasFeature: true },
  // It starts from the default branch, and not from the one that is checked out.
  { mode: 'New branch', worktree: 'off', worksIn: 'the repository', on: 'a new branch' },
]

test('the agent works on the branch and in the folder that the composer says', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  const git = (...args: string[]) => repository.git(...args)
  await repository.addBranch('feature', { 'feature.txt': 'New\n' })
  // The branch free points to this same commit, so hasFeature holds for it as well.
  const feature = await git('rev-parse', 'feature')
  await git('branch', 'free', 'feature')
  const elsewhere = await repository.addWorktree('held')
  using agent = scriptedAgent()
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'Begin' })
  await page.getByText('You said: Begin').waitFor()

  const folders = { 'the repository': repository.path, 'the other worktree': elsewhere }
  for (const [index, { mode, branch, worktree, worksIn, on, hasFeature = false }] of cases.entries()) {
    await page.goto(server.origin)
    const chip = page.getByRole('group', { name: 'repository' })
    await chip.getByRole('button').first().click()
    await page.getByRole('button', { name: mode, exact: true }).click()
    if (branch) await page.getByRole('dialog').getByRole('button', { name: branch }).click()
    else await page.keyboard.press('Escape')
    const ownFolder = chip.getByRole('switch')
    // A held switch can't be changed, and neither can the one of 'As it is now'. For 'held on' the
    // test expects aria-disabled to be 'true' and the switch to be on; for a plain 'on' the
    // attribute is missing.
    const isFixed = worktree.startsWith('held') || mode === 'As it is now'
    const message = `${mode} ${branch}`
    await expect.poll(() => ownFolder.getAttribute('aria-disabled'), { message }).toBe(isFixed ? 'true' : null)
    // A switch that can be changed starts as on, so only 'off' needs a click.
    if (!isFixed && worktree === 'off') await ownFolder.click()
    await expect.poll(() => ownFolder.isChecked(), { message }).toBe(worktree.endsWith('on'))
    if (mode === 'New branch' && worktree === 'off') await chip.getByText('New branch from main').waitFor()
    await startTask(page, { prompt: `Round ${index}` })
    await page.getByText(`You said: Round ${index}`).waitFor()

    // The agent's record covers the earlier rounds too, so the last entry counts. The reply
    // awaited above guarantees that it has arrived.
    const { cwd } = agent.received('session/new').at(-1)!.params as { cwd: string }
    const current = await git('-C', cwd, 'branch', '--show-current')
    // The message is part of both objects, so a failure names its case.
    expect({
      message,
      worksIn: Object.entries(folders).find(([, path]) => path === cwd)?.[0] ?? 'a new folder',
      on: ['main', 'free', 'feature', 'held'].includes(current) ? current : 'a new branch',
      hasFeature: (await git('-C', cwd, 'rev-parse', 'HEAD')) === feature,
    }).toEqual({ message, worksIn, on, hasFeature })
  }
}, 400_000)
