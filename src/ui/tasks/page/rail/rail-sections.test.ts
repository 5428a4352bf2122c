/*
 * Checks how `buildRailSections` orders, fills and names the rail's rows, and how `railItemLabel`
 * picks a name for a worktree or a terminal. The records are partial objects cast to their types,
 * holding just the fields that each case gives. Most expectations compare small tuples taken from
 * the rows, so other fields can change without breaking them.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { buildRailSections, railItemLabel } from './rail-sections.ts'

/**
 * The id joins state and position, so a row's key tells both which session it is and where it
 * stood in the input.
 */
const listed = (state: string, index: number) => {
  const session = { id: `${state}-${index}`, label: state, state } as SessionRecord
  return { selection: { kind: 'session' as const, id: session.id }, session }
}
const groupOf = (items: ReturnType<typeof listed>[]) =>
  ({ key: 'sessions', labelKey: 'taskDetail.rail.section.chat', items, total: items.length }) as const

test('sessions that wait for the person come first, and only what can be added to is never empty', () => {
  // Two waiting sessions sit apart among the others, so the case covers both the move to the front
  // and the order that is kept: 1 and 3 come first, then 0, 2 and 4 as they were.
  const states = ['idle', 'waiting', 'running', 'waiting', 'idle']
  const options = { newSession: false, labelOf: () => '', repoNameOf: () => undefined }
  const [chat] = buildRailSections([groupOf(states.map(listed))], options)
  // The session's id is what follows the first colon of the key.
  expect(chat!.rows.map(({ key }) => key.split(':')[1])).toEqual([
    'waiting-1',
    'waiting-3',
    'idle-0',
    'running-2',
    'idle-4',
  ])
  // Without sessions and with `newSession` off, chat disappears, while terminal and resource are
  // there although no group was passed for them.
  expect(buildRailSections([groupOf([])], options).map(({ id }) => id)).toEqual(['terminal', 'resource'])
  // Here chat has no sessions either, but the row for a new one and the count of 2 archived ones
  // bring the section back, in that order.
  const archived = buildRailSections([groupOf([])], { ...options, newSession: true, archived: { count: 2 } })[0]!
  expect(archived.rows.map(({ kind, detail }) => [kind, detail])).toEqual([
    ['new-session', undefined],
    ['archived-sessions', 2],
  ])
})

// The cases go down the fallbacks: the branch, then the last part of the path, then the
// repository's name from the callback, which wins over the record's own 'shop'.
test.each<[Partial<WorktreeResource>, string]>([
  [{ branch: 'cart', path: '/trees/one' }, 'cart'],
  [{ branch: null, path: '/trees/one' }, 'one'],
  [{ branch: null, path: null }, 'acme/shop'],
])('the worktree %o is called %s', (known, label) => {
  const resource = { kind: 'worktree', id: 'w', repo: { id: 'r', name: 'shop' }, ...known } as WorktreeResource
  const item = { selection: { kind: 'resource' as const, id: 'w' }, resource }
  expect(railItemLabel(translateToEnglish, item, () => 'acme/shop')).toBe(label)
})

// A foreground program replaces the label only for a shell; the command keeps 'Terminal' although
// 'node' runs in it.
test.each([
  [{ kind: 'shell' }, 'Terminal'],
  [{ kind: 'shell', foreground: 'vim' }, 'vim'],
  [{ kind: 'command', foreground: 'node' }, 'Terminal'],
])('the terminal %o is called %s', (known, label) => {
  const terminal = { id: 't', label: 'Terminal', ...known } as ListedTerminal
  const item = { selection: { kind: 'terminal' as const, id: 't' }, terminal }
  expect(railItemLabel(translateToEnglish, item, () => undefined)).toBe(label)
})

test('worktrees of one name tell their repositories, and others only themselves', () => {
  // Two worktrees share the label 'cart' and need their repositories to be told apart; 'docs' is
  // alone with its name and must get none, though its repository is also 'shop'.
  const items = [
    ['cart', 'shop'],
    ['cart', 'blog'],
    ['docs', 'shop'],
  ].map(([branch, repo], index) => {
    const resource = { kind: 'worktree', id: `${index}`, branch, repo: { id: repo, name: repo } } as WorktreeResource
    return { selection: { kind: 'resource' as const, id: resource.id }, resource }
  })
  const [worktrees] = buildRailSections(
    [{ key: 'worktrees', labelKey: 'taskDetail.rail.section.worktree', items, total: items.length }],
    {
      newSession: false,
      // The real labelling is used here, as the clash has to arise from the labels that the rows
      // end up with.
      labelOf: (item) => railItemLabel(translateToEnglish, item, () => undefined),
      // Only 'blog' has a name of its own, so the other 'cart' falls back to the name in its
      // record, 'shop'.
      repoNameOf: (id) => (id === 'blog' ? 'My blog' : undefined),
    },
  )
  expect(worktrees!.rows.map(({ label, repoName }) => [label, repoName])).toEqual([
    ['cart', 'shop'],
    ['cart', 'My blog'],
    ['docs', undefined],
  ])
})
