/*
 * Checks three pure helpers on plain data, without rendering anything: how a selection is split
 * for archiving or removal, which short address a link gets, and which text a refused rename
 * yields. Results are flattened to strings, so one comparison covers a whole outcome, the order of
 * its items included.
 */
import { expect, test } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { partitionResourcesForAction, type ResourcePartition } from './partition-resources.ts'
import { resourceAddressParts } from './resource-address.ts'
import { renameRefusalText } from './use-resource-rename.ts'

/**
 * The cast lets a record carry just the fields that a case needs. A helper that starts to read
 * another field gets undefined here, not a type error.
 */
const resource = (id: string, facts: object) => ({ id, taskId: 't', ...facts }) as TaskResourceRecord
const resources = [
  resource('worktree', { kind: 'worktree', path: '/w' }),
  resource('prompt', { kind: 'note', origin: 'prompt' }),
  resource('note', { kind: 'note', origin: 'user' }),
  resource('used', { kind: 'folder', path: '/f' }),
  resource('copy', { kind: 'file', owned: true }),
  resource('file', { kind: 'file', owned: false }),
]

// The same six resources go through both actions. The worktree is skipped when archiving but has
// its own list when removing. Only removal fills `lostForGood` and `lossless`, which between them
// repeat `act`: the user's note and the owned file are lost, the file that isn't owned is not.
test.each<{ action: 'archive' | 'remove'; expected: Record<keyof ResourcePartition, string> }>([
  {
    action: 'archive',
    expected: {
      act: 'note copy file',
      worktrees: '',
      skipped: 'worktree:worktree prompt:prompt-note used:folder-in-use',
      lostForGood: '',
      lossless: '',
    },
  },
  {
    action: 'remove',
    expected: {
      act: 'note copy file',
      worktrees: 'worktree',
      skipped: 'prompt:prompt-note used:folder-in-use',
      lostForGood: 'note copy',
      lossless: 'file',
    },
  },
])('of a selection to $action, each resource has its place', ({ action, expected }) => {
  const parts = partitionResourcesForAction(resources, { action, foldersInUse: new Set(['used']) })
  const ids = (list: readonly TaskResourceRecord[]) => list.map(({ id }) => id).join(' ')
  expect({
    act: ids(parts.act),
    worktrees: ids(parts.worktrees),
    skipped: parts.skipped.map((skipped) => `${skipped.resource.id}:${skipped.reason}`).join(' '),
    lostForGood: ids(parts.lostForGood),
    lossless: ids(parts.lossless),
  }).toEqual(expected)
})

const pull = { linkKind: 'pr', url: 'https://github.com/acme/cart/pull/12' }

test.each([
  { name: 'a page by its address', facts: { linkKind: 'url', url: 'https://a.dev' }, expected: 'https://a.dev' },
  { name: 'an item in parts', facts: { ...pull, provider: 'github', identifier: '12' }, expected: '#12 cart GitHub' },
  { name: 'an unknown item not at all', facts: { ...pull, provider: null, identifier: null }, expected: undefined },
])('a link tells where it leads: $name', ({ facts, expected }) => {
  const parts = resourceAddressParts(resource('link', { kind: 'link', ...facts }))
  // For null parts the optional chain yields undefined, which is why the unknown item expects
  // undefined although the helper returns null.
  expect(parts?.map(({ text }) => text).join(' ')).toBe(expected)
})

test('a refused name says what is wrong with it', () => {
  const refuse = (code: string, reason: string) =>
    renameRefusalText(new CodedError(code, 'No', { data: { reason } }), translateToEnglish)
  expect(refuse('owned_file_rename_refused', 'collision')).toBe('Another file has this name already.')
  // Code and reason must both match: `not-owned` has no text in the table, and `empty` has one but
  // comes here under another code.
  expect(refuse('owned_file_rename_refused', 'not-owned')).toBeNull()
  expect(refuse('elsewhere', 'empty')).toBeNull()
})
