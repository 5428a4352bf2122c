/*
 * Takes three screenshots of the running product for docs/pictures. drawPictures makes a small
 * shop repository, starts a server with a scripted agent and signs a browser in, then launches one
 * task for each prompt of the work table through the page's own client. Each task must reach its
 * expected state before the next one starts, and each picture waits for the elements it is meant
 * to show. The prompts are therefore keys for the script, the task names and the states alike, and
 * must agree in all places.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { Step } from '#test/kit/agent/script.ts'
import { startBrowser } from '#test/kit/browser.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { pageClient } from '#test/kit/requests.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import { root } from '../setup/packages.js'
import { runStoppable } from './stoppable.ts'

const folder = join(root, 'docs', 'pictures')

/**
 * What the repository holds at first. The agent's edit replaces it by the text below, and the
 * difference between both is what the picture of the changes shows.
 */
const cart = `export function total(items, discount) {
  const sum = items.reduce((sum, { price, count }) => sum + price * count, 0)
  return sum - sum * discount
}
`
/**
 * The page is searched for "Rounds once" before the last picture, so the first line must keep
 * these words.
 */
const mendedCart = `/** In cents. Rounds once, at the end, so that no cent is lost on the way. */
export function total(items, discount = 0) {
  const sum = items.reduce((sum, { price, count }) => sum + price * count, 0)
  return Math.round(sum * (1 - discount))
}
`
/**
 * Three items at 999 cents make 2997. Less a tenth that is 2697.3, which the mended function
 * rounds to 2697 and the first one returns as it is.
 */
const cartTest = `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { total } from '../src/cart.js'

test('a discount never leaves half a cent', () => {
  assert.equal(total([{ price: 999, count: 3 }], 0.1), 2697)
})
`

/** What the agent does for each prompt. */
const work: Record<string, Step[]> = {
  'The total of a cart is off by a cent when there is a discount.': [
    { do: 'tool', call: { title: 'Read src/cart.js', kind: 'read' } },
    { do: 'plan', entries: ['Find where it rounds', 'Round once, at the end', 'Test it with an odd price'] },
    { do: 'edit', path: 'src/cart.js', text: mendedCart },
    { do: 'edit', path: 'test/cart.test.js', text: cartTest },
    { do: 'tool', call: { title: 'npm test', kind: 'execute' } },
    {
      do: 'say',
      text: 'The total was never rounded, so a discount could leave half a cent. It is now **rounded once, at the end**, and a test with an odd price keeps it so.\n\nNothing else calls `total` with a discount of its own.',
    },
  ],
  'Let people pay with gift cards.': [
    { do: 'think', text: 'The checkout takes one way to pay. Gift cards need a second one for the rest.' },
    { do: 'tool', call: { title: 'npm install gift-cards', kind: 'execute' }, permission: {} },
  ],
  'Find out why the checkout is slow on phones.': [
    { do: 'tool', call: { title: 'npm run profile', kind: 'execute' } },
    { do: 'hang' },
  ],
  'Write the release notes.': [{ do: 'say', text: 'They stand in `CHANGELOG.md`, newest first.' }],
}

/** Draws the pictures of the README anew, from the product itself. */
export default (): Promise<number> => runStoppable(drawPictures)

async function drawPictures(): Promise<number> {
  mkdirSync(folder, { recursive: true })
  // What is declared with using is released in reverse order, also after an error: the browser
  // goes first, then the server, the scripted agent and the repository.
  using repository = await createRepository({ 'README.md': '# Shop\n', 'src/cart.js': cart })
  await repository.addRemote()
  using scripted = scriptedAgent({ prompts: work })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1360, height: 820 })
  // The token exists only after signIn. With it, the client below makes its requests in the same
  // session as the page.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const { app, agent } = pageClient(server.origin, token!)
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path, name: 'shop' })
  await app.updateRepo(repoId, { trusted: true })
  // The fields after the spread win over those of the same name in scripted.
  const agents = [{ id: 'a', name: 'My agent', ...scripted, env: {}, kind: 'acp' }]
  await app.setSetting(customAgentsKey, JSON.stringify(agents))

  // The states that tasks come to rest in. The prompt that begins with "Find" ends its script by
  // hanging, so its task stays running.
  const states = { 'Write the release notes.': 'unread', 'Let people pay with gift cards.': 'waiting' }
  let first = ''
  // Goes from the last prompt to the first, so the cart's task is launched last and its id is what
  // remains in first for the second picture.
  for (const prompt of Object.keys(work).toReversed()) {
    // Drops the full stop and whatever follows "when": the first prompt becomes "The total of a
    // cart is off by a cent", and its branch the-total-of-a-cart-is-off-by-a-cent.
    const taskName = prompt.replace(/ when .*|\.$/g, '')
    const branchName = taskName.toLowerCase().replaceAll(' ', '-')
    const repos = [{ repoId, repoPath, strategy: 'new-branch', branchName } as const]
    const { task } = await app.launchTask({ adapterId: 'custom:a', taskName, prompt, repos })
    first = task.id
    const wanted = (states as Record<string, string>)[prompt] ?? (prompt.startsWith('Find') ? 'running' : 'unread')
    await waitUntil(
      async () => (await agent.listSessions()).find(({ taskId }) => taskId === task.id)?.state === wanted,
      {
        what: `"${taskName}" to be ${wanted}`,
      },
    )
  }

  await page.goto(`${server.origin}/#/dashboard?seg=tasks`)
  const tasks = page.getByRole('region', { name: 'Tasks' })
  await tasks.getByRole('group', { name: /^Answers for/ }).waitFor()
  // Two tasks end unread, the cart and the release notes. Another task of that kind in the work
  // table changes this number.
  await tasks.getByRole('button', { name: /^Unread\s*2/ }).waitFor()
  // This notice has to be gone first, or it would be in the picture.
  await page.getByText(/Needs your permission/).waitFor({ state: 'detached' })
  // Takes the pointer to the corner, so that nothing is drawn as hovered.
  await page.mouse.move(0, 0)
  await page.screenshot({ path: join(folder, 'dashboard.png') })

  await page.goto(`${server.origin}/#/task-detail/${first}`)
  await page.getByText('rounded once, at the end').waitFor()
  await page.getByRole('treeitem', { name: /^cart\.js/ }).waitFor()
  await page.screenshot({ path: join(folder, 'task.png') })

  await page.getByRole('treeitem', { name: /^cart\.js/ }).click()
  await page.getByRole('dialog', { name: 'Changes' }).getByText('Rounds once').waitFor()
  await page.screenshot({ path: join(folder, 'changes.png') })
  console.log(`The pictures lie in ${folder}.`)
  return 0
}
