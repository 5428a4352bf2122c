/*
 * Checks `mergeEditedCommands` and `commandEdits` on lists written as short strings, which keeps
 * each case readable as before and after.
 */
import { expect, test } from 'vitest'
import type { RepoCommand } from '#common/repositories/commands.ts'
import { commandEdits, mergeEditedCommands } from './merge-edited-commands.ts'

/**
 * The first character becomes the id and the whole entry the name and command, so `a!` is command
 * `a` with changed text.
 */
const list = (text: string): RepoCommand[] =>
  text
    .split(' ')
    .filter(Boolean)
    .map((entry) => ({ id: entry[0]!, name: entry, command: entry, trigger: 'manual' }))
const names = (commands: readonly RepoCommand[]) => commands.map(({ name }) => name).join(' ')

// The columns are the title, the edited list, the list saved before, the list saved now, and the
// expected result.
test.each([
  ['a changed command stays, an untouched one goes with its deletion', 'a! b c', 'a b c', 'a c', 'a! c'],
  ['what was added on either side is there', 'a b x', 'a b', 'a y b', 'a y b x'],
  ['what was deleted here stays deleted', 'a c', 'a b c', 'a b c d', 'a c d'],
  ['what changed only there is taken over', 'a b', 'a b', 'a! b', 'a! b'],
  ['a changed command that was deleted there stays in its place', 'x a! b', 'a b', 'b', 'x a! b'],
])('%s', (_, edited, previous, next, expected) => {
  expect(names(mergeEditedCommands(list(edited), list(previous), list(next)))).toBe(expected)
})

test('only what differs is sent, and new commands find their place', () => {
  // The order changed, so all three commands are moved, from the last to the first.
  expect(commandEdits(list('x a! c'), list('a b c'))).toEqual([
    { kind: 'remove', id: 'b' },
    { kind: 'add', id: 'x', command: { name: 'x', command: 'x', trigger: 'manual' } },
    { kind: 'update', id: 'a', patch: { name: 'a!', command: 'a!', trigger: 'manual' } },
    { kind: 'move', id: 'c', beforeId: null },
    { kind: 'move', id: 'a', beforeId: 'c' },
    { kind: 'move', id: 'x', beforeId: 'a' },
  ])
  // A command added at the end needs just its `add`, and no moves.
  expect(commandEdits(list('a b x'), list('a b'))).toHaveLength(1)
})
