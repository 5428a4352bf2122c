import * as React from 'react'

// A loop of updates ends in an error that names the component where React gave up, which is rarely the one to blame.
// So the calls that set state are counted, and once there are suspiciously many in one go, they are told apart by stack.

export interface UpdateLoopSample {
  /** Updates that came from this call site. */
  count: number
  stack: string
}

type Dispatch = (...args: unknown[]) => unknown
type Hook = (...args: unknown[]) => [state: unknown, dispatch: Dispatch, ...rest: unknown[]]
type Dispatcher = Record<string, unknown>

/** React gives up after 50 updates within updates. */
const sampleFrom = 30
const maxSamples = 20
/**
 * How often one task may update before it counts as a loop. What a page does at its start is none, and may be a few
 * hundred.
 */
const maxCalls = 500

let updates = 0
/** Where the calls came from. Nothing is written out before a loop has ended: the engine needs its time for that. */
let calls: Error[] = []

function noteUpdate() {
  if (updates++ === 0) {
    setTimeout(() => {
      updates = 0
      calls = []
    })
  }
  if (updates > sampleFrom && calls.length < maxCalls) calls.push(new Error('state was set'))
}

/** The samples of the present task. */
export function readUpdateLoopSamples(): UpdateLoopSample[] {
  const stacks = Map.groupBy(calls, ({ stack = '' }) => stack.replace(/^.*\n.*\n.*\n/, ''))
  return [...stacks].slice(0, maxSamples).map(([stack, { length: count }]) => ({ count, stack }))
}

export const isUpdateLoopError = ({ message }: Error): boolean =>
  /Maximum update depth exceeded|Minified React error #185\b/.test(message)

let isSampling = false

/** To be called before anything is rendered. Answers false where React does not let itself be watched. */
export function installUpdateLoopSampling(): boolean {
  if (isSampling) return true
  try {
    const internals = Object.entries(React).find(([name]) => name.startsWith('__CLIENT_INTERNALS'))?.[1] as object
    const place = Object.getOwnPropertyDescriptor(internals, 'H')
    if (!place?.configurable || !('value' in place)) return false
    let current = watch(place.value)
    Object.defineProperty(internals, 'H', {
      configurable: true,
      enumerable: true,
      get: () => current,
      set(next) {
        current = watch(next)
      },
    })
    return (isSampling = true)
  } catch {
    return false
  }
}

// React changes its dispatcher several times for each component, and expects to find again what it has put there. State
// setters must stay the same from one render to the next.
const watched = new WeakMap<object, Dispatcher>()
const watchedSetters = new WeakMap<Dispatch, Dispatch>()

function watch(dispatcher: unknown): unknown {
  if (typeof dispatcher !== 'object' || dispatcher === null) return dispatcher
  const known = watched.get(dispatcher)
  if (known) return known
  const copy: Dispatcher = { ...dispatcher }
  for (const name of ['useState', 'useReducer']) {
    const hook = copy[name]
    if (typeof hook === 'function') copy[name] = watchHook(hook as Hook)
  }
  watched.set(dispatcher, copy)
  watched.set(copy, copy)
  return copy
}

const watchHook =
  (hook: Hook): Hook =>
  (...args) => {
    const [state, dispatch, ...rest] = hook(...args)
    let setter = watchedSetters.get(dispatch)
    if (!setter) {
      setter = (...given) => {
        noteUpdate()
        return dispatch(...given)
      }
      watchedSetters.set(dispatch, setter)
    }
    return [state, setter, ...rest]
  }
