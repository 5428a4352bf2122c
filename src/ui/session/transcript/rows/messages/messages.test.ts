/*
 * Checks two pieces of wording without drawing a row: which part of a thought is displayed, and
 * how the two accounts of a move are named.
 */
import { expect, test } from 'vitest'
import type { AgentAccount } from '#common/agents/account-switch.ts'
import { accountNames } from './account-move-notice.tsx'
import { showsThought, thoughtDisplayText } from './thought-text.ts'

// A bold line is kept only if words follow it before the next heading, so '**Plan**' goes when
// '**Looking**' comes right after it. An unclosed '**Ne' at the end counts as a heading too, but a
// list item such as '* Two' doesn't.
test.each([
  {
    name: 'a heading with words under it',
    thought: '**Plan**\n\nFirst the tests.',
    shown: '**Plan**\n\nFirst the tests.',
  },
  { name: 'headings alone', thought: '**Plan**\n\n**Looking**', shown: '' },
  { name: 'a heading before another one', thought: '**Plan**\n\n**Looking**\n\nHere.', shown: '**Looking**\n\nHere.' },
  { name: 'a heading at the end', thought: 'Here.\n\n**Next**', shown: 'Here.' },
  { name: 'a heading that is being written', thought: 'Here.\n\n**Ne', shown: 'Here.' },
  { name: 'the last item of a list', thought: '* One\n\n* Two', shown: '* One\n\n* Two' },
  { name: 'nothing', thought: ' \n\n ', shown: '' },
])('a thought shows no heading without words: $name', ({ thought, shown }) => {
  expect(thoughtDisplayText(thought)).toBe(shown)
  // Both functions must agree, or a row would appear with nothing in it.
  expect(showsThought(thought)).toBe(shown !== '')
})

// A label goes before a login, which keeps two accounts with the login 'ada' apart.
test.each([
  { name: 'by their logins', logins: ['ada', 'grace'], labels: ['', ''], names: { from: 'ada', to: 'grace' } },
  { name: 'as people named them', logins: ['ada', null], labels: ['', 'Work'], names: { from: 'ada', to: 'Work' } },
  { name: 'apart with one login', logins: ['ada', 'ada'], labels: ['Own', ''], names: { from: 'Own', to: 'ada' } },
])('the accounts of a move are named $name', ({ logins, labels, names }) => {
  const accounts = [
    { id: 'cli', baseAdapterId: 'a', isCli: true, label: labels[0]!, login: logins[0]! },
    { id: 'work', baseAdapterId: 'a', isCli: false, label: labels[1]!, login: logins[1]! },
  ] satisfies AgentAccount[]
  // A null source stands for the account with isCli set.
  expect(accountNames({ fromAccountId: null, toAccountId: 'work' }, accounts, 'Agent')).toEqual(names)
  // An account that isn't in the list leaves the move without names.
  expect(accountNames({ fromAccountId: null, toAccountId: 'gone' }, accounts, 'Agent')).toBeUndefined()
})
