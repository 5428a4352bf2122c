/*
 * Checks how a lazily loaded component shares its loads, recovers from a failure and shows its
 * fallback. The tests hold the promise of every import themselves, so they choose the order in
 * which loads arrive or fail.
 */
import { Component, type ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { ResidencyFallback, trackLazyResidency } from './lazy-module.tsx'

/** A module that arrives, or fails, when the test says so. */
function createModule() {
  // One entry for each call of the import, so the length tells how many loads really started.
  const loads: PromiseWithResolvers<{ Part: (props: { name: string }) => ReactNode }>[] = []
  const importModule = () => {
    const load = Promise.withResolvers<{ Part: (props: { name: string }) => ReactNode }>()
    loads.push(load)
    return load.promise
  }
  // Settles only the newest load; older ones stay pending.
  const arrive = () => loads.at(-1)!.resolve({ Part: ({ name }) => <p>{`part ${name}`}</p> })
  return { loads, arrive, Part: trackLazyResidency(importModule, 'Part') }
}

class Boundary extends Component<{ children: ReactNode }> {
  override state = { failed: false }
  static getDerivedStateFromError = () => ({ failed: true })
  override render = () => (this.state.failed ? <p>failed</p> : this.props.children)
}

test('loads of one kind are shared, and one that somebody waits for does not wait for a warm one', async () => {
  const { loads, arrive, Part } = createModule()
  // Both warm calls share one load, and the waiting call starts its own, which makes two.
  const warm = [Part.preload(), Part.preload()]
  const waiting = Part.preload({ waiting: true })
  expect(loads).toHaveLength(2)
  arrive()
  await waiting
  expect(Part.residency()).toBe('resident')
  // The warm load fails after the waiting one has delivered. The component is kept, so the state
  // must not fall back to `failed`.
  loads[0]!.reject(new Error('late'))
  await Promise.allSettled(warm)
  expect(Part.residency()).toBe('resident')
  await Part.preload()
  expect(loads).toHaveLength(2)
})

test('a module that failed is there after a later load, and tells its listeners, also beside one that fails', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { loads, arrive, Part } = createModule()
  const heard: string[] = []
  // Added first, so the listener after it is heard only if a throwing one doesn't stop the round.
  Part.subscribeResidency(() => {
    throw new Error('not me')
  })
  Part.subscribeResidency(() => heard.push(Part.residency()))
  const first = Part.preload()
  loads[0]!.reject(new Error('offline'))
  await expect(first).rejects.toThrow('offline')
  const second = Part.preload()
  arrive()
  await second
  expect(heard).toEqual(['failed', 'resident'])
  // One warning for each of the two changes, from the listener that throws.
  expect(warn).toHaveBeenCalledTimes(2)
})

test('the fallback stands until the part is there, and an error boundary gets what went wrong', async () => {
  // React reports errors that a boundary catches on the console too.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const good = createModule()
  const bad = createModule()
  const screen = await render(
    <>
      <ResidencyFallback fallback={<p>wait</p>}>
        <good.Part name="one" />
      </ResidencyFallback>
      <Boundary>
        <ResidencyFallback fallback={null}>
          <bad.Part name="two" />
        </ResidencyFallback>
      </Boundary>
    </>,
  )
  await expect.element(screen.getByText('wait')).toBeVisible()
  good.arrive()
  await expect.element(screen.getByText('part one')).toBeVisible()
  // This load was started by the fallback's effect, since the part itself isn't built while its
  // module is pending.
  bad.loads[0]!.reject(new Error('gone'))
  await expect.element(screen.getByText('failed')).toBeVisible()
})
