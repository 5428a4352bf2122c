import { AxeBuilder } from '@axe-core/playwright'
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { openNewMachine } from './kit/new-machine.ts'
import { forwardOf } from './kit/set-up.ts'

const total = (sum: string) => `export const total = (prices) => ${sum}\n`
const sum = 'prices.reduce((sum, price) => sum + price, 0)'

/** What keeps somebody from using the page who can't see it well, or has no pointer. */
async function findBarriers(page: Page): Promise<string[]> {
  // An application window opens no further pages, in which Axe would put its findings together.
  const { violations } = await new AxeBuilder({ page }).setLegacyMode().analyze()
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`))
}

describe.skipIf(noWindows)(`a day's work${noWindows ? ` (skipped: ${noWindows})` : ''}`, () => {
  test('a first day: from an empty data folder over three tasks and a merged pull request to the next morning', async () => {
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
          'Why is it slow': [{ do: 'say', text: 'The checkout reads every picture twice.' }],
        },
      },
    })
    const { agent, colleague } = machine
    const { page } = await machine.start()
    const press = (name: string | RegExp, within: Pick<Page, 'getByRole'> = page) =>
      within.getByRole('button', { name, exact: true }).click()
    const barriers: Record<string, string[]> = {}
    async function look(name: string) {
      for (const colorScheme of ['dark', 'light'] as const) {
        await page.emulateMedia({ colorScheme, reducedMotion: 'reduce' })
        const found = await findBarriers(page)
        if (found.length > 0) barriers[`${name}, ${colorScheme}`] = found
        await page.screenshot({ path: `.cache/screenshots/day-${name}-${colorScheme}.png` })
      }
    }

    // Nobody is asked for an account on the way to the first answer.
    await press('Add your own agent')
    const addition = page.getByRole('dialog', { name: 'Add your own agent' })
    await addition.getByLabel('Name').fill('Scripted')
    await addition.getByLabel('Command').fill(agent.command)
    await addition.getByLabel('Arguments').fill(agent.args.join('\n'))
    await press('Add agent', addition)
    await press('Continue')
    for (const step of ['Repositories', 'Look']) await forwardOf(page, step).press('Enter')
    await page.getByRole('textbox', { name: 'What is to be done' }).focus()
    await page.keyboard.type('Round the total')
    await page.keyboard.press('Enter')
    await page.getByText('The total is rounded now.').waitFor()

    for (const prompt of ['Take gift cards', 'Why is it slow?']) {
      await press('New task')
      await page.keyboard.type(prompt)
      await page.keyboard.press('Enter')
      await page.getByRole('dialog', { name: 'New task' }).waitFor({ state: 'detached' })
    }
    await page.getByRole('tab', { name: /^Tasks/ }).click()
    const tasks = page.getByRole('region', { name: 'Tasks' })
    await tasks.getByRole('button', { name: 'Allow' }).waitFor()
    await look('tasks')
    await press('Allow', tasks)
    await expect.poll(() => tasks.getByText('New reply').count()).toBe(2)

    await tasks.getByText('Round the total').click()
    await page.getByRole('treeitem', { name: /^cart\.js/ }).click()
    const review = page.getByRole('dialog')
    await review.locator('[data-line]', { hasText: 'Math.round' }).hover()
    await review.locator('[data-utility-button]').click()
    await page.keyboard.type('In cents, please')
    await press('Send now', review)
    await review.locator('[data-line]', { hasText: '* 100' }).waitFor()
    await look('review')
    await press('Commit…', review)
    await review.getByLabel('Commit message').fill('Round the total')
    await review.getByRole('checkbox', { name: 'Stage all changes' }).click()
    await review.getByLabel('Commit message').press('Control+Enter')
    await review.getByText('1 commit ahead of origin/main').waitFor()
    await press('Close', review)

    const [before] = [await colleague.commit({ 'README.md': '# Shop\n' }, 'Say what it is')]
    await colleague.git('push', '--quiet', 'ada/shop', 'main')
    const branch = page.getByRole('region', { name: 'Branch status' })
    await press(/^Asks origin what is new/, branch)
    await press('Update', branch)
    await press('Prepare update', branch)
    await press('Apply', branch)
    await branch.getByText('round-the-total has everything from origin/main').waitFor()
    await press('Publish', branch)
    await branch.getByText('origin/round-the-total').waitFor()
    await colleague.git('fetch', '--quiet', 'ada/shop')
    expect(await colleague.git('log', '--format=%s %P', '-1', 'ada/shop/round-the-total')).toBe(
      `Round the total ${before}`,
    )

    expect({ complaints: machine.complaints, warnings: machine.readWarnings(), barriers }).toEqual({
      complaints: [],
      warnings: [],
      barriers: {},
    })
  }, 900_000)
})
