/*
 * Changes the speed of a figure's running CSS animations through `playbackRate`, so that a new
 * mood doesn't restart them. `useMoodPlaybackRates` registers a state for the element;
 * `followMood` and `burstLoops` look it up, change it and call `run`. That repeats `easeLoopRates`
 * in each frame until no rate is on its way any more. An element without a state is left alone.
 */
import { useLayoutEffect, type RefObject } from 'react'
import type { MascotMood } from './moods.ts'

/** The moon's way around, or what the figure does in place. */
type LoopKind = 'lap' | 'beat'

/**
 * Keyed by the name of the keyframes. An animation that isn't listed keeps its own speed.
 */
const loopKinds: Readonly<Record<string, LoopKind>> = {
  'orv-moon-x': 'lap',
  'orv-moon-y': 'lap',
  'orv-moon-turn': 'lap',
  'orv-blink': 'beat',
  'orv-breathe': 'beat',
}

/** How much longer a loop takes than at rest. */
const durations: Readonly<Record<MascotMood, Readonly<Record<LoopKind, number>>>> = {
  idle: { lap: 1, beat: 1 },
  thinking: { lap: 0.6, beat: 0.8 },
  found: { lap: 0.7, beat: 0.8 },
  attention: { lap: 0.75, beat: 0.7 },
  asleep: { lap: 2, beat: 1.5 },
  listening: { lap: 1.2, beat: 1 },
  wistful: { lap: 1.6, beat: 1.3 },
  loading: { lap: 1, beat: 1 },
}

const [easeMs, riseMs] = [900, 250]
/**
 * Starts and ends gently: a quarter of the time makes about 0.16 of the way, half of it makes
 * half.
 */
const ease = (part: number) => part * part * (3 - 2 * part)
const between = (from: number, to: number, part: number) => from + (to - from) * ease(Math.min(Math.max(part, 0), 1))

/**
 * `strength` multiplies the rate of the mood, so 1 changes nothing.
 */
interface Burst {
  strength: number
  startedAt: number
  holdMs: number
}

interface RateState {
  mood: MascotMood
  burst: Burst | null
  /**
   * The pending animation frame, or 0 when nothing is left to ease.
   */
  frame: number
  /** Null after something has begun or ended. */
  loops: readonly Animation[] | null
}

interface Easing {
  from: number
  to: number
  startedAt: number
  /**
   * The rate last written. It begins at 1, the rate of any new CSS animation, so a loop already at
   * that speed isn't touched.
   */
  applied: number
}

/** The rates of each figure's loops, which are forgotten with the figure. */
const states = new WeakMap<Element, RateState>()
const easings = new WeakMap<Animation, Easing>()

const rateAt = ({ from, to, startedAt }: Easing, now: number) => between(from, to, (now - startedAt) / easeMs)

/**
 * Rises, holds and falls back to 1. With a strength of 3 and a hold of 400 ms it reaches 3 after
 * 250 ms, keeps it until 650 and is back at 1 after 1550.
 */
function burstAt({ strength, startedAt, holdMs }: Burst, now: number): number {
  const since = now - startedAt
  return since < riseMs + holdMs
    ? between(1, strength, since / riseMs)
    : between(strength, 1, (since - riseMs - holdMs) / easeMs)
}

/** Leads the loops of a figure towards the speed of its mood, without a jump. Answers whether it has to go on. */
function easeLoopRates(element: Element, state: RateState, now: number): boolean {
  const { burst, mood } = state
  state.loops ??= element.getAnimations({ subtree: true })
  let goesOn = burst !== null
  for (const animation of state.loops) {
    const kind = animation instanceof CSSAnimation ? loopKinds[animation.animationName] : undefined
    if (!kind) continue
    // A longer duration is a lower rate: 2 gives 0.5, and 0.6 gives about 1.67.
    const target = 1 / durations[mood][kind]
    let easing = easings.get(animation)
    // A loop seen for the first time takes the speed of the mood at once, with no easing.
    if (!easing) easings.set(animation, (easing = { from: target, to: target, startedAt: now, applied: 1 }))
    else if (easing.to !== target) {
      // Sets out from the speed reached so far, so a change of mood halfway through an easing
      // doesn't jump.
      Object.assign(easing, { from: rateAt(easing, now), to: target, startedAt: now })
    }
    if (easing.from !== easing.to && now - easing.startedAt < easeMs) goesOn = true
    const rate = rateAt(easing, now) * (kind === 'lap' && burst ? burstAt(burst, now) : 1)
    if (rate === easing.applied) continue
    animation.playbackRate = rate
    easing.applied = rate
  }
  // Cleared only after the loop above has written the rates of the finished burst, which are back
  // at those of the mood.
  if (burst && now - burst.startedAt >= riseMs + burst.holdMs + easeMs) state.burst = null
  return goesOn
}

function run(element: Element, state: RateState): void {
  // Without this, two calls in a row would leave two frame loops running for one figure.
  cancelAnimationFrame(state.frame)
  const step = () => {
    state.frame = easeLoopRates(element, state, performance.now()) ? requestAnimationFrame(step) : 0
  }
  // The first step runs at once, so a call from a layout effect sets the rates before the next
  // paint.
  step()
}

/** Sends the moon around faster for a while. */
export function burstLoops(element: Element, strength: number, holdMs: number): void {
  const state = states.get(element)
  if (!state) return
  state.burst = { strength, startedAt: performance.now(), holdMs }
  run(element, state)
}

function followMood(element: Element, mood: MascotMood): void {
  const state = states.get(element)
  if (!state) return
  // A new mood may bring other animations, so the list is read afresh.
  Object.assign(state, { mood, loops: null })
  run(element, state)
}

/** Keeps the speed of a figure's loops in line with its mood. */
export function useMoodPlaybackRates(figure: RefObject<Element | null>, mood: MascotMood, enabled: boolean): void {
  useLayoutEffect(() => {
    const element = figure.current
    if (!element || !enabled) return
    const state: RateState = { mood: 'idle', burst: null, frame: 0, loops: null }
    states.set(element, state)
    const forget = () => void (state.loops = null)
    const events = ['animationstart', 'animationcancel', 'animationend'] as const
    // These events bubble, so listening on the root hears the loops of all its descendants.
    for (const event of events) element.addEventListener(event, forget)
    return () => {
      for (const event of events) element.removeEventListener(event, forget)
      cancelAnimationFrame(state.frame)
      states.delete(element)
    }
  }, [figure, enabled])

  // Must stay below the effect that registers the state, since effects run in order. It depends on
  // `enabled` because a newly registered state starts out as `idle` and needs the real mood.
  useLayoutEffect(() => {
    if (figure.current) followMood(figure.current, mood)
  }, [figure, mood, enabled])
}
