/*
 * Lets a module fail to load while unsaved work is held, with the server answering throughout.
 * Faked timers drive the loop that asks the server again, and the hold lasts until the test is
 * over, so the loop never gets as far as the reload.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { holdUnsavedWork } from '../unsaved-work.ts'
import { installStalePageReload } from './stale-page.ts'

test('a page whose modules are gone is not loaded anew while it has unsaved work, and says so once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const release = holdUnsavedWork()
  const look = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response())
  onTestFinished(() => {
    vi.useRealTimers()
    look.mockRestore()
    release()
  })
  // A phone that has no signal just now waits as well.
  const offline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  onTestFinished(() => offline.mockRestore())
  const onHeld = vi.fn<() => void>()
  installStalePageReload({ onHeld })
  const missing = new Event('vite:preloadError', { cancelable: true })
  dispatchEvent(missing)
  expect(missing.defaultPrevented).toBe(true)
  // A page that is loaded anew asks no second time.
  for (let looks = 1; looks < 3; looks++) {
    // The first request leaves within the dispatch itself; each 2000 ms ends one wait and brings
    // the next, so the loop sees 1 and then 2.
    expect(look).toHaveBeenCalledTimes(looks)
    await vi.advanceTimersByTimeAsync(2000)
  }
  expect(onHeld).toHaveBeenCalledOnce()
})
