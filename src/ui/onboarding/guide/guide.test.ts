/*
 * Pins down the pure decisions behind onboarding with tables of input and expected outcome: who is
 * guided, what the narrator says, whose mood the mascot shows, where the arrow runs and which
 * phase a launched task is in. Nothing is rendered, and the time is passed in, so no clock has to
 * be faked.
 */
import { expect, test } from 'vitest'
import type { GuidedOnboardingRecord } from '#common/onboarding/guided-onboarding.ts'
import { createMascotMoods } from '../narration/mascot-hints.tsx'
import { resolveOnboardingLine, type NarrationInput } from '../narration/onboarding-lines.ts'
import { onboardingLaunchPhase } from '../callouts/launch-phase.ts'
import { arrowPath, placeGuidanceArrow } from '../empty-state/guidance-arrow.ts'
import { decideGuidedOnboarding } from './guided-verdict.ts'

const record: GuidedOnboardingRecord = { enteredAt: 1, appVersion: '1' }
/**
 * Gets the verdict `enter` as it stands. Each case overrides only the facts it is about.
 */
const newcomer = {
  record: undefined,
  onboarding: true,
  existingUsers: true,
  firstRunDecided: true,
  isReturningUser: false,
}

// The cases also fix which fact wins: a record outweighs both an undecided first run and a flag
// that is off, while without a record an unknown flag means waiting, not refusal.
test.each([
  { name: 'a newcomer enters', facts: {}, verdict: 'enter' },
  { name: 'nobody knows yet who it is', facts: { firstRunDecided: false }, verdict: 'pending' },
  { name: 'the flag is still to come', facts: { onboarding: undefined }, verdict: 'pending' },
  { name: 'guides are off', facts: { onboarding: false }, verdict: 'ineligible' },
  { name: 'somebody comes back', facts: { isReturningUser: true }, verdict: 'enterExisting' },
  {
    name: 'those who come back are not guided',
    facts: { isReturningUser: true, existingUsers: false },
    verdict: 'ineligible',
  },
  { name: 'the guide has begun', facts: { record, firstRunDecided: false }, verdict: 'recorded' },
  {
    name: 'a copied profile has seen it, whatever the flags say',
    facts: { record: { ...record, start: { outcome: 'skipped', at: 2 } }, onboarding: false },
    verdict: 'recorded',
  },
])('$name: $verdict', ({ facts, verdict }) => {
  expect(decideGuidedOnboarding({ ...newcomer, ...facts })).toBe(verdict)
})

/**
 * `more` is spread last, so it can also replace `scanning` or `found`.
 */
const agents = (found: string[], more = {}): NarrationInput => ({ step: 'agents', scanning: false, found, ...more })
const repos = (found: number, picked: number, existingUser = false): NarrationInput => ({
  step: 'repos',
  loading: false,
  found,
  picked,
  existingUser,
})

// The numbers show what is counted: five agents are told with 3, and an existing user with nine
// found and four picked hears 9. `repos.foundNone` means that none is picked, as one was found.
// The import case checks that names are joined in the given locale.
test.each<[input: NarrationInput, key: string, vars?: object]>([
  [agents(['A', 'B']), 'agents.foundTwo', { first: 'A', second: 'B' }],
  [agents(['A', 'B', 'C', 'D', 'E']), 'agents.foundMany', { count: 3 }],
  [agents([]), 'agents.none'],
  [repos(1, 0), 'repos.foundNone'],
  [repos(1, 1), 'repos.foundOne'],
  [repos(9, 1), 'repos.foundPickedOne'],
  [repos(9, 4, true), 'repos.existing', { count: 9 }],
  [{ step: 'import', loading: false, apps: ['Orca', 'herdr'], locale: 'es' }, 'import', { apps: 'Orca y herdr' }],
])('%j is told as %s', (input, key, vars = {}) => {
  const line = resolveOnboardingLine(input)
  expect(line.lineKey).toBe(`onboarding.orv.${key}`)
  // `toMatchObject` lets further variables pass, and a case without `vars` checks the key alone.
  expect(line.vars ?? {}).toMatchObject(vars)
})

test('the last control that the pointer is on has the mascot’s mood, and gives back only its own', () => {
  const moods = createMascotMoods()
  moods.claim('a', 'listening')
  moods.claim('b', 'found')
  // `a` no longer holds the mood when it lets go, as happens when the pointer enters one control
  // before the other has released. The claim of `b` must survive this.
  moods.release('a')
  expect(moods.claimed.read()).toEqual({ id: 'b', mood: 'found', thought: null })
  moods.release('b')
  expect(moods.claimed.read()).toBeNull()
})

test('an arrow goes around the composer to the end of its buttons, where there is room for it', () => {
  const box = (left: number, top: number, right: number, bottom: number) => ({ left, top, right, bottom })
  const places = {
    container: box(0, 100, 800, 400),
    label: box(500, 360, 700, 380),
    pillsBox: box(180, 110, 300, 140),
    card: box(48, 104, 752, 340),
  }
  const route = placeGuidanceArrow(places)
  // The route is relative to the container, whose top is 100. The tail starts 8 beyond the label's
  // right edge (700) at its middle, 370 - 100 = 270. The tip ends 6 beyond the pills (300) at 125
  // - 100 = 25. `outX` lies between the card's edge at 752 and the container's at 800.
  expect(route).toEqual({ tailX: 708, tailY: 270, outX: 778, tipX: 306, tipY: 25 })
  // The head is two strokes that meet at the tip, from 6 to its right and 4 above and below: 21
  // and 29 around 25.
  expect(arrowPath(route!)).toMatch(/^M708 270C.* 306 25M312 21L306 25L312 29$/)
  // A card that ends at 790 leaves only 10 beside it, too little for the arrow to pass.
  expect(placeGuidanceArrow({ ...places, card: box(48, 104, 790, 340) })).toBeNull()
  expect(placeGuidanceArrow({ ...places, pillsBox: undefined })).toBeNull()
})

const now = 1_000_000
/**
 * In milliseconds, like `now`: five minutes ago is 1,000,000 - 300,000 = 700,000.
 */
const minutesAgo = (minutes: number) => now - minutes * 60_000
const prompted = { prompted: true }

// The two cases around five minutes fix the limit: 299,999 ms after the change the first turn is
// still awaited, at exactly 300,000 it is settled. An idle session without a time of change is
// still opening, but one that has been idle for a minute is settled.
test.each<[string, Parameters<typeof onboardingLaunchPhase>[1], object | null, string]>([
  ['its agent starts', prompted, { state: 'spawning', lastStateChangeAt: minutesAgo(9) }, 'opening'],
  ['the prompt is still to come', prompted, { state: 'idle' }, 'opening'],
  ['nobody sent a prompt', {}, { state: 'initialized' }, 'settled'],
  ['the prompt never came', prompted, { state: 'idle', lastStateChangeAt: minutesAgo(1) }, 'settled'],
  ['the first answer is awaited', prompted, { state: 'running', lastStateChangeAt: minutesAgo(5) + 1 }, 'firstTurn'],
  ['the first answer takes five minutes', prompted, { state: 'running', lastStateChangeAt: minutesAgo(5) }, 'settled'],
  ['the agent has answered', prompted, { state: 'running', lastReceivedAt: 'then' }, 'settled'],
  ['its session is still to come', prompted, null, 'opening'],
  ['its session is gone', { launchSessionId: 'other' }, null, 'settled'],
])('a task that was started here, %s', (_name, launch, facts, phase) => {
  // Null stands for no session at all. Otherwise the facts are spread last and replace the default
  // state.
  const sessions = facts ? [{ id: 's', taskId: 't', createdAt: '1', state: 'idle' as const, ...facts }] : []
  // The task is awaiting a session in every case, so `settled` for the launch session `other`
  // comes from that id and not from the set.
  expect(onboardingLaunchPhase('t', launch, { sessions, tasksAwaitingSession: new Set(['t']), now })).toBe(phase)
})
