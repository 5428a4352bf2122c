/*
 * Checks how a command becomes one line as typed, and which members of an input are left to list
 * beside it.
 */
import { expect, test } from 'vitest'
import { commandOf, otherInputOf } from './call-input.ts'

test.each([
  { name: 'a text', input: { command: 'npm test' }, command: 'npm test' },
  {
    name: 'words',
    input: { command: ['bash', '-lc', "echo 'a b' > c"] },
    command: `bash -lc 'echo '\\''a b'\\'' > c'`,
  },
  { name: 'nothing to run', input: { path: '/a' }, command: undefined },
])('a command is read from $name', ({ input, command }) => {
  expect(commandOf(input)).toBe(command)
})

test('the rest of an input leaves out what the command tells', () => {
  // The null cwd drops out, and the description goes because a command is present.
  const input = { command: 'ls', description: 'List', timeout: 5, env: { A: '1' }, cwd: null }
  expect(otherInputOf(input)).toEqual([
    { name: 'timeout', value: '5' },
    { name: 'env', value: '{\n  "A": "1"\n}' },
  ])
  // Without a command, the description counts as an ordinary value.
  expect(otherInputOf({ description: 'A page' })).toEqual([{ name: 'description', value: 'A page' }])
})
