/*
 * Runs the window modules against test windows and hand-written hooks, with no real shell. Several
 * tests collect strings or small tuples in one list, often the `done` list of the test window
 * itself, and compare it whole, so the order of effects is checked along with the effects. The
 * focus order, the loading state and the clock of a target are plain variables that a test changes
 * between calls.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestLogger } from '#platform/chromium/testing/test-shell.ts'
import type { Display } from '#platform/window.ts'
import { startWindowLoad, type FirstLoadHooks, type RemoteBinding, type WindowCreationOptions } from './first-load.ts'
import { launchFocusGrant } from './launch-focus-grant.ts'
import { loadWindowPage } from './load-window-page.ts'
import { createRestoreSplashes } from './restore-splash.ts'
import { readShownTarget, routeOf } from './shown-target.ts'
import { targetReveal, type ShownInfo } from './target-reveal.ts'
import { createTestWindow, type TestWindow } from './testing/test-window.ts'
import { windowPicker } from './window-picker.ts'
import type { WindowRecord } from './window-record.ts'
import { createWindowTracker } from './window-tracker.ts'

const log = createTestLogger()
const screenOf = (id: string, x = 0): Display => ({
  id,
  bounds: { x, y: 0, width: 1000, height: 800 },
  workArea: { x, y: 30, width: 1000, height: 770 },
  scaleFactor: 1,
})
const record: WindowRecord = {
  version: 1,
  bounds: { x: 1100, y: 100, width: 700, height: 500 },
  displayId: 'b',
  displayBounds: screenOf('b', 1000).bounds,
  isMaximized: true,
  isFullScreen: false,
  key: 'k1',
  route: '#/session/5',
  connection: { kind: 'local' },
}

test('collections forget a closed window before anybody who comes later hears of it', () => {
  const tracker = createWindowTracker()
  const window = createTestWindow()
  const { id } = window.page
  const heard: unknown[] = []
  // Registered before the collections exist, yet it must find both empty, since `afterClosed`
  // listeners run behind the whole `onClosed` list whatever the order of registration. It can name
  // `names` and `pages` ahead of their declaration because it runs only at `destroy`.
  tracker.afterClosed(({ webContentsId }) => heard.push(['after', webContentsId, names.size, pages.size]))
  const names = tracker.byWindowId<string>().set(window.id, 'one')
  const pages = tracker.webContentsIds().add(id)
  tracker.onClosed(({ windowId }) => heard.push(['closed', windowId]))
  const addCleanUp = tracker.track(window)
  addCleanUp(() => heard.push('cleaned up'))
  // The tracker copied the page id in `track`. If it read the id at closing it would get -1, the
  // delete would miss, and `pages.size` would be 1 instead of 0.
  Object.assign(window.page, { id: -1 })
  window.destroy()
  expect(heard).toEqual([['closed', window.id], ['after', id, 0, 0], 'cleaned up'])
})

test.each<{
  name: string
  freeze?: (window: TestWindow) => Promise<string>
  wanted?: false
  outcome: string[]
}>([
  { name: 'a page takes the place of the frozen one', outcome: ['loaded', 'thawed'] },
  {
    name: 'a window that goes while it freezes loads nothing',
    // The comma runs `destroy` first and then still resolves with a key, so the freeze succeeds
    // for a window that is already gone.
    freeze: async (window) => (window.destroy(), 'key'),
    outcome: ['The window closed before the page loaded'],
  },
  {
    name: 'a load that nobody wants any more gives up',
    wanted: false,
    outcome: ['Another page load took the place of this one', 'thawed'],
  },
  {
    name: 'a page that cannot be frozen is replaced all the same',
    freeze: () => Promise.reject(new Error('gone')),
    outcome: ['loaded'],
  },
  {
    name: 'a page that never freezes is replaced in time',
    // This promise never settles, so it is the cap of 20 ms that lets the load go on. No key ever
    // arrives, hence no `thawed` in the outcome.
    freeze: () => new Promise(() => {}),
    outcome: ['loaded'],
  },
])('$name', async ({ freeze = async () => 'key', wanted = true, outcome }) => {
  const window = createTestWindow()
  window.page.insertCss = () => freeze(window)
  const load = loadWindowPage(window, async () => void window.done.push('loaded'), {
    log,
    freezeCapMs: 20,
    stillWanted: () => wanted,
  })
  // A refused load puts its message at the front, because `thawed` may be in the list by the time
  // the rejection is caught.
  await load.catch((err: Error) => window.done.unshift(err.message))
  await vi.waitFor(() => expect(window.done).toEqual(outcome))
})

test.each<[string, WindowCreationOptions, string[]]>([
  ['a new window', {}, ['attach #/', 'report local first load ']],
  ['a restored window', { restoreFrom: record }, ['attach #/session/5', 'report local first load #/session/5']],
  [
    'a window that returns to its route later',
    { restoreFrom: record, loadAtRoot: true },
    ['attach #/session/5', 'hold', 'report local first load #/'],
  ],
  [
    'a window that waits for its connection',
    { pendingReconnect: { configId: 'c', postConnectRoute: '#/' } },
    ['attach #/', 'pending c', 'report local first load recovery'],
  ],
  [
    'a window that stands in for another',
    { restoreFrom: record, restoreSplashConfigId: 'c' },
    ['attach #/session/5', 'hold', 'try restore splash local load restoring'],
  ],
  [
    'a window of another machine',
    { restoreFrom: record, targetBinding: { baseUrl: 'http://far', token: 't' } as RemoteBinding },
    ['attach #/session/5', 'remote http://far #/session/5'],
  ],
])('%s begins with its own page', async (_name, options, expected) => {
  const done: string[] = []
  // The report hooks receive a bare promise. This map leads from it back to the address it was
  // made for, which proves that the very promise from `loadLocal` was passed on; another one would
  // print `undefined`.
  const loads = new Map<Promise<void>, string>()
  const load = (label: string, promise: Promise<void>) => void done.push(`${label} ${loads.get(promise)}`)
  const hooks: FirstLoadHooks = {
    attachPersistence({ route }) {
      done.push(`attach ${route}`)
      return { key: '', holdRoute: () => done.push('hold') }
    },
    holdSavedRoute: (persistence) => persistence.holdRoute(),
    rememberPendingReconnect: ({ configId }) => void done.push(`pending ${configId}`),
    loadRemote: ({ baseUrl }, route) => void done.push(`remote ${baseUrl} ${route}`),
    loadLocal(route = '', search = '') {
      const promise = Promise.resolve()
      loads.set(promise, route + search)
      return promise
    },
    loadReported: (label, promise) => load(`report ${label}`, promise),
    loadBestEffort: (label, promise) => load(`try ${label}`, promise),
    bootSearch: (mode) => Object.keys(mode)[0]!,
  }
  // Nothing is awaited before the check, so the hooks have to be called in this same turn.
  startWindowLoad(options, hooks)
  expect(done).toEqual(expected)
})

test('a stand-in shows itself only when the connection takes long, and is handed over once', () => {
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.useFakeTimers()
  const grant = launchFocusGrant()
  const opened: TestWindow[] = []
  const openSplash = createRestoreSplashes((options) => {
    const window = createTestWindow()
    grant.showOnce(window, options.holdShow!, () => window.show())
    opened.push(window)
    return window
  }, grant)
  const [quick, slow, closed] = [1, 2, 3].map(() => openSplash(record, 'c'))
  for (const splash of [quick, slow, closed]) splash!.revealAfterGrace()
  // `take` gives the window away once: afterwards `current` and a second `take` find nothing.
  expect([quick!.take(), quick!.current(), quick!.take()]).toEqual([opened[0], undefined, undefined])
  opened[2]!.destroy()
  // A minute is beyond the grace period, so a window without its `show` by now was left alone:
  // `quick` because it was handed over, `closed` because it was destroyed.
  vi.advanceTimersByTime(60_000)
  expect(opened.map(({ done }) => done)).toEqual([[], ['show'], []])
  expect([slow!.current(), closed!.current()]).toEqual([opened[1], undefined])
  vi.useRealTimers()
})

test('on Wayland, where it could never show itself later, a stand-in is there at once', () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  onTestFinished(() => void vi.unstubAllEnvs())
  const held: unknown[] = []
  const openSplash = createRestoreSplashes(({ holdShow }) => {
    held.push(holdShow)
    return createTestWindow()
  }, launchFocusGrant())
  openSplash(record, 'c')
  expect(held).toEqual([false])
})

test('one restored window gets the keyboard, and its replacement after it', () => {
  const grant = launchFocusGrant()
  const main = { restored: true, isMainWindow: true, takeLaunchFocus: false }
  const claims = [{ ...main, isMainWindow: false }, main, main, { ...main, restored: false, isMainWindow: false }]
  // The claims run in order against one grant, which remembers that the keyboard was given. The
  // second claim takes it, so the equal third one gets nothing; the fourth is not restored and
  // takes focus without coming to the foreground.
  expect(claims.map((claim) => grant.claim(claim))).toEqual([
    { takeFocus: false, foreground: false },
    { takeFocus: true, foreground: true },
    { takeFocus: false, foreground: false },
    { takeFocus: true, foreground: false },
  ])
  const [focused, held] = [createTestWindow({ focused: true }), createTestWindow()]
  // An unfocused window gives nothing back. A focused one does, so the next claim of `main`
  // succeeds although the same claim was refused above.
  expect([grant.retireForReplacement(createTestWindow()), grant.retireForReplacement(focused)]).toEqual([false, true])
  expect(grant.claim(main).takeFocus).toBe(true)

  const show = vi.fn<(reason: string) => void>()
  const showNow = grant.showOnce(held, true, show)
  showNow('created')
  expect(show).not.toHaveBeenCalled()
  grant.reveal(held)
  showNow('again')
  expect(show.mock.calls).toEqual([['reveal']])
})

/** Three windows on this machine and one on another, none of which was ever focused. */
function createPicking() {
  const windows = [1, 2, 3, 4].map(() => createTestWindow())
  const focused: number[] = []
  const tasks = new Map(windows.map(({ id }, at) => [id, at === 0 ? 'other' : 'task']))
  const showsTask = ({ id }: { id: number }, taskId: string) => tasks.get(id) === taskId
  const hostOf = (window: unknown) => (window === windows[3] ? 'far' : 'local')
  const picker = windowPicker({
    // Reversed, so that a picker which simply took the head of the list would answer with the
    // fourth window, not with the first.
    windows: () => windows.toReversed(),
    // The array itself is handed out, so ids that a test pushes later count at the next question.
    focusedIds: () => focused,
    isPickable: ({ destroyed }) => !destroyed,
    hostOf,
    showsTask,
  })
  return { windows, focused, picker, hostOf, showsTask }
}

test('the window that the person used last is the one that they mean', () => {
  const { windows, focused, picker } = createPicking()
  const [first, second, third] = windows
  const wanted = { host: 'local', taskId: 'task', canTake: () => true }
  expect(picker.lastFocusedWhere(() => true)).toBeUndefined()
  expect([picker.mostRecentWhere(() => true), picker.showingTask(wanted)]).toEqual([first, second])
  // Most recent first: 99 has to be passed over, and `third` comes ahead of `first`.
  focused.push(99, third!.id, first!.id)
  expect([picker.mostRecentWhere(() => true), picker.showingTask(wanted)]).toEqual([third, third])
  expect(picker.showingTask({ ...wanted, preferred: second! })).toBe(second)
  second!.destroyed = true
  expect(picker.showingTask({ ...wanted, preferred: second! })).toBe(third)
  expect(picker.showingTask({ ...wanted, host: undefined })).toBeUndefined()
  expect(picker.mostRecentWhere((window) => window === second)).toBeUndefined()
})

test('a target goes to the window that shows it already, and waits for a page that is still loading', () => {
  const { windows, picker, hostOf, showsTask } = createPicking()
  const [first, second, third, far] = windows
  const shown = new Map<number, ShownInfo>([[first!.id, {}]])
  const sent: unknown[] = []
  let now = 0
  const targets = targetReveal({
    shown,
    isLoading: ({ page }) => page.loading,
    send: (window, target) => sent.push([window.id, target]),
    now: () => now,
    holdMs: 100,
    sourceOf: hostOf,
    canShow: () => true,
    windowPicker: picker,
    showsTask,
    bringToFront: (window) => window.focus(),
  })
  targets.reportShown(third!, { sessionId: 's1' })
  expect(targets.reveal({ sessionId: 's1' }, 'local')).toBe(third)
  expect(targets.reveal({ sessionId: 's2' }, 'local')).toBe(first)
  expect(targets.reveal({ sessionId: 's1' }, 'far')).toBeUndefined()
  // `splice(0)` empties the list as it is read, so the checks below see only later sends. The
  // reveal for `far` that found no window left no entry.
  expect(sent.splice(0)).toEqual([
    [third!.id, { sessionId: 's1' }],
    [first!.id, { sessionId: 's2' }],
  ])

  for (const window of [second!, far!]) window.page.loading = true
  targets.show(second!, { taskId: 'a' })
  // One target waits for each window, and the later replaces the earlier, so `a` is never sent.
  targets.show(second!, { taskId: 'b' })
  targets.show(far!, { taskId: 'c' })
  targets.reportShown(second!, {})
  expect(sent).toEqual([])
  second!.page.loading = false
  targets.loadSettled(second!)
  // `c` has waited since time 0, and 101 is past the hold of 100, so it is dropped although the
  // page is ready. `b` went out while the time was still 0.
  now = 101
  far!.page.loading = false
  targets.reportShown(far!, {})
  expect(sent).toEqual([[second!.id, { taskId: 'b' }]])
  expect(second!.done).toEqual(['focus', 'focus'])
})

// The characters `/`, space, `+`, `%` and `&` could split or alter the address if they went in
// unescaped. The empty target must come back empty.
test.each([{ sessionId: 'a/b' }, { taskId: 't 1+%' }, { taskId: 't1', sessionId: 's&1' }, {}])(
  'the address of %j tells what it shows',
  (target) => expect(readShownTarget(`http://orvane.localhost/index.html${routeOf(target)}`)).toEqual(target),
)

test('the address of an earlier version still names its session', () =>
  expect(readShownTarget('http://orvane.localhost/#/session/5?tab=2')).toEqual({ sessionId: '5' }))
