/*
 * Plays one person's first day in a single long run against the real program: three tasks with a
 * scripted agent, a review with a commit, two merged pull requests, an agent in a terminal, a
 * restart and a look back. Every step builds on what the earlier ones left behind, such as
 * branches, issue numbers and replies, so the order can't be changed freely. On the way,
 * screenshots are taken and accessibility findings gathered in one record. That record is judged
 * only at the end, together with the machine's complaints and warnings.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { AxeBuilder } from '@axe-core/playwright'
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { temporaryFolder, writeFiles } from './kit/folders.ts'
import { openNewMachine } from './kit/new-machine.ts'
import { pagePatienceMs } from './kit/browser.ts'
import { passSetUp } from './kit/set-up.ts'
import { addAgent } from './kit/start-screen.ts'

/**
 * For the two polls that watch the remote and the disk instead of the page. Without it they would
 * get only the default time of expect.poll.
 */
const patience = { timeout: pagePatienceMs }

/**
 * Builds the whole of cart.js as one line, so an edit to the sum shows up in the review as one
 * changed line that a locator can find by its text.
 */
const total = (sum: string) => `export const total = (prices) => ${sum}\n`
const sum = 'prices.reduce((sum, price) => sum + price, 0)'

/** What keeps somebody from using the page who can't see it well, or has no pointer. */
async function findBarriers(page: Page): Promise<string[]> {
  // An application window opens no further pages, in which Axe would put its findings together.
  const { violations } = await new AxeBuilder({ page }).setLegacyMode().analyze()
  // Gives one string for each offending element, not for each rule, so a rule broken in three
  // places is listed three times. Findings of lesser impact are dropped, and the markup is cut to
  // 200 characters to keep a failure readable.
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`))
}

describe.skipIf(noWindows)(`a day's work${noWindows ? ` (skipped: ${noWindows})` : ''}`, () => {
  test('a first day: from an empty data folder over three tasks and a merged pull request to the next morning', async () => {
    // Declared before the machine because the script below needs its path. Disposal runs in
    // reverse order, so the machine goes before the folder that its agent may still be watching.
    using signs = temporaryFolder()
    await using machine = await openNewMachine({
      files: { 'cart.js': total(sum) },
      script: {
        prompts: {
          'In cents, please': [{ do: 'edit', path: 'cart.js', text: total(`Math.round(${sum} * 100)`) }],
          'Round the total': [
            { do: 'edit', path: 'cart.js', text: total(`Math.round(${sum})`) },
            { do: 'say', text: 'The total is rounded now.' },
          ],
          'Take gift cards': [
            { do: 'tool', call: { title: 'npm install gift-cards', kind: 'execute' }, permission: {} },
            { do: 'say', text: 'Gift cards are taken.' },
          ],
          'Why is it slow': [
            // A reply is new only to somebody who has left the conversation.
            { do: 'wait-for-file', path: join(signs.path, 'left') },
            { do: 'say', text: 'The checkout reads every picture twice.' },
          ],
          'implement this task': [
            { do: 'edit', path: 'footer.js', text: 'export const footer = 1\n' },
            { do: 'run', command: 'git add . && git commit --quiet -m "Hold the footer"' },
            { do: 'say', text: 'The footer stands still.' },
          ],
        },
      },
    })
    // The colleague and the machine's GitHub act from outside the program, so the test can change
    // the remote without the page having done it.
    const { agent, colleague, github, home } = machine
    // Both are reassigned after the restart. The helpers below read the page at each call, default
    // parameter included, and so work on the second window too.
    let { program, page } = await machine.start()
    // Playwright ignores `exact` for a regular expression. Buttons whose names go on with changing
    // text are therefore found by a pattern anchored at the start.
    const press = (name: string | RegExp, within: Pick<Page, 'getByRole'> = page) =>
      within.getByRole('button', { name, exact: true }).click()
    const choose = (role: 'menuitem' | 'option', name: string) => page.getByRole(role, { name, exact: true }).click()
    // Gets an entry only where something was found, under a key such as "tasks, dark". A day
    // without findings leaves it empty, which the last expectation relies on.
    const barriers: Record<string, string[]> = {}
    // Checks the page in both colour schemes, since contrast may fail in just one of them. It
    // waits until the computed style has changed, or Axe could still judge the previous colours.
    // Findings are noted and not thrown, so the rest of the day still runs.
    async function look(name: string) {
      for (const colorScheme of ['dark', 'light'] as const) {
        await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
        await expect
          .poll(() => page.evaluate('getComputedStyle(document.documentElement).colorScheme'))
          .toBe(colorScheme)
        const found = await findBarriers(page)
        if (found.length > 0) barriers[`${name}, ${colorScheme}`] = found
        await page.screenshot({ path: `.cache/screenshots/day-${name}-${colorScheme}.png` })
      }
    }

    // Nobody is asked for an account on the way to the first answer.
    await passSetUp(page)
    await addAgent(page, { name: 'Scripted', ...agent })
    await page.getByRole('textbox', { name: 'What is to be done' }).fill('Round the total')
    await page.keyboard.press('Enter')
    await page.getByText('The total is rounded now.').waitFor()

    // The text is typed without naming a field, so the dialog must have taken the focus. It also
    // has to be gone before the next round, which presses the same button again.
    for (const prompt of ['Take gift cards', 'Why is it slow?']) {
      await press('New task')
      await page.keyboard.type(prompt)
      await page.keyboard.press('Enter')
      await page.getByRole('dialog', { name: 'New task' }).waitFor({ state: 'detached' })
    }
    await page.getByRole('tab', { name: /^Tasks/ }).click()
    const tasks = page.getByRole('region', { name: 'Tasks' })
    await tasks.getByRole('button', { name: 'Allow' }).waitFor()
    // Releases the answer to "Why is it slow?" only now that the list of tasks is open and that
    // conversation is left. Written earlier, the reply might count as read.
    writeFiles(signs.path, { left: '' })
    await tasks.getByText('New reply').waitFor()
    // The list asks already.
    await page.getByText(/Needs your permission/).waitFor({ state: 'detached' })
    await look('tasks')
    await press('Allow', tasks)
    // The second new reply is "Gift cards are taken.", which the script holds back until the
    // permission is given. The first is the answer about the pictures.
    await expect.poll(() => tasks.getByText('New reply').count()).toBe(2)

    await tasks.getByText('Round the total').click()
    await page.getByRole('treeitem', { name: /^cart\.js/ }).click()
    const review = page.getByRole('dialog')
    // The button for a remark is sought only once the pointer rests on the changed line. The
    // remark is then typed into whatever has the focus.
    await review.locator('[data-line]', { hasText: 'Math.round' }).hover()
    await review.locator('[data-utility-button]').click()
    await page.keyboard.type('In cents, please')
    await press('Send now', review)
    // The remark reaches the agent as a prompt, and its scripted edit turns Math.round(sum) into
    // Math.round(sum * 100). Seeing "* 100" proves that the open review follows the agent's new
    // edit.
    await review.locator('[data-line]', { hasText: '* 100' }).waitFor()
    await look('review')
    await press('Commit…', review)
    await review.getByLabel('Commit message').fill('Round the total')
    await press('Stage all changes', review)
    await review.getByLabel('Commit message').press('Control+Enter')
    await review.getByText('1 commit ahead of origin/main').waitFor()
    await press('Close', review)

    // Moves main on while the task's branch already has its own commit, so the two have diverged
    // and the update has real work to do.
    const base = await colleague.commit({ 'README.md': '# Shop\n' }, 'Say what it is')
    await colleague.git('push', '--quiet', 'ada/shop', 'main')
    const branch = page.getByRole('region', { name: 'Branch status' })
    // The colleague's push happened outside the program, so origin has to be asked before there is
    // an update to offer.
    await press(/^Asks origin what is new/, branch)
    await press('Update', branch)
    await press('Prepare update', branch)
    await press('Apply', branch)
    await branch.getByText('round-the-total has everything from origin/main').waitFor()
    await press('Publish', branch)
    await branch.getByText('origin/round-the-total').waitFor()
    await colleague.git('fetch', '--quiet', 'ada/shop')
    // %P lists the parents. A single parent equal to the colleague's commit shows that the work
    // was put on top of it; a merge commit would have two parents and another subject.
    expect(await colleague.git('log', '--format=%s %P', '-1', 'ada/shop/round-the-total')).toBe(
      `Round the total ${base}`,
    )

    // The work comes from a host, and goes back there.
    github.addIssue('ada/shop', { title: 'The footer jumps', assignees: ['ada'] })
    // The issue has taken number 1, so this pull request becomes #2 and the later one #3. The
    // patterns further down depend on that order.
    await press('Create pull request', branch)
    await page.getByRole('dialog', { name: 'Connect GitHub' }).getByRole('textbox').fill(machine.token)
    await page.keyboard.press('Enter')
    const proposal = page.getByRole('dialog', { name: 'Create pull request' })
    await proposal.getByLabel('Title').fill('Round the total')
    await press('Create pull request', proposal)
    await press('Merge…', branch)
    const merge = page.getByRole('dialog', { name: 'Manage pull request' }).getByRole('button', { name: 'Merge' })
    // What GitHub does then.
    await colleague.git('push', '--quiet', 'ada/shop', 'ada/shop/round-the-total:main')
    // Matches the button only while it has the focus, so this waits for the dialog to put it there
    // and proves that Enter alone is enough to merge.
    await merge.and(page.locator(':focus')).press('Enter')
    await branch.getByText('Merged into origin/main').waitFor()
    await branch.getByRole('button', { name: 'Archive task' }).waitFor()
    await page.getByRole('heading', { name: 'No commits' }).waitFor()
    await page.getByRole('tab', { name: 'To do' }).click()
    await press(/^#1 The footer jumps/)
    await press('Implement')
    // This reply comes from the script's "implement this task" entry. The agent commits the footer
    // itself, so no review is needed before publishing.
    await page.getByText('The footer stands still.').waitFor()
    const worktree = join(home, 'OrvaneWork/worktrees/shop/1-the-footer-jumps')
    expect(existsSync(worktree)).toBe(true)
    await look('issue')
    await press('Actions for 1-the-footer-jumps')
    await choose('menuitem', 'Publish')
    // Asks the remote itself, because a branch shown as published on the page would not prove that
    // the push arrived.
    await expect.poll(() => colleague.git('ls-remote', 'ada/shop'), patience).toContain('1-the-footer-jumps')
    await press('Create pull request')
    const creation = page.getByRole('dialog', { name: 'Create pull request' })
    await creation.getByLabel('From branch').fill('1-the-footer-jumps')
    await creation.getByLabel('Title').fill('Hold the footer')
    await press('Create pull request', creation)
    await press(/^#3 Hold the footer/)
    await press('Manage pull request')
    await press('Merge')
    await page.getByRole('button', { name: /^#1 The footer jumps.*Done/ }).waitFor()
    await press('More actions', page.getByRole('region', { name: '#1 The footer jumps' }))
    await choose('menuitem', 'Archive task')
    await page.getByRole('checkbox', { name: 'Delete worktree' }).click()
    await press('Archive')
    await expect.poll(() => existsSync(worktree), patience).toBe(false)

    // An agent in a terminal works on while Orvane is closed.
    await press('New task')
    const launcher = page.getByRole('dialog', { name: 'New task' })
    await press(/^Agent: /, launcher)
    await choose('option', 'Claude Code')
    await press(/^Agent settings/, launcher)
    await press('Runs in: Chat')
    await choose('option', 'Terminal')
    // Closes the agent's settings only. The launcher has to stay open, as its text field is filled
    // next.
    await page.keyboard.press('Escape')
    await launcher.getByRole('textbox', { name: 'What is to be done' }).fill('Watch the shop UNTIL:morning')
    await page.keyboard.press('Enter')
    await page.getByText('Claude Code · Running').waitFor()
    await page.keyboard.press('Control+q')
    // The page goes while it is pressed.
    await press('Quit Orvane', page.getByRole('alertdialog')).catch(() => {})
    // An exit code of 0 shows that the program ended in an orderly way and did not crash while the
    // terminal's agent was running.
    expect(await program.exited).toMatchObject({ code: 0 })
    ;({ program, page } = await machine.start())
    await page.getByText('Claude Code · Running').waitFor()
    // The agent was told to watch UNTIL:morning, and this file ends its wait. It is written after
    // "Running" was seen in the second window, so the agent must have outlived the restart.
    writeFileSync(join(home, 'morning'), '')
    await page.getByText(/Claude Code · (Idle|Unread)/).waitFor()
    await look('terminal')

    await page.keyboard.press('F1')
    // These words stand only in the agent's reply from before the restart, so finding them shows
    // that conversations are kept and searched beyond one run.
    await page.keyboard.type('every picture')
    await page.getByRole('option', { name: /^Search conversations/ }).click()
    await page.getByRole('option', { name: 'The checkout reads every picture twice.' }).click()
    const conversation = page.getByRole('region', { name: 'Conversation' })
    await conversation.getByText('The checkout reads every picture twice.').waitFor()
    await press('Insights')
    const agents = page.getByRole('region', { name: 'Agents and models' })
    await agents.getByRole('row', { name: /^Scripted/ }).waitFor()
    await agents.getByRole('row', { name: /^Claude Code/ }).waitFor()
    await look('insights')

    // Compared as one object, so a single failure shows complaints, warnings and barriers side by
    // side.
    expect({ complaints: machine.complaints, warnings: machine.readWarnings(), barriers }).toEqual({
      complaints: [],
      warnings: [],
      barriers: {},
    })
  }, 900_000)
})
