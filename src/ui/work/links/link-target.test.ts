/*
 * Checks the names that `linkTargetName` gives to tasks, sessions and notes, with one table row
 * for each case. Archived targets are marked in the expected text, so one string covers both the
 * name and the flag.
 */
import { expect, test } from 'vitest'
import { linkTargetName, type LinkTarget } from './link-target.ts'

/**
 * The spaces around the title must be trimmed. The second heading sits inside a quote and has
 * emphasis, so finding it takes a nested search and plain text.
 */
const note = { title: ' Plan ', content: '# One\n\n> ## Later *on*\n\nText' }
const untitled = 'Untitled'

test.each<{ name: string; target: LinkTarget; expected: string | undefined }>([
  {
    name: 'a task without a name',
    target: { kind: 'task', task: { name: '  ', status: 'active' } },
    expected: undefined,
  },
  { name: 'an archived task', target: { kind: 'task', task: { name: 'Cart', status: 'archived' } }, expected: 'Cart!' },
  {
    name: 'an archived session of a task at work',
    target: { kind: 'session', session: { label: 'Fix' }, archived: true, taskStatus: 'active' },
    expected: 'Fix!',
  },
  {
    name: 'a session of an archived task',
    target: { kind: 'session', session: { label: 'Fix' }, taskStatus: 'archived' },
    expected: 'Fix!',
  },
  { name: 'a section', target: { kind: 'note', note, untitled, section: 'later-on' }, expected: 'Plan › Later on' },
  { name: 'a section that is gone', target: { kind: 'note', note, untitled, section: 'gone' }, expected: 'Plan' },
  {
    name: 'a note without a title',
    target: { kind: 'note', note: { ...note, title: null }, untitled },
    expected: untitled,
  },
])('$name goes by its name now', ({ target, expected }) => {
  const named = linkTargetName(target)
  // An archived `Cart` reads `Cart!`; a target without a name stays undefined.
  expect(named && named.name + (named.archived ? '!' : '')).toBe(expected)
})
