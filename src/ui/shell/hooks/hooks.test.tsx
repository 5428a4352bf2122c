/*
 * Exercises the shell's hooks and focus helpers in a browser, with real elements, focus and
 * events. The clock is faked before each test and given back after it, so the hooks' waits pass
 * only as a test advances them. The timing tests check the value after each step, while the focus
 * and click tests act on the shared document and so have to leave no listener behind on it.
 */
import { useRef } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'
import { restoreShellFocus } from './shell-focus.ts'
import { suppressNextClick, suppressSecondClick } from './suppress-next-click.ts'
import { useAutocompleteDismiss } from '../uncalled/use-autocomplete-dismiss.ts'
import { useFocusReturn, type ShellFocusReturn } from './use-focus-return.ts'
import { useFoundOnce } from './use-found-once.ts'
import { useNextDeadlineNow } from './use-next-deadline-now.ts'
import { useRotatingIndex } from './use-rotating-index.ts'

const start = 1_000_000
// Only timers and the date are faked. Scroll events still come from the browser, as the test of
// the suggestions needs.
beforeEach(
  () =>
    void vi.useFakeTimers({
      now: start,
      toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'],
    }),
)
afterEach(() => void vi.useRealTimers())

test('the clock moves at each deadline, however far away, and at no other time', async () => {
  // Thirty days are 2,592,000,000 ms, more than the 2,147,483,647 that one browser timer can hold,
  // so the hook has to chain two waits.
  const month = 30 * 24 * 3_600_000
  const { result, act } = await renderHook(() => useNextDeadlineNow([start - 1, start + 10_000, start + month]))
  const seen = []
  // Stops one millisecond short of each deadline, then crosses it. The deadline at `start - 1` has
  // already passed and must cause no move.
  for (const ms of [9_999, 1, month - 10_001, 1]) {
    await act(() => vi.advanceTimersByTime(ms))
    seen.push(result.current - start)
  }
  expect(seen).toEqual([0, 10_000, 10_000, month])
  expect(vi.getTimerCount()).toBe(0)
})

test('a find is cheered once, for its full time', async () => {
  const { result, rerender, act } = await renderHook(
    ({ mood }: { mood: string } = { mood: 'found' }) => useFoundOnce(mood, true),
    { initialProps: { mood: 'found' } },
  )
  const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms))
  await pass(2_000)
  // Leaving 'found' clears the timer, so the first 2,000 ms don't count. After the return it takes
  // the full 2,000 + 800 = 2,800 ms to reach 'idle'.
  await rerender({ mood: 'busy' })
  await rerender({ mood: 'found' })
  await pass(2_000)
  expect(result.current).toBe('found')
  await pass(800)
  expect(result.current).toBe('idle')
  await rerender({ mood: 'busy' })
  expect(result.current).toBe('busy')
  // That the time is over is never reset, so a second find is idle at once.
  await rerender({ mood: 'found' })
  expect(result.current).toBe('idle')
})

test('the index goes round, and stays inside a list that shrinks', async () => {
  const { result, rerender, act } = await renderHook(
    ({ count }: { count: number } = { count: 3 }) => useRotatingIndex(count, { intervalMs: 100 }),
    { initialProps: { count: 3 } },
  )
  const seen = []
  for (let turn = 0; turn < 5; turn += 1) {
    seen.push(result.current)
    await act(() => vi.advanceTimersByTime(100))
  }
  expect(seen).toEqual([0, 1, 2, 0, 1])
  // The stored index is 2 by now. With two things left it reads as 2 % 2 = 0, without waiting for
  // the next turn.
  await rerender({ count: 2 })
  expect(result.current).toBe(0)
  await rerender({ count: 1 })
  expect(vi.getTimerCount()).toBe(0)
})

test('the focus goes back near where it was, unless somebody has it', async () => {
  await render(
    <div data-app-shell="" tabIndex={-1}>
      <main>
        <div id="tab" role="tab" tabIndex={0}>
          <span id="label">Name</span>
        </div>
        <div id="panel">
          <button type="button">Save</button>
        </div>
      </main>
      <input />
    </div>,
  )
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
  const restoredFrom = (element: HTMLElement) => {
    restoreShellFocus(element)
    const focused = document.activeElement as HTMLElement
    // Leaves the focus nowhere for the next call, which would otherwise return without moving it.
    focused.blur()
    return focused
  }
  expect(restoredFrom(find('#label'))).toBe(find('#tab'))
  expect(restoredFrom(find('#panel'))).toBe(find('#panel button'))
  // A detached button has no main region around it either, so the shell itself is the last resort.
  expect(restoredFrom(document.createElement('button'))).toBe(find('[data-app-shell]'))
  find('input').focus()
  expect(restoredFrom(find('#label'))).toBe(find('input'))
})

test('a closing layer owes the focus only when it had it', async () => {
  let focusReturn!: ShellFocusReturn
  function Opener() {
    focusReturn = useFocusReturn(true)
    return (
      <>
        <button type="button">Open</button>
        <div id="layer">
          <input id="inside" />
        </div>
        <input id="outside" />
      </>
    )
  }
  const { act } = await render(<Opener />).then(async () => renderHook(() => {}))
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
  focusReturn.remember(find('button'))
  for (const [field, expected] of [
    ['#outside', '#outside'],
    ['#inside', 'button'],
  ] as const) {
    find(field).focus()
    await act(() => {
      focusReturn.owe(find('#layer'))
      // Plays the part of the layer going away. It has to follow `owe`, which looks at where the
      // focus is at that moment; the layout effect then finds the focus free and gives it to the
      // opener.
      if (field === '#inside') find(field).blur()
    })
    expect(document.activeElement).toBe(find(expected))
  }
})

test('suggestions close when the person turns elsewhere, but not for a press on them', async () => {
  const onDismiss = vi.fn<() => void>()
  function Field() {
    const anchor = useRef<HTMLDivElement>(null)
    useAutocompleteDismiss(true, anchor, onDismiss)
    return (
      <div style={{ height: 100, overflow: 'auto' }} id="scroller">
        <div ref={anchor} id="field">
          <input />
        </div>
        <ul data-slot="slash-command-menu">
          <li id="command">/review</li>
        </ul>
        <p id="elsewhere" style={{ height: 2000 }} />
      </div>
    )
  }
  await render(<Field />)
  const press = (selector: string) =>
    document.querySelector(selector)!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  press('#command')
  press('#field input')
  expect(onDismiss).not.toHaveBeenCalled()
  press('#elsewhere')
  expect(onDismiss).toHaveBeenCalledOnce()
  // Scrolling the box around the field dismisses as well. Its event arrives later, hence the wait.
  document.querySelector('#scroller')!.scrollTop = 1000
  await vi.waitFor(() => expect(onDismiss).toHaveBeenCalledTimes(2))
})

test('of a double-click that leads to another page, only the first click counts', () => {
  const onClick = vi.fn<(event: MouseEvent) => void>()
  document.body.addEventListener('click', onClick)
  const click = (detail: number) => document.body.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  suppressSecondClick()
  click(2)
  expect(onClick).not.toHaveBeenCalled()
  // The first click uses the listener up, whatever its `detail`. Here the 1 passes and removes it,
  // so the 2 after it passes too, which makes two calls.
  suppressSecondClick()
  click(1)
  click(2)
  expect(onClick).toHaveBeenCalledTimes(2)
  document.body.removeEventListener('click', onClick)
})

test('only the click that ends a drag is swallowed', () => {
  const onClick = vi.fn<() => void>()
  document.body.addEventListener('click', onClick)
  suppressNextClick()
  document.body.click()
  expect(onClick).not.toHaveBeenCalled()
  suppressNextClick()
  // Stands for a drag whose release made no click: the zero-delay timer removes the listener, so
  // the next click gets through.
  vi.runAllTimers()
  document.body.click()
  expect(onClick).toHaveBeenCalledOnce()
  document.body.removeEventListener('click', onClick)
})
