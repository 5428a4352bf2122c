/*
 * Checks the timing of a single hover card and how several give way to each other, with fake
 * timers and without a DOM. Cards are driven by a list of events and waits, after which the state
 * is compared. All cards here share one coordinator, so each test has to take its own away again,
 * which `using` does at the end of its block.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createHoverCardCoordinator } from './hover-card-coordinator.ts'
import { createHoverCardParticipant, type HoverCardParticipantOptions } from './hover-card-participant.ts'
import type { HoverCardEvent } from './hover-card-state.ts'

// The controller waits with `setTimeout`, so time moves only where a test advances it.
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

const coordinator = createHoverCardCoordinator()

function createCard(options: Partial<HoverCardParticipantOptions> = {}) {
  // No elements are bound, so `contains` answers false and no card counts as standing inside
  // another.
  const card = createHoverCardParticipant({
    coordinator,
    delays: () => ({ open: 300, close: 150 }),
    onChange: () => {},
    ...options,
  })
  const unregister = coordinator.register(card.participant)
  return {
    ...card,
    /** Each number is a time to wait, in milliseconds. */
    after(...steps: (number | HoverCardEvent['type'])[]) {
      // Steps run in order on the same card: `'hover-enter', 200, 'hover-enter', 100` ends at 300
      // ms, when the first wait is over. The second event hasn't restarted it.
      for (const step of steps) {
        if (typeof step === 'number') vi.advanceTimersByTime(step)
        else card.controller.dispatch(step === 'host' ? { type: step, open: true } : { type: step })
      }
      return card.controller.state
    },
    [Symbol.dispose]: unregister,
  }
}

test.each([
  { steps: ['hover-enter', 299], expected: { phase: 'closed', pending: 'open' } },
  { steps: ['hover-enter', 200, 'hover-enter', 100], expected: { phase: 'transient', openedBy: 'hover' } },
  { steps: ['hover-enter', 100, 'hover-leave', 500], expected: { phase: 'closed', pending: null } },
  { steps: ['hover-enter', 300, 'hover-leave', 150], expected: { phase: 'closed', closedFrom: 'transient' } },
  {
    steps: ['hover-enter', 300, 'hover-leave', 100, 'panel-enter', 500],
    expected: { phase: 'transient', entered: true },
  },
  { steps: ['hover-enter', 300, 'press', 'hover-leave', 500], expected: { phase: 'pinned', openedBy: 'hover' } },
  { steps: ['hover-enter', 300, 'interact', 'press'], expected: { phase: 'closed', closedFrom: 'pinned' } },
  { steps: ['keyboard-open', 'keyboard-open'], expected: { phase: 'pinned', openedBy: 'keyboard' } },
  { steps: ['hover-enter', 'close', 500], expected: { phase: 'closed', pending: null } },
  { steps: ['host', 'hover-leave', 500], expected: { phase: 'pinned', openedBy: 'host' } },
] as const)('after $steps a card is $expected', ({ steps, expected }) => {
  using card = createCard()
  // Compares just the named fields, so the timer number and the rest may be anything.
  expect(card.after(...steps)).toMatchObject(expected)
})

test('who moves from one peeking card to the next doesn’t wait again', () => {
  using first = createCard()
  using second = createCard()
  first.after('hover-enter', 300)
  // With the first card peeking, the delay of 300 becomes 0, and advancing by 0 is enough to fire
  // the timeout.
  expect(second.after('hover-enter', 0).phase).toBe('transient')
  // The second card's opening closed the first at once, without its 150 ms, and that is what marks
  // it as displaced.
  expect(first.controller.state.phase).toBe('closed')
  expect([first.displaced(), second.displaced()]).toEqual([true, false])
})

test('a hover opens nothing over a card that somebody pinned, unless that one gives way', () => {
  using pinned = createCard({ group: () => 'row' })
  using stranger = createCard()
  using sibling = createCard({ group: () => 'row' })
  pinned.after('press')
  // After 300 ms the veto ends the wait instead of opening the card, hence `pending` is null and
  // not `open`.
  expect(stranger.after('hover-enter', 500)).toMatchObject({ phase: 'closed', pending: null })
  // The same group makes the pinned card one that can be closed, so the hover passes and its
  // opening closes the other.
  expect(sibling.after('hover-enter', 500).phase).toBe('transient')
  expect(pinned.controller.state.phase).toBe('closed')
})

test('a card that holds its group stays, and lets no other kind of card in', () => {
  using holder = createCard({ group: () => 'row', holds: () => true })
  using sibling = createCard({ group: () => 'row' })
  holder.after('press')
  sibling.after('press')
  // The sibling's press isn't vetoed, since a veto concerns hovers alone. The holder simply isn't
  // closed by it.
  expect(holder.controller.state.phase).toBe('pinned')
  // A null node lies in no panel, so the open holder refuses its own group. Another group isn't
  // affected.
  expect(coordinator.mayOpenCard(null, 'row')).toBe(false)
  expect(coordinator.mayOpenCard(null, 'other')).toBe(true)
})
