/*
 * Checks the guidance logic on plain data, without rendering a component: how anchors are counted
 * and stacked, which callout is chosen, what the setup checklist counts, and how profiles are
 * listed and searched. Anchor presence is told in a microtask, so its test awaits a resolved
 * promise before it looks at the calls. The callout cases share one base input and override just
 * the fields they are about.
 */
import { expect, test, vi } from 'vitest'
import type { ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import { createAnchorPresence, createAnchorRegistry } from './anchors.ts'
import { chooseCallout, type Callout } from './choose-callout.ts'
import { hostProfileMatches, profileMenuEntries, profileSwitcherModel } from './profile-entries.ts'
import { setupChecklist } from './setup-checklist.ts'

test('an anchor that two views have is told once, and stays until both have gone', async () => {
  const onChange = vi.fn<(present: ReadonlySet<string>, added: ReadonlySet<string>) => void>()
  const onDuplicate = vi.fn<(id: string, count: number) => void>()
  const presence = createAnchorPresence({ onChange, onDuplicate })
  const releases = [presence.register('a'), presence.register('a')]
  // Both registrations fall into the one flush that runs here, which is why a single call is
  // expected below.
  await Promise.resolve()
  releases[0]!()
  // The repeated release must not count: 2 falls to 1, not to 0, so `a` is still present and the
  // next flush tells nothing.
  releases[0]!()
  await Promise.resolve()
  expect(onChange.mock.calls).toEqual([[new Set(['a']), new Set(['a'])]])
  expect(onDuplicate).toHaveBeenCalledWith('a', 2)
  releases[1]!()
  await Promise.resolve()
  expect(onChange).toHaveBeenLastCalledWith(new Set(), new Set())
})

test('the anchor that was attached last is pointed at, and only its end is told', () => {
  const { attach, subscribe, target } = createAnchorRegistry()
  const [first, second] = [document.createElement('a'), document.createElement('b')]
  const detachFirst = attach('x', first)
  const detachSecond = attach('x', second)
  const listener = vi.fn<() => void>()
  subscribe('x', listener)
  // Removes the lower of two anchors, so the target stays `second` and the listener must stay
  // silent.
  detachFirst()
  expect(listener).not.toHaveBeenCalled()
  expect(target('x')?.element).toBe(second)
  detachSecond()
  detachSecond()
  expect(listener).toHaveBeenCalledOnce()
  expect(target('x')).toBeUndefined()
})

const callout = (id: string, priority: number, anchorPolicy: Callout['anchorPolicy'] = 'required'): Callout => ({
  id,
  anchorId: `${id}-anchor`,
  priority,
  anchorPolicy,
  views: ['home'],
})
/**
 * Only the anchor of `late` is present, while `early` has its turn first. Each case thus shows
 * whether the choice waits for `early`, passes over it or stops altogether.
 */
const rest = {
  ready: true,
  view: 'home',
  forced: null,
  anchorsPresent: new Set(['late-anchor']),
  anchorsGivenUp: new Set<string>(),
  answeredThisVisit: false,
  automaticCallouts: true,
  replayAll: false,
}

test.each([
  { name: 'waits for the anchor of the first', input: {}, expected: { awaitingAnchor: 'early-anchor' } },
  {
    name: 'skips one whose anchor never came',
    input: { anchorsGivenUp: new Set(['early-anchor']) },
    expected: { callout: 'late' },
  },
  {
    name: 'waits for the anchor of one that was asked for',
    input: { forced: 'early', answeredThisVisit: true },
    expected: { awaitingAnchor: 'early-anchor' },
  },
  { name: 'shows none of another view', input: { forced: 'early', view: 'task' }, expected: null },
  { name: 'shows none after an answer', input: { answeredThisVisit: true }, expected: null },
])('a view $name', ({ input, expected }) => {
  // `late` is passed first with priority 2, so the expected results depend on sorting by priority
  // and not on the order given.
  expect(chooseCallout([callout('late', 2), callout('early', 1)], () => true, { ...rest, ...input })).toEqual(expected)
})

test('only an agent is required, and an empty folder counts as not set', () => {
  // The agent fills the one required item, giving 1 of 1. Of the optional items only `/w` counts,
  // as the other path is empty and no provider is connected.
  const facts = { usableAgents: 1, connectedProviders: 0, repositoriesRoot: '', worktreesRoot: '/w' }
  const { progress, optional } = setupChecklist(facts)
  expect(progress).toEqual({ done: 1, total: 1 })
  expect(optional.filter(({ completed }) => completed)).toEqual([{ id: 'setWorktreeRoot', completed: true }])
})

test('profiles are listed after the default one, and those of other machines are found by name', () => {
  const work = { id: 'w', name: 'Work', color: 'red' } as ProfileRecord
  const host = {
    id: 'h',
    machine: 'tower',
    seenAt: 1,
    profiles: ['Shop', null].map((name) => ({
      id: `${name}`,
      name,
      color: null,
      lastConnectedAt: null,
      serverAccountEmail: null,
    })),
  }
  // A null `current` makes the default profile the current one; `w` is in `running`, so the menu
  // shows it as open.
  const state = {
    current: null,
    defaultProfile: { name: null, color: null, tint: false },
    entries: [work],
    running: ['w'],
    hostProfiles: [host],
  }
  expect(profileMenuEntries(state, 'Home').map(({ initial, status }) => [initial, status])).toEqual([
    ['H', 'current'],
    ['W', 'open'],
  ])
  // With `w` current, the default profile moves to the others. `hosts` is empty although the state
  // has one, because the last argument is false.
  expect(profileSwitcherModel({ ...state, current: 'w' }, 'Home', false)).toMatchObject({
    current: { id: 'w' },
    others: [{ id: null, running: true }],
    hosts: [],
  })
  const find = (query: string) => hostProfileMatches(state, query, true)
  // `sho` is part of `Shop`, so one row matches. `x` matches none, so both rows come back as
  // others, the nameless one included. A blank query trims to nothing and matches none.
  expect([find('sho').matches.length, find('x').others.length, find(' ').matches.length]).toEqual([1, 2, 0])
})
