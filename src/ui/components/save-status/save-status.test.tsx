/*
 * Checks the save status at three levels: the store alone under a fake clock, a control with its
 * indicator, and the hook that reports failures after unmounting. The store test writes down the
 * time and state of each change, so that delays and order are compared as one string. The other
 * two spy on the error toast to see when a failure goes there.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import { toast } from '../toasts/toast.tsx'
import { SaveIndicator } from './save-indicator.tsx'
import { createSaveStatusStore } from './save-status-store.ts'
import { useReportWhenUnmounted, useSaveStatus } from './use-save-status.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const after = (ms: number, err?: Error) =>
  new Promise<void>((resolve, reject) => setTimeout(() => (err ? reject(err) : resolve()), ms))

// In the third case the three saves start together at 0. `saving` appears at 400; the results at
// 500 and 600 belong to older saves and change nothing; the newest gives `saved` at 900, and 2000
// later the status is idle.
test.each([
  { name: 'a quick save never shows that it is saving', saves: [[100]], shown: '100 saved, 2100 idle' },
  { name: 'a slow one does', saves: [[900]], shown: '400 saving, 900 saved, 2900 idle' },
  { name: 'only the newest counts', saves: [[500], [600, 'fails'], [900]], shown: '400 saving, 900 saved, 2900 idle' },
  { name: 'a failure stays', saves: [[100, 'fails']], shown: '100 failed' },
] as { name: string; saves: [number, string?][]; shown: string }[])('$name', async ({ saves, shown }) => {
  // `Date` is faked along with the timers, so `Date.now()` counts the milliseconds from the start
  // of the test.
  vi.useFakeTimers({ now: 0, toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const store = createSaveStatusStore()
  const seen: string[] = []
  const leave = store.subscribe(() => seen.push(`${Date.now()} ${store.getSnapshot().state}`))
  const answers = saves.map(([ms, fails]) => store.track(after(ms, fails ? new Error(fails) : undefined)))
  await vi.runAllTimersAsync()
  // A failed save answers false even when a newer one has replaced it.
  expect([seen.join(', '), await Promise.all(answers)]).toEqual([shown, saves.map(([, fails]) => !fails)])
  leave()
  // Leaving clears a failure, which would otherwise stay; in the other cases the timer has already
  // brought the store back to idle.
  expect(store.getSnapshot().state).toBe('idle')
})

test('a failure shows beside its control, or as a toast once the control is gone', async () => {
  const errors = vi.spyOn(toast, 'error')
  const late = Promise.withResolvers<void>()
  const action = vi.fn<() => unknown>(() => late.promise)
  // The first call throws before it returns a promise, which must show as a failure too. The
  // second gets the promise that stays open until after the unmount.
  action.mockImplementationOnce(() => {
    throw new Error('The disk is full')
  })
  function Setting() {
    const { run, status } = useSaveStatus(action, { label: 'Theme' })
    return (
      <>
        <button onClick={() => void run()}>Save</button>
        <SaveIndicator status={status} label="Theme" />
      </>
    )
  }
  const { unmount } = await render(<Setting />)
  await userEvent.click(page.getByRole('button'))
  await expect.element(page.getByRole('status')).toHaveTextContent('Unable to save: The disk is full')
  await userEvent.click(page.getByRole('button'))
  await expect.element(page.getByRole('status')).toHaveTextContent('Saving Theme')
  await unmount()
  late.reject(new Error('Offline'))
  await expect.poll(() => errors.mock.calls).toEqual([[{ title: 'Unable to save Theme', message: 'Offline' }]])
})

test('a component that shows its own failures has them reported only when it is gone', async () => {
  const errors = vi.spyOn(toast, 'error')
  const { result, unmount } = await renderHook(useReportWhenUnmounted)
  result.current(Promise.reject(new Error('Seen')), 'Name')
  // Lets the first rejection be handled while the component is still mounted, so `Seen` must not
  // reach the toast.
  await Promise.resolve()
  await unmount()
  // Without a label the title falls back to a general one.
  result.current(Promise.reject(new Error('Unseen')))
  await expect.poll(() => errors.mock.calls).toEqual([[{ title: 'Unable to save a setting', message: 'Unseen' }]])
})
