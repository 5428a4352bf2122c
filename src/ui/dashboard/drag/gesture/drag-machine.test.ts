/*
 * Runs the drag state machine without a browser: each case starts with a press at the origin,
 * feeds a list of hand-made events through `stepDrag`, and compares the kinds of the commands that
 * come out, in order. The machine keeps nothing between calls, so the loop carries the state from
 * one step to the next. No clock runs either; a hold is just a `timer` event in the list.
 */
import { expect, test } from 'vitest'
import { stepDrag, type DragEvent, type DragInput, type DragState } from './drag-machine.ts'

const press = (input: DragInput) => ({ kind: 'press', input, taskId: 't', originKey: 'recent', x: 0, y: 0 }) as const
/**
 * The press is at 0, 0 and x stays 0, so `y` is the distance moved: 3 stays below the mouse's 5
 * px, 6 passes it, and 12 passes the finger's 10 px.
 */
const move = (y: number, isDown = true): DragEvent => ({ kind: 'move', x: 0, y, isDown, hitKey: 'done' })
const release = (hitKey: string | null = 'done', accepts = true): DragEvent => ({ kind: 'release', hitKey, accepts })
const timer: DragEvent = { kind: 'timer', hitKey: 'recent' }

// The move that lifts a card gives `lift` alone, and only later moves give `setOver`: `move(6),
// move(9)` yields `lift setOver`.
test.each<{ name: string; input: DragInput; events: DragEvent[]; commands: string }>([
  { name: 'a click stays a click', input: 'pointer', events: [move(3), release()], commands: 'clearHoldTimer' },
  {
    name: 'a mouse lifts a card by moving it',
    input: 'pointer',
    events: [move(6), move(9), release()],
    commands: 'lift setOver drop swallowClick',
  },
  {
    name: 'a finger that moves at once scrolls',
    input: 'touch',
    events: [move(12), release()],
    commands: 'startHoldTimer clearHoldTimer',
  },
  {
    name: 'a finger that rests lifts the card',
    input: 'touch',
    events: [timer, move(30), release()],
    commands: 'startHoldTimer lift setOver drop swallowClick',
  },
  {
    name: 'a finger that lets go in place asks for the menu',
    input: 'touch',
    events: [timer, move(2), release('recent')],
    commands: 'startHoldTimer lift setOver rest swallowClick',
  },
  {
    name: 'a target that says no puts the card back',
    input: 'pointer',
    events: [move(6), release('done', false)],
    commands: 'lift refused cancel swallowClick',
  },
  {
    name: 'beside everything it goes back',
    input: 'pointer',
    events: [move(6), release(null)],
    commands: 'lift cancel swallowClick',
  },
  {
    name: 'after Escape the release drops nothing and clicks nothing',
    input: 'pointer',
    events: [move(6), { kind: 'cancel', isDown: true }, move(9), release()],
    commands: 'lift cancel swallowClick',
  },
  {
    name: 'a button that was released elsewhere drops nothing',
    input: 'pointer',
    events: [move(6), move(9, false), release()],
    commands: 'lift cancel',
  },
])('$name', ({ input, events, commands }) => {
  let state: DragState = { phase: 'idle' }
  const given = [press(input), ...events].flatMap((event) => {
    const step = stepDrag(state, event)
    state = step.state
    return step.commands.map(({ kind }) => kind)
  })
  expect(given.join(' ')).toBe(commands)
  // The controller ignores a new press in any other phase, so a gesture has to end here.
  expect(state.phase).toBe('idle')
})
