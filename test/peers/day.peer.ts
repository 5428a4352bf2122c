/*
 * Plays one long day in a real window, where each step builds on what the last one left: the tasks
 * asked for early on are approved, reviewed, committed, rebased and merged later. The agent
 * program is the real one and talks to a model started here, which also records its requests.
 * Orvane is killed and started once in between, so `program` and `page` are replaced halfway.
 * Warnings are checked before the conflict, complaints at the very end.
 */
import assert from 'node:assert/strict'
import { delimiter, dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { openNewMachine } from '#test/kit/new-machine.ts'
import { passSetUp } from '#test/kit/set-up.ts'
import { installPinned } from './agents/install.ts'
import { closingSentence, startModel, writeWord } from './agents/model.ts'
import { claudeCode } from './agents/programs.ts'
import type { Peer } from './run.ts'

/** Claude Code tells its model where it works. */
const fileFor = (body: object) =>
  join(/orking directory: ([^\\"\s]+)/.exec(JSON.stringify(body))?.[1] ?? '', 'hello.txt')

export default {
  what: 'a first day with Claude Code in a window: three tasks, a permission, a review, a conflict, a merged pull request and a restart',
  async run() {
    await using model = await startModel(fileFor, claudeCode.dialects)
    // The pinned program's folder comes first, so it is found before another one of the same name.
    const PATH = [dirname(installPinned(claudeCode)), process.env.PATH].join(delimiter)
    await using machine = await openNewMachine({
      files: { 'README.md': '# Shop\n' },
      script: { prompts: {} },
      // In containers this variable may promise freedoms that the program then refuses.
      env: { IS_SANDBOX: undefined, PATH, ...claudeCode.setUp(model.address).env },
    })
    let { program, page } = await machine.start()
    // Raised before use, so the first picture is number 1, and the count runs on over the restart.
    let pictures = 0
    const look = () => page.screenshot({ path: `.cache/screenshots/peer-day-${++pictures}.png` })
    // The default for `within` is evaluated at each call, so after the restart it is the new page.
    // `exact` matters for names given as strings: `Allow` does not match a longer label that
    // contains it.
    const press = (name: string | RegExp, within: Pick<Page, 'getByRole'> = page) =>
      within.getByRole('button', { name, exact: true }).click()
    // Without a mode, the composer's own choice stands. It returns only once the dialog is gone,
    // so that the next step meets the page and not the composer.
    async function startTask(prompt: string, mode?: string) {
      await press('New task')
      const composer = page.getByRole('dialog', { name: 'New task' })
      if (mode) {
        await composer.getByRole('button', { name: /^Mode: / }).click()
        await page.getByRole('option', { name: mode }).click()
      }
      await composer.getByRole('textbox', { name: 'What is to be done' }).fill(prompt)
      await press('Start task', composer)
      await composer.waitFor({ state: 'detached' })
    }
    // A function, so that each use looks in the current `page`, also after the restart.
    const tasks = () => page.getByRole('region', { name: 'Tasks' })
    try {
      await passSetUp(page)
      await page.getByRole('textbox', { name: 'What is to be done' }).fill('First question')
      await page.keyboard.press('Enter')
      await page.getByRole('paragraph').getByText(closingSentence).waitFor()
      console.log('  answers the first task of a newcomer')

      // In this mode it asks before it writes. The next task begins in it, too.
      await startTask(`${writeWord} the greeting`, 'Manual')
      await startTask(`${writeWord} another one`)
      await page.getByRole('tab', { name: /^Tasks/ }).click()
      // `nth` counts from zero: the second button is there only when both tasks ask. After one
      // click its disappearance shows that a single question is left.
      await tasks().getByRole('button', { name: 'Allow' }).nth(1).waitFor()
      await look()
      await tasks().getByRole('button', { name: 'Allow' }).first().click()
      await tasks().getByRole('button', { name: 'Allow' }).nth(1).waitFor({ state: 'detached' })
      console.log('  is answered from the dashboard')

      // One question is still open when the program is killed. The window that comes next must
      // offer it again, and as the only one, since a click on a locator with two matches fails.
      await program.kill()
      ;({ program, page } = await machine.start())
      await page.getByRole('tab', { name: /^Tasks/ }).click()
      await press('Allow', tasks())
      await tasks().getByRole('button', { name: 'Allow' }).waitFor({ state: 'detached' })
      await look()
      console.log('  goes on after a crash of Orvane in the middle of its turn')

      await tasks().getByText('another one').click()
      await page.getByRole('treeitem', { name: /^hello\.txt/ }).click()
      const review = page.getByRole('dialog')
      await review.locator('[data-line]', { hasText: 'hello from the agent' }).hover()
      await review.locator('[data-utility-button]').click()
      // These keys go to whatever has the focus, so the click before has to have opened the field
      // for the comment.
      await page.keyboard.type('Third question')
      await press('Send now', review)
      await look()
      await press('Commit…', review)
      await review.getByLabel('Commit message').fill('Greet')
      await review.getByRole('checkbox', { name: 'Stage all changes' }).click()
      await review.getByLabel('Commit message').press('Control+Enter')
      await review.getByText('1 commit ahead of origin/main').waitFor()
      await press('Close', review)
      // Looks at what the model was sent, not at the page, so the comment must have made its way
      // through the agent.
      const sent = JSON.stringify(model.requests.map(({ body }) => body.messages))
      assert(sent.includes('Third question'))
      console.log('  gets a comment on a line, and its file is committed')
      // Git's stop at a conflict is one.
      assert.deepEqual(machine.readWarnings(), [])

      const { colleague } = machine
      // Changes the file that the task has committed as well, and pushes it to `main`, so the
      // rebase below stops at exactly one conflict.
      await colleague.commit({ 'hello.txt': 'hello from a colleague\n' }, 'Greet, too')
      await colleague.git('push', '--quiet', 'ada/shop', 'main')
      const branch = page.getByRole('region', { name: 'Branch status' })
      await press(/^Asks origin what is new/, branch)
      await press('Review conflicts', branch)
      await press('Rebase with Git')
      await branch.getByText('Rebase paused, 1 conflict').waitFor()
      await look()
      await page.getByRole('treeitem', { name: /^hello\.txt/ }).click({ button: 'right' })
      await page.getByRole('menuitem', { name: 'Use incoming version' }).click()
      // The menu item and the button that confirms it have the same name, so the button is sought
      // in the dialog alone.
      await press('Use incoming version', page.getByRole('alertdialog'))
      await press('Continue rebase', branch)
      await press('Publish', branch)
      await press('Create pull request', branch)
      // The token is asked for on the way to the proposal, whose dialog opens only after it is
      // entered.
      await page.getByRole('dialog', { name: 'Connect GitHub' }).getByRole('textbox').fill(machine.token)
      await page.keyboard.press('Enter')
      const proposal = page.getByRole('dialog', { name: 'Create pull request' })
      await proposal.getByLabel('Title').fill('Greet')
      await press('Create pull request', proposal)
      await press('Merge…', branch)
      await press('Merge', page.getByRole('dialog', { name: 'Manage pull request' }))
      await branch.getByText('Merged into origin/main').waitFor()
      await look()
      console.log('  is led from a conflict to the merged pull request')

      assert.match(await machine.startBeside(), /its window comes to the front/)
      console.log('  comes to the front when it is started again')
      assert.deepEqual(machine.complaints, [])
    } finally {
      // Also runs when a step has failed, so the last picture shows where the day stopped.
      await look()
    }
  },
} satisfies Peer
