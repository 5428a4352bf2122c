/*
 * Tests the tray's parts together with the badge and the reports that feed them. Plain objects and
 * small fakes stand in for the platform, and most of the fakes write what they are told into an
 * array, so that one comparison checks content, order and number of calls. The tracker runs on a
 * fake clock, and the menu is compared as an outline of its labels.
 */
import { expect, test, vi } from 'vitest'
import type { SessionBuckets } from '#common/attention/session-buckets.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { MenuItem } from '#platform/shell.ts'
import { createTestWindow } from '../windows/testing/test-window.ts'
import { updateDockBadge } from './dock-badge.ts'
import { remoteBucketReports } from './machine-reports.ts'
import { parseNeedsYouReport } from './needs-you-report.ts'
import { taskStatusText } from './status-texts.ts'
import { buildTrayMenu, type TrayActions } from './tray-menu.ts'
import { drawOverlay } from './tray-pictures.ts'
import { trayStatusTracker, type TrayLevel, type TrayStatus } from './tray-status.ts'
import type { WaitingRow } from './waiting-tasks.ts'

const row = { taskId: 't1', title: 'Fix it', reason: 'answer', word: 'Waits', detail: '' }
/**
 * Valid as it stands. The tests spread it and change one thing, so a refusal can be put down to
 * that change.
 */
const report = { count: 1, attention: 1, working: 0, urgent: 'answer', rows: [row], askOrvane: null }

test('a report keeps 40 rows, and drops those that lead nowhere', () => {
  const rows = Array.from({ length: 45 }, (_, at) => ({ ...row, taskId: `t${at}` }))
  // The given `count` is 1, yet 40 comes out: the count is not left below the number of rows kept.
  expect(parseNeedsYouReport({ ...report, rows })).toMatchObject({ count: 40, rows: { length: 40 } })
  const parsed = parseNeedsYouReport({
    ...report,
    rows: [
      { ...row, title: 'x'.repeat(5000) },
      { ...row, taskId: null },
      { ...row, reason: 'bored' },
      { ...row, title: '' },
      5,
    ],
  })
  // The first row survives with its title cut to 200. The others fail one by one: no place to go,
  // an unknown reason, an empty title, and no object at all.
  expect(parsed?.rows).toEqual([{ ...row, title: 'x'.repeat(200) }])
  // A session is enough of a place to go when there is no task.
  expect(parseNeedsYouReport({ ...report, rows: [{ ...row, taskId: null, sessionId: 's1' }] })?.rows).toHaveLength(1)
})

// A bad row costs just itself, but a bad field of the report costs the whole. With `count` at 1,
// an `attention` of 2 can't be true.
test.each([
  ['more that ask than there are', { attention: 2 }],
  ['a negative count', { working: -1 }],
  ['an unknown urgency', { urgent: 'very' }],
  ['no rows', { rows: undefined }],
])('a report with %s is ignored whole', (_what, wrong) => {
  expect(parseNeedsYouReport({ ...report, ...wrong })).toBeUndefined()
})

const buckets = (given: Partial<SessionBuckets>): SessionBuckets => ({
  blocked: [],
  failed: [],
  unread: [],
  working: [],
  ...given,
})

test('of two windows on one machine the newest report counts, and a window that moves on leaves its own', () => {
  // Looked up at each report, and changed further down to move a window.
  const machines = new Map([
    [1, 'far'],
    [2, 'far'],
  ])
  const reports = remoteBucketReports({ machineOf: (windowId) => machines.get(windowId) })
  reports.report(1, buckets({ blocked: ['old'] }))
  reports.report(2, buckets({ blocked: ['a'] }))
  // Window 1 reports again after window 2, so its `new` counts and not `a`. Window 3 is bound to
  // no machine and yields no source.
  reports.report(1, buckets({ blocked: ['new'] }))
  reports.report(3, buckets({ blocked: ['of no machine'] }))
  expect(reports.sources()).toEqual([{ machine: 'far', buckets: buckets({ blocked: ['new'] }) }])

  // The lookup has to name the new machine before the change is announced. Window 2's report then
  // counts for `far`, and `near` has no source until a window reports for it.
  machines.set(1, 'near')
  reports.bindingChanged(1, 'far', 'near')
  expect(reports.sources()).toEqual([{ machine: 'far', buckets: buckets({ blocked: ['a'] }) }])
})

test('the icon says what menu and badge say, and an agent that stops for a moment still works', () => {
  // Must come before the tracker is created, which starts a timer at once and later reads the
  // clock.
  vi.useFakeTimers()
  const session = (id: string, state: string) => ({ id, state, taskId: 't' }) as SessionRecord
  const events = new BackendEventEmitter()
  const seen: TrayStatus[] = []
  // `far` has no sessions here, so its level can come from nowhere but `needsYou`.
  const levels = new Map<string, TrayLevel>([['far', 'unread']])
  const tracker = trayStatusTracker({
    events,
    // Read when the start timer fires at 1000 ms. The recount follows at 1100, so the 1200 below
    // covers both.
    listSessions: () => [session('a', 'running'), session('b', 'running')],
    remote: { sources: () => [], subscribe: () => () => {} },
    needsYou: { levels: () => levels, subscribe: () => () => {} },
    onChange: (status) => seen.push(status),
  })
  vi.advanceTimersByTime(1_200)
  expect(seen.at(-1)).toEqual({ level: 'unread', levels: { local: 'working', far: 'unread' } })

  // Nobody is notified of this. The recount that the next two events cause reads the emptied map.
  levels.clear()
  events.emit('state-changed', session('a', 'idle'))
  // Its task is on hold, where a question can wait.
  events.emit('state-changed', session('b', 'waiting'))
  // The events come at 1200 and the recount at 1300, where the pause begins. At 1400 the machine
  // still counts as working; the pause ends at 4300, before the next check at 4400.
  vi.advanceTimersByTime(200)
  expect(seen.at(-1)).toEqual({ level: 'working', levels: { local: 'working' } })
  vi.advanceTimersByTime(3_000)
  expect(tracker.getStatus().level).toBe('none')

  tracker.dispose()
  // With the listeners removed, neither this event nor a leftover timer may change the status.
  events.emit('sessions-changed', [])
  vi.advanceTimersByTime(5_000)
  expect(tracker.levelOf('local')).toBe('none')
  // The clock is shared by the whole file, so later tests would otherwise run on the fake one.
  vi.useRealTimers()
})

// The last case has a `count` of 0, so the working part keeps its full wording after Ask Orvane,
// and `failed` wins although `unread` is listed first.
test.each([
  [{ count: 3, attention: 1, working: 2 }, '1 task needs you · 2 unread · 2 in progress'],
  [{ count: 2, attention: 0, working: 0 }, '2 unread tasks'],
  [{ askOrvane: { reasons: ['unread', 'failed'] }, working: 1 }, 'Ask Orvane failed · 1 task in progress'],
])('%j tasks read "%s"', (given, text) => {
  const tasks = Object.assign({ count: 0, attention: 0, urgent: null, rows: [], askOrvane: null }, given)
  expect(taskStatusText(translateToEnglish, tasks as never)).toBe(text)
})

/**
 * Makes a badge whose three outlets and debug messages share one array. `push` returns the new
 * length, which is at least 1, so the fakes for dock and overlay report success.
 */
function badgeOn(platform: NodeJS.Platform, setLauncherCount: (count: number) => boolean = () => true) {
  const told: unknown[] = []
  const windows = [createTestWindow({ setOverlay: (_image, text) => Boolean(told.push(text)) })]
  const badge = updateDockBadge({
    platform,
    setDockBadge: (text) => Boolean(told.push(text)),
    // Notes the count first, then answers as the test wants, so a refused count is seen as well.
    setLauncherCount: (count) => (told.push(count), setLauncherCount(count)),
    mainWindows: () => windows,
    isMainWindow: () => true,
    overlayImage: drawOverlay,
    describe: (count) => `${count} wait`,
    debug: (message) => told.push(message),
  })
  return { badge, told, windows }
}

// Each platform has its own form: a text in the dock, a number for the launcher, a description for
// the overlay. An empty text or 0 takes the badge away.
test.each([
  ['darwin', ['5', '']],
  ['linux', [5, 0]],
  ['win32', ['5 wait', '']],
] as const)('the badge on %s shows the count while it is on, and goes with the program', (platform, shown) => {
  const { badge, told } = badgeOn(platform)
  // Five calls, two entries: nothing is told while the badge is off, nor for a repeated count, nor
  // after `dispose`.
  badge.update(5, false)
  badge.update(5, true)
  badge.update(5, true)
  badge.dispose()
  badge.update(7, true)
  expect(told).toEqual(shown)
})

test('a window that comes back or is new gets the mark, and a desktop without counts is told of once', () => {
  const { badge, told, windows } = badgeOn('win32')
  badge.update(1, true)
  // Showing a window again sets its mark anew, though the count is the same. A new window gets it
  // without a further `update`.
  windows[0]!.events.emit('show')
  badge.windowCreated(createTestWindow({ setOverlay: (_image, text) => Boolean(told.push(`new: ${text}`)) }))
  expect(told).toEqual(['1 wait', '1 wait', 'new: 1 wait'])

  const linux = badgeOn('linux', () => false)
  linux.badge.update(1, true)
  linux.badge.update(2, true)
  // The second count is still tried after the refusal, but the message isn't repeated.
  expect(linux.told).toEqual([1, 'this desktop shows no launcher count; the app icon badge is not drawn', 2])
})

test('the menu lists what waits, the windows of each profile, and the right way out', () => {
  const done: string[] = []
  // A click may pass null or nothing; a string argument alone is added to the note, such as the id
  // of a profile.
  const note = (what: string) => (of?: unknown) => void done.push(`${what} ${typeof of === 'string' ? of : ''}`.trim())
  const actions: TrayActions = {
    open: note('open'),
    newWindow: note('new'),
    openNeedsYou: ({ taskId }) => done.push(`task ${taskId}`),
    quit: note('quit'),
    quitAndEndSessions: null,
    openProfile: note('open profile'),
    newProfileWindow: note('new window of'),
    quitProfile: note('quit profile'),
  }
  // Two more than the menu shows directly.
  const rows = Array.from({ length: 12 }, (_, at) => ({ ...row, taskId: `t${at}`, machine: 'local' }) as WaitingRow)
  // The line break checks that labels are made into one line: the outline shows `A window`.
  const window = { id: 1, label: 'A\nwindow', focused: true, focus: note('focus') }
  // A submenu becomes an object under its label and a separator a dash, so the expected menus read
  // like the real ones.
  const outline = (items: readonly MenuItem[] = []): unknown[] =>
    items.map(({ label, submenu, type }) =>
      submenu ? { [label!]: outline(submenu) } : type === 'separator' ? '-' : label,
    )

  const alone = buildTrayMenu(
    { status: 'S', needsYou: rows, windows: [window], profiles: [] },
    actions,
    translateToEnglish,
  )
  expect(outline(alone)).toEqual([
    'S',
    ...Array.from({ length: 10 }, () => 'Fix it: Waits'),
    { '2 more': ['Fix it: Waits', 'Fix it: Waits'] },
    '-',
    'Open Orvane',
    { Windows: ['New window', '-', 'A window'] },
    '-',
    'Quit',
  ])
  // Index 0 is the status and 1 to 10 are direct rows, so 11 is "2 more". Its second item is the
  // twelfth row, `t11`.
  alone[11]!.submenu![1]!.click!(null)

  // The default profile takes the windows passed beside the profiles, here none; Work brings its
  // own. As Work runs, the last item speaks of all profiles.
  const profiles = [
    { id: null, name: 'Default', running: true },
    { id: 'w', name: 'Work', running: true, windows: [window] },
    { id: 'h', name: 'Home', running: false },
  ]
  const several = buildTrayMenu({ status: 'S', needsYou: [], windows: [], profiles }, actions, translateToEnglish)
  expect(outline(several)).toEqual([
    'S',
    '-',
    'Open Orvane',
    '-',
    { Default: ['New window'] },
    { 'Work (running)': ['New window', '-', 'A window', '-', 'Quit Work'] },
    { Home: ['New window'] },
    '-',
    'Quit all profiles',
  ])
  // Home comes after the status, two separators, the open item, Default and Work. It isn't
  // running, so its "New window" opens the profile.
  several[6]!.submenu![0]!.click!(null)
  expect(done).toEqual(['task t11', 'open profile h'])
})
