/*
 * Checks that an account gets a label only when a second account of the same agent stands beside
 * it. In the second row the agents are 'a' and 'b', so just one account counts for 'a', and the
 * null result reads as undefined through `?.label`.
 */
import { expect, test } from 'vitest'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { continueAsAccount, type AgentOption } from './continue-as.tsx'

const account = (id: string, agentId: string): AgentOption => ({
  id,
  name: id,
  agentId,
  agentName: 'Agent',
  account: { label: `${id}@example.com` },
})

test.each([
  {
    name: 'one of two accounts',
    options: [account('work', 'a'), account('home', 'a')],
    label: 'Agent · work@example.com',
  },
  { name: 'the only account of its agent', options: [account('work', 'a'), account('home', 'b')], label: undefined },
  {
    name: 'an option without an account',
    options: [{ id: 'work', name: 'Work' }, account('home', 'a')],
    label: undefined,
  },
])('a session on $name', ({ options, label }) => {
  const groups = [{ id: 'account', selectedId: 'work', options }]
  expect(continueAsAccount(groups, translateToEnglish)?.label).toBe(label)
})
