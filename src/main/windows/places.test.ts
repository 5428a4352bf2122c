/*
 * Checks how windows are placed, remembered over launches and opened again. The first tables hand
 * simple displays and one shared record to the placement functions and compare the resulting
 * rectangles. The later tests work on a registry: `openProfile` keeps one database, and each
 * `launch()` builds a new registry on it, so a second call reads what the first run stored. The
 * last table feeds the windows restored that way to the launch plan, whose callbacks write down
 * each step as text, so that order counts as well.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import type { Display, Rectangle } from '#platform/window.ts'
import { planLaunchWindows, type LaunchInputs } from './launch-plan.ts'
import { matchSavedDisplay, placeNewWindow, placeRestoredWindow, type NewWindowFacts } from './placement.ts'
import type { RestoreSplash } from './restore-splash.ts'
import { createTestWindow } from './testing/test-window.ts'
import { placementOf, type WindowRecord } from './window-record.ts'
import { createWindowRegistry } from './window-registry.ts'

/**
 * The work area starts 30 below the top of the display and is 770 high. The expected positions
 * below count from it: a centred window is centred in the work area, not in the full bounds.
 */
const screenOf = (id: string, x = 0, more: Partial<Display> = {}): Display => ({
  id,
  bounds: { x, y: 0, width: 2000, height: 800 },
  workArea: { x, y: 30, width: 2000, height: 770 },
  scaleFactor: 1,
  ...more,
})
const primary = screenOf('a')
/**
 * Lies 100 to the right of the left edge of display `b`, which starts at x 2000. Id, label, bounds
 * and scale factor are the four marks by which the first table finds that display again.
 */
const record: WindowRecord = {
  version: 1,
  bounds: { x: 2100, y: 100, width: 700, height: 500 },
  displayId: 'b',
  displayBounds: screenOf('b', 2000).bounds,
  displayLabel: 'Wall',
  displayScaleFactor: 2,
  isMaximized: true,
  isFullScreen: false,
  key: 'k1',
  route: '#/task-detail/5',
  connection: { kind: 'local' },
}
const remote: WindowRecord = { ...record, key: 'r1', connection: { kind: 'remote', configId: 'c1' } }
/**
 * The record's scale factor. `screenOf` gives 1 by default, so a display made without this has the
 * saved size but does not count as looking the same.
 */
const fine = { scaleFactor: 2 }

// Each row also offers a weaker match, which shows the order of the marks. In the first, `c` has
// the saved bounds, yet `b` wins by its id from x 4000. Two displays that look alike are no match
// at all: the primary one is answered, with `matched` false.
test.each([
  ['its id', [screenOf('c', 2000), screenOf('b', 4000)], 'b'],
  ['its label', [screenOf('c', 2000), screenOf('d', 4000, { label: 'Wall' })], 'd'],
  ['its place', [screenOf('c', 2000), screenOf('d', 4000, fine)], 'c'],
  ['its looks', [screenOf('d', 4000, fine)], 'd'],
  ['nothing when two look alike', [screenOf('d', 4000, fine), screenOf('e', 6000, fine)], 'a'],
])('a display is found again by %s', (_name, others, id) =>
  expect(matchSavedDisplay(record, [primary, ...others], primary)).toMatchObject({
    display: { id },
    matched: id !== 'a',
  }),
)

// In the second row the display has moved to x 0 and ends at 2000, so a window 700 wide can start
// at 1300 at most, and x 2100 becomes 1300. In the third the display is not found, which drops the
// position and the maximised state.
test.each([
  ['comes back as it was', screenOf('b', 2000), { bounds: record.bounds, maximize: true }],
  ['moves into view', screenOf('b', 0), { bounds: { ...record.bounds, x: 1300 }, maximize: true }],
  ['keeps only its size without its display', primary, { bounds: { width: 700, height: 500 }, maximize: false }],
])('a remembered window %s', (_name, display, expected) => {
  const { bounds, maximize } = placeRestoredWindow(record, [display], display, { width: 1, height: 1 })
  expect({ bounds, maximize }).toEqual(expected)
})

// Centring gives x = (2000 - 700) / 2 = 650 and y = 30 + (770 - 500) / 2 = 165. Stepping aside
// moves by 28 both ways until no window starts there: 2100, 2128, then 2156. At x 3300 the window
// already ends at 4000, the right edge of its display, so it stays although the place is occupied.
test.each<[string, Partial<NewWindowFacts>, Partial<Rectangle>]>([
  ['opens where the last one was', {}, record.bounds],
  ['is centred on the display of its opener', { openerDisplay: primary }, { x: 650, y: 165, width: 700 }],
  ['steps aside', { occupied: [record.bounds, { x: 2128, y: 128 }] }, { x: 2156, y: 156 }],
  [
    'stops stepping at the edge',
    { remembered: { ...record, bounds: { ...record.bounds, x: 3300, y: 300 } }, occupied: [{ x: 3300, y: 300 }] },
    { x: 3300, y: 300 },
  ],
  [
    'for settings is only as wide as its content',
    { kind: 'settings', zoom: 1.5, remembered: { ...record, bounds: { ...record.bounds, width: 1900 } } },
    { width: 1317 },
  ],
])('a new window %s', (_name, facts, expected) => {
  const displays = [primary, screenOf('b', 2000)]
  // Facts of a row are spread over these, so a row names just what differs from a main window with
  // a remembered place and nothing in its way.
  const usual = { remembered: record, displays, primary, occupied: [], openerDisplay: undefined, zoom: 1 }
  expect(placeNewWindow({ ...usual, kind: 'main', ...facts }).bounds).toMatchObject(expected)
})

/**
 * `stored` holds settings as an earlier run would have left them; they are written as JSON text
 * before the first launch.
 */
function openProfile(stored: Record<string, unknown> = {}) {
  const opened = openTestDatabase()
  onTestFinished(() => opened[Symbol.dispose]())
  const { database: db } = opened
  for (const [key, value] of Object.entries(stored)) db.setSetting(key, JSON.stringify(value))
  // The registry asks for this array through a function, so a display that a test pushes later is
  // seen by a registry that already runs.
  const displays = [primary]
  const launch = () => {
    const registry = createWindowRegistry({ db, displays: () => displays, logger: createRecordingLogger().logger })
    const restored = registry.restoreWindows(() => 'fresh')
    // Both `source` and `windows` are undefined when there is nothing to restore.
    return { registry, source: restored?.source, windows: restored?.set.windows }
  }
  return { launch, displays }
}

/**
 * Keeps its bounds in a variable, so a move by the registry can be read back through
 * `normalBounds`. `maximize` may name `window` before it is assigned, because it runs later.
 */
function createPlaced(x: number) {
  let bounds = { x, y: 30, width: 700, height: 500 }
  const window = createTestWindow({
    normalBounds: () => bounds,
    setBounds: (next) => void (bounds = { ...bounds, ...next }),
    maximize: () => void Object.assign(window, { maximized: true }),
  })
  return window
}
const listOf = (...windows: unknown[]) => ({ 'window.openWindows': { version: 1, windows } })

test('open windows are remembered over launches, and of closed ones the last', async () => {
  const { launch } = openProfile()
  const first = launch().registry
  const [one, two, three] = [createPlaced(10), createPlaced(20), createPlaced(30)]
  first.attach(one, { ...record, key: 'one' }, false)
  // With its route held, this window keeps `#/` although its page commits the dashboard below,
  // while `one` takes over the new route.
  first.attach(two, { ...record, key: 'two', route: '#/' }, false).holdRoute()
  first.attach(three, { ...record, route: '#/settings-window' }, false)
  await three.opened
  for (const { page } of [one, two]) page.events.emit('committed', 'http://orvane.localhost/#/dashboard', false)
  // Makes `one` the latest window: it comes after `two` in the restored list, though it was
  // attached first, and the next launch reports its x of 10 as the latest state.
  one.events.emit('focus')
  three.destroy()
  expect(first.lostJustNow()).toMatchObject([{ bounds: { x: 30 } }])
  first.close()
  // Comes after `close()`, so this end does not count as the user closing a window: `one` is still
  // in the list at the next launch. `three` went while the registry was open and is not.
  one.destroy()

  const { registry, windows } = launch()
  expect(windows).toMatchObject([
    { key: 'two', route: '#/' },
    { key: 'one', route: '#/dashboard', bounds: { x: 10 }, displayId: 'a' },
  ])
  // The settings window is remembered apart from the main ones, so its x of 30 does not replace
  // the 10 of `one`.
  expect([registry.latestWindowState()?.bounds.x, registry.overlayPlacement('settings')?.bounds.x]).toEqual([10, 30])
  const last = createPlaced(40)
  registry.attach(last, record, false)
  await last.opened
  last.destroy()
  registry.persist()
  const third = launch().registry
  expect([third.targetToReopen()?.route, third.latestWindowState()?.bounds.x]).toEqual([record.route, 40])
})

test('a bad record is dropped alone, the older key is read, and a run without windows changes nothing', () => {
  // Of the three entries the first is too narrow and the last is no object, and the valid one
  // between them survives. The first launch attaches no window, and its `close()` must leave the
  // stored list as it was.
  const { launch } = openProfile(listOf({ ...record, bounds: { ...record.bounds, width: 10 } }, record, 'x'))
  launch().registry.close()
  expect(launch().windows).toEqual([record])
  expect(openProfile({ 'window.state': placementOf(record) }).launch()).toMatchObject({
    source: 'legacy',
    windows: [{ ...record, key: 'fresh', route: '#/' }],
  })
})

test('a window keeps its own place while its display is away, and goes back when that returns', async () => {
  const { launch, displays } = openProfile()
  const { registry } = launch()
  const window = createPlaced(10)
  registry.attach(window, record, true)
  await window.opened
  // A move while the display is away must not overwrite the saved place with the x of 10 where the
  // window has to be for now.
  window.events.emit('move')
  // Changes nothing yet, since `b` is still missing. The same call after the push moves the window
  // to its saved bounds and maximises it.
  registry.savedDisplayReturned()
  registry.persist()
  expect([launch().windows, window.normalBounds().x]).toEqual([[record], 10])
  displays.push(screenOf('b', 2000))
  registry.savedDisplayReturned()
  expect([window.normalBounds(), window.maximized]).toEqual([record.bounds, true])
})

test('windows of a removed connection become local, whether they are open or still wait', () => {
  const { launch } = openProfile()
  const { registry } = launch()
  // `r1` only waits at the gate and `r2` is an attached window. Both must be rewritten, in the
  // store and, for `r1`, in the gate, which would otherwise still hand out the removed connection.
  const gate = registry.openRestoreGate([remote])
  registry.attach(createPlaced(10), { ...remote, key: 'r2', route: '#/changes/5' }, true)
  registry.scrubConnection('c1')
  const local = { connection: { kind: 'local' } }
  expect(launch().windows).toMatchObject([
    { ...local, key: 'r1', route: '#/' },
    { ...local, key: 'r2', route: '#/changes/5' },
  ])
  expect(gate.find('r1')).toMatchObject(local)
})

const saved = { id: 'c1', name: 'Office' }
const seeded = { ...listOf(), 'window.lastState': { remote: { configId: 'c1' } } }

// The columns are the stored settings, changes to the inputs, changes to the connections, and the
// exact steps. With a local window to show, the remote one gets no splash, though its host is
// still restored. In the background not even that happens.
test.each<[string, Record<string, unknown>, Partial<LaunchInputs>, object, string[]]>([
  ['local windows open at once', listOf(remote, record), {}, {}, ['restore c1', 'open k1 #/task-detail/5']],
  ['a remote one alone has a splash', listOf(remote), {}, {}, ['restore c1', 'splash r1 false']],
  ['a seeded profile reopens its connection', seeded, {}, {}, ['restore c1', 'splash fresh false', 'reopening']],
  ['a removed connection comes back local', listOf(remote), {}, { savedConnections: () => [] }, ['open r1 #/']],
  ['restoring is off', listOf(record), { restoreWindowsOnLaunch: false }, {}, ['last']],
  ['in the background nothing opens', listOf(record, remote), { background: true }, {}, []],
  [
    'a development remote opens alone',
    listOf(record),
    {},
    { resolveDevRemote: () => saved },
    ['restore c1', 'splash fresh true'],
  ],
])('at launch: %s', (_name, stored, inputs, connections, expected) => {
  const { registry, windows = [] } = openProfile(stored).launch()
  const note = vi.fn<(step: string) => void>()
  planLaunchWindows({
    background: false,
    restoreWindowsOnLaunch: true,
    stored: windows,
    registry,
    primaryDisplay: primary,
    newKey: () => 'fresh',
    connections: {
      savedConnections: () => [saved],
      // Lets every connection through at once, so no row has one that waits for a sign-in.
      splitByLocalSignIn: (connectable) => ({ connectable, waiting: [] }),
      resolveDevRemote: null,
      beginHostRestore: (id) => note(`restore ${id}`),
      setReopeningSplash: () => note('reopening'),
      ...connections,
    },
    createWindows: (all) => all.forEach(({ restoreFrom }) => note(`open ${restoreFrom?.key} ${restoreFrom?.route}`)),
    reopenLastWindow: () => note('last'),
    openRestoreSplash({ key }, _configId, ephemeral) {
      note(`splash ${key} ${ephemeral}`)
      // Has no methods, so a plan that called one of them right away would throw.
      return {} as RestoreSplash
    },
    ...inputs,
  })
  // Each call carries one text, so flattening gives the steps in order, and an extra step fails
  // the row too.
  expect(note.mock.calls.flat()).toEqual(expected)
})
