import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import { externalSessionItems } from './external/external-session-items.ts'
import { shortDisplayPath } from './external/short-display-path.ts'
import { launchSeedFromPick, type LaunchPick } from '../uncalled/launch-seed.ts'
import { newSessionFromSourceRequest } from './sources/new-session-from-source.ts'
import { sessionPlaceRows } from './sources/session-places.ts'
import { groupTaskSwitcherSections, segmentTapAction, type DrawerSegment } from './switcher/task-switcher.ts'
import { groupTaskTerminalsByWorktree } from './terminals/task-terminals.ts'

const terminal = (id: string, more: Partial<TerminalRecord> = {}) =>
  ({ id, taskId: 'task', worktreeId: 'w1', lastActiveAt: '2', createdAt: '1', ...more }) as TerminalRecord

test('the terminals of a task stand by worktree, the last used first', () => {
  const groups = groupTaskTerminalsByWorktree(
    [
      terminal('c'),
      terminal('other', { taskId: 'another' }),
      terminal('b'),
      terminal('agent', { agentSessionId: 's' }),
      terminal('elsewhere', { worktreeId: 'w2' }),
      terminal('late', { createdAt: '9' }),
      terminal('last', { lastActiveAt: '3' }),
    ],
    'task',
  )
  expect([...groups].map(([worktreeId, held]) => [worktreeId, held.map(({ id }) => id)])).toEqual([
    ['w1', ['last', 'late', 'b', 'c']],
    ['w2', ['elsewhere']],
  ])
})

const resource = (kind: TaskResourceRecord['kind'], id: string, more: object = {}) =>
  ({ kind, id, addedAt: id, bindingState: 'live', ...more }) as unknown as TaskResourceRecord

test('a switcher lists what the task holds in one order, and counts what it does not list', () => {
  const session = (id: string, minute: number) =>
    ({ id, lastActiveAt: new Date(minute * 60_000).toISOString() }) as SessionRecord
  const sections = groupTaskSwitcherSections({
    resources: [
      resource('note', 'n1'),
      resource('note', 'n2', { origin: 'prompt' }),
      resource('link', 'l1', { linkKind: 'url' }),
      resource('link', 'l2', { linkKind: 'issue' }),
      resource('file', 'f', { bindingState: 'removing' }),
    ],
    sessions: [session('old', 1), session('new', 2)],
    furtherSessions: [1, 2, 3],
    terminals: [terminal('t') as ListedTerminal],
    furtherWorktrees: 2,
    branchPullRequests: [{ url: 'https://host/pr/1' }],
  })
  const shown = sections.map(({ key, total, items }) => [key, total, items.map(({ selection }) => selection.id).join()])
  expect(shown).toEqual([
    ['sessions', 5, 'new,old'],
    ['worktrees', 2, ''],
    ['terminals', 1, 't'],
    ['prs', 1, 'https://host/pr/1'],
    ['issues', 1, 'l2'],
    ['links', 1, 'l1'],
    ['notes', 2, 'n2,n1'],
  ])
  expect(groupTaskSwitcherSections({ resources: [], sessions: [] })).toMatchObject([{ key: 'sessions', total: 0 }])
})

const waiting = [
  { id: 'later', waiting: true, since: 5 },
  { id: 'blocked', waiting: true, blocked: true, since: 9 },
  { id: 'calm' },
]
test.each<{ segment: DrawerSegment; isPicking?: boolean; last?: string; expected: string }>([
  { segment: { id: 'notes', items: [], showsWhenEmpty: true }, expected: 'switch' },
  { segment: { id: 'notes', items: [], showsWhenEmpty: true }, isPicking: true, expected: 'sheet' },
  { segment: { id: 'terminal', items: [], startsOnTap: true, addAction: {} }, expected: 'add' },
  { segment: { id: 'terminal', items: [], startsOnTap: true, addAction: { disabled: true } }, expected: 'sheet' },
  { segment: { id: 'sessions', items: waiting }, isPicking: true, expected: 'picker' },
  { segment: { id: 'sessions', items: waiting }, last: 'calm', expected: 'select blocked' },
  { segment: { id: 'sessions', items: [{ id: 'calm' }] }, last: 'calm', expected: 'select calm' },
  { segment: { id: 'sessions', items: [{ id: 'calm' }] }, last: 'gone', expected: 'switch' },
  { segment: { id: 'notes', items: waiting }, expected: 'switch' },
])('a tap on $segment.id leads to $expected', ({ segment, isPicking = false, last = null, expected }) => {
  const tap = segmentTapAction(segment, isPicking, last)
  expect([tap.kind, ...(tap.kind === 'select' ? [tap.itemId] : [])].join(' ')).toBe(expected)
})

test('only the same agent takes over the picks of a session, as they are now', () => {
  const source = {
    id: 's',
    label: 'Mend it',
    adapterId: 'one',
    repoId: 'r',
    worktreeId: 'w',
    worktreePath: '/w',
    configOptions: [
      { id: 'model', name: 'Model', type: 'select', category: 'model', currentValue: 'large', options: [] },
      { id: 'fast', name: 'Fast', type: 'boolean', currentValue: true },
    ],
    overrides: { modelId: 'small' },
    preset: { id: 'p', applied: {}, edited: true },
  } as unknown as SessionRecord
  const request = newSessionFromSourceRequest(source, { adapterId: 'one', accountId: 'a' }, { firstPrompt: 'Go on' })
  expect(request).toMatchObject({
    sourceSessionId: 's',
    title: 'Mend it',
    firstPrompt: 'Go on',
    worktreePath: '/w',
    overrides: { modelId: 'large', configOverrides: { fast: true }, presetId: 'p', presetEdited: true },
  })
  expect(newSessionFromSourceRequest(source, { adapterId: 'two', accountId: null })).not.toHaveProperty('overrides')
  const resting = { ...source, configOptions: undefined } as unknown as SessionRecord
  expect(newSessionFromSourceRequest(resting, { adapterId: 'one', accountId: null }).overrides?.modelId).toBe('small')
})

test('a session may work in the worktrees and folders of its task', () => {
  const worktree = (id: string, more: object) =>
    resource('worktree', id, {
      worktreeId: id,
      path: `/w/${id}`,
      base: null,
      goneAt: null,
      repo: { id: 'r', name: 'raw' },
      ...more,
    })
  const rows = sessionPlaceRows(
    [
      worktree('a', { base: 'main' }),
      worktree('removed', { goneAt: 'then' }),
      worktree('orphan', { goneAt: 'then', repo: { id: 'gone', name: 'gone' } }),
      resource('folder', 'f', { resourceId: 'f1', name: 'docs', path: '/docs', onDisk: false }),
      resource('folder', 'g', { bindingState: 'archived' }),
    ],
    new Map([['r', 'Shop']]),
  )
  expect(rows.map(({ name, sub, gone, worktreeId }) => [name, sub, gone, worktreeId])).toEqual([
    ['a', 'Shop · main', false, 'a'],
    ['removed', 'Shop', true, 'removed'],
    ['docs', undefined, true, 'direct:f1'],
  ])
})

test.each([
  ['/Users/ana/src/app', '~/src/app'],
  ['/home/ana/work/a/b', '…/a/b'],
  [String.raw`C:\Users\ana\proj`, String.raw`~\proj`],
  [String.raw`C:\x`, 'x'],
  ['', ''],
  ['/home', 'home'],
  ['/srv/3f2a9c1b7d4e', 'srv/3f2a…'],
])('%s reads %s', (path, expected) => expect(shortDisplayPath(path)).toBe(expected))

test('conversations stand under headers when there are two kinds of them', () => {
  const list = (kinds: string[], options: object = {}) =>
    externalSessionItems(
      kinds.map((kind) => ({ kind })),
      {
        labels: { live: 'Now', past: 'Before' },
        toHeader: (_id, label) => label,
        toItem: ({ kind }) => kind,
        footer: 'more',
        ...options,
      },
    )
  expect(list(['resumable-session', 'task'])).toEqual(['resumable-session', 'more'])
  expect(list(['resumable-session'], { headed: true, past: true })).toEqual(['Before', 'resumable-session'])
  expect(list(['resumable-session', 'session'])).toEqual(['Now', 'session', 'Before', 'resumable-session', 'more'])
})

test('a pick gives what a session starts with, and nothing for an agent that is off', () => {
  const options = { modelId: 'large', modeId: null, configOverrides: { fast: true }, launchConfigOverrides: {} }
  const source = {
    agents: [
      { id: 'one', enabled: true },
      { id: 'two', enabled: false },
    ],
    presets: [{ id: 'p', name: 'P', adapterId: 'one', options }],
    defaultOptions: () => ({ ...options, modelId: 'usual' }),
  }
  const seed = (pick: Partial<LaunchPick>) => launchSeedFromPick({ adapterId: 'one', accountId: 'a', ...pick }, source)
  expect(seed({ presetId: 'p' })).toMatchObject({ presetId: 'p', modelId: 'large', configOverrides: { fast: true } })
  expect(seed({ presetId: 'gone' })).toMatchObject({ presetId: null, modelId: 'usual', accountId: 'a' })
  expect(seed({ accountId: 'gone', options: { modeId: 'plan' } })).toMatchObject({ accountId: 'gone', modeId: 'plan' })
  expect(seed({ adapterId: 'two' })).toBeUndefined()
})
