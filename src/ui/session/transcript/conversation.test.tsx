import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { call, end, news, prompt, say } from './stream/testing/test-updates.ts'
import { activeMatch, findField, isInSight, openConversation, turns } from './testing/open-conversation.tsx'

async function find(query: string) {
  await userEvent.keyboard('{Control>}f{/Control}')
  await findField().fill(query)
}

const longOutput = Array.from({ length: 1200 }, (_, line) => `line ${line}${line === 300 ? ' the hidden needle' : ''}`)
const change = Array.from({ length: 400 }, (_, line) => `const value${line} = ${line === 390 ? 'haystackWord' : line}`)

test.each([
  { name: 'in a reply far above', query: 'one of a kind', more: [prompt('Hi'), say('It is **one** of a kind.')] },
  {
    name: 'in a closed step of a folded row',
    query: 'odd colours',
    more: [
      call('one', { title: 'Look', status: 'completed' }),
      call('two', { title: 'Read', status: 'completed', rawOutput: 'There are odd colours in here' }),
    ],
  },
  {
    name: 'behind the cut of an output of 1,200 lines',
    query: 'hidden needle',
    more: [call('out', { title: 'Run', kind: 'execute', status: 'completed', rawOutput: longOutput.join('\n') })],
  },
  {
    name: 'behind the cut of a long change',
    query: 'haystackword',
    more: [
      call('edit', { title: 'Write values.ts', kind: 'edit', status: 'completed' }),
      news('edit', { content: [{ type: 'diff', path: '/x/values.ts', oldText: null, newText: change.join('\n') }] }),
    ],
  },
])('a word is found, painted and brought into sight $name', async ({ query, more }) => {
  await openConversation([...more, end(), ...turns(1000)])
  await expect.element(page.getByText('999: why does')).toBeVisible()
  await find(query)
  await expect.element(page.getByText('1 of 1')).toBeVisible()
  await expect.poll(() => isInSight(activeMatch())).toBe(true)
  expect(activeMatch()!.toString().toLowerCase()).toBe(query)
})
