/*
 * Checks the way of a custom agent from stored JSON to the edit form and back. Stored entries are
 * read leniently, while a form with a bad variable line yields no agent at all. The last test
 * chains the form functions as an edit would, to show that sealed values survive without reaching
 * the form.
 */
import { expect, test } from 'vitest'
import {
  customAgentFromForm,
  isCustomAgentFormReady,
  putCustomAgent,
  readCustomAgents,
  restoreHiddenValues,
  toCustomAgentForm,
} from './custom-agents.ts'

/**
 * Its empty `args` and `env` and its kind `acp` are also what the reader falls back to, so cases
 * with unusable members can expect it nearly unchanged.
 */
const agent = { id: 'a', name: 'A', command: 'a', args: [], env: {}, kind: 'acp' as const }

test.each([
  { name: 'nothing', stored: undefined, expected: [] },
  { name: 'no list', stored: '{}', expected: [] },
  { name: 'no JSON', stored: '[', expected: [] },
  {
    name: 'blank fields and entries that are none',
    stored: [{ ...agent, command: ' ' }, { ...agent, name: 1 }, null, 'a'],
    expected: [],
  },
  {
    name: 'ids that differ in blanks alone',
    stored: [
      { ...agent, id: ' a ', name: ' First ' },
      { ...agent, name: 'Second' },
    ],
    expected: [{ ...agent, name: 'First' }],
  },
  {
    name: 'values of other types',
    stored: [{ ...agent, args: [1, 'x'], env: { N: 1, T: 't' }, kind: 'Terminal' }],
    expected: [{ ...agent, args: ['x'], env: { T: 't' } }],
  },
  {
    name: 'members that are missing',
    stored: [{ id: 'a', name: 'A', command: 'a', args: 'x', kind: 'terminal' }],
    expected: [{ ...agent, kind: 'terminal' }],
  },
])('stored agents: $name', ({ stored, expected }) => {
  // Strings and undefined go in as they are, so that `[` arrives as broken JSON; only lists are
  // serialised first.
  expect(readCustomAgents(typeof stored === 'object' ? JSON.stringify(stored) : stored)).toEqual(expected)
})

const form = { name: ' My agent ', command: ' run ', args: ' --acp \n\n two words\r\n', env: '', kind: 'acp' as const }

test('what a person enters becomes an agent', () => {
  const env = 'KEY=a=b \n\n  EMPTY=\r\nPATH_2=/x'
  expect(customAgentFromForm('id', { ...form, env })).toEqual({
    agent: {
      id: 'id',
      name: 'My agent',
      command: 'run',
      args: ['--acp', 'two words'],
      env: { KEY: 'a=b ', EMPTY: '', PATH_2: '/x' },
      kind: 'acp',
    },
  })
  // `A=1` is fine, but one bad line is enough to withhold the agent. `export B=3` fails because a
  // name can't contain a blank.
  expect(customAgentFromForm('id', { ...form, env: ' nonsense \nA=1\n=2\nexport B=3' })).toEqual({
    badEnvLines: ['nonsense', '=2', 'export B=3'],
  })
  expect([form, { ...form, name: ' ' }, { ...form, command: '' }].map(isCustomAgentFormReady)).toEqual([
    true,
    false,
    false,
  ])
})

test('an edited agent keeps its place, a new one comes last', () => {
  const [b, c] = [
    { ...agent, id: 'b' },
    { ...agent, id: 'c' },
  ]
  const edited = { ...agent, name: 'New' }
  expect(putCustomAgent([agent, b], edited)).toEqual([edited, b])
  expect(putCustomAgent([agent, b], c)).toEqual([agent, b, c])
})

test('the values of a stored agent stay hidden and are kept, unless they are typed anew', () => {
  const stored = { ...agent, env: { KEY: 'sealed-1', OTHER: 'sealed-2' } }
  const form = toCustomAgentForm(stored)
  expect(form.env).not.toContain('sealed')
  const edit = (env: string) => {
    const read = customAgentFromForm(stored.id, { ...form, env })
    return 'agent' in read ? restoreHiddenValues(read.agent, stored) : read
  }
  expect(edit(form.env)).toEqual({ agent: stored })
  // Only a value that still equals the mask is replaced from the store, so `new` stays while `KEY`
  // gets `sealed-1` back.
  expect(edit(form.env.replace(/OTHER=.*/, 'OTHER=new'))).toEqual({
    agent: { ...stored, env: { KEY: 'sealed-1', OTHER: 'new' } },
  })
  // The mask now stands under a name that the stored agent lacks. Refusing it keeps the mask
  // itself from being taken for the value.
  expect(edit(form.env.replace('KEY', 'RENAMED'))).toEqual({ unknown: ['RENAMED'] })
})
