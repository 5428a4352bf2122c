/*
 * Checks the parsing of requests, the notifier's rules for repeats, groups and watched machines,
 * and where a click leads, all without a real desktop. `openDesktop` puts the real notifier around
 * a fake `notify` that records what was shown and closed and can be told to fail. The last test
 * instead installs the channels on a hand-made context and calls them as a page would. Closing
 * runs through promises, so the tests poll for it.
 */
import { expect, test } from 'vitest'
import { requestNoticeKey } from '#common/attention/notice-rule.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { userDataFolder } from '#platform/folders.ts'
import type { NotificationOptions } from '#platform/shell.ts'
import type { DesktopContext } from '../desktop-context.ts'
import type { NativeChannels } from '../native/channels.ts'
import { installNotifications } from './install-notifications.ts'
import { withdrawAnswered } from './notices-without-windows.ts'
import { parseNotificationRequest } from './notification-request.ts'
import { createDesktopNotifications } from './system-notifier.ts'

test('a request is cut to what a desktop shows', () => {
  const request = parseNotificationRequest({
    id: '1',
    title: 'x'.repeat(1000),
    actions: ['a', 'b', 'c', 'd', 'e', 'f'],
    target: { taskId: 't1', sessionId: 5 },
  })
  // The target is missing because its session id is a number, although its task id would do.
  expect(request).toEqual({
    id: '1',
    title: 'x'.repeat(256),
    force: false,
    silent: false,
    actions: ['a', 'b', 'c', 'd'],
  })
  expect(parseNotificationRequest({ id: '1', title: '', target: { taskId: 't1' } })?.target).toEqual({ taskId: 't1' })
})

test.each([{ silent: 'yes' }, { body: 5 }, { actions: 'Allow' }, { title: undefined }, { force: 1 }])(
  'a request with %j is refused',
  (wrong) => expect(parseNotificationRequest({ id: '1', title: 'T', ...wrong })).toBeUndefined(),
)

function openDesktop() {
  const { logger, lines } = createRecordingLogger()
  // Tests flip `isWatched` and `fails` between calls, and the notifier meets the new values at its
  // next show.
  const desktop = { isWatched: false, fails: false, shown: [] as NotificationOptions[], closed: [] as string[] }
  const notifications = createDesktopNotifications({
    isWatched: (machine) => desktop.isWatched && machine === 'local',
    async notify(options) {
      if (desktop.fails) throw new Error('no server')
      desktop.shown.push(options)
      return { close: () => void desktop.closed.push(options.title) }
    },
    clickLabel: () => 'View',
    logger,
  })
  const show = (title: string, more: object = {}, machine = 'local') =>
    notifications.show(machine, { id: title, title, ...more }, { onClick() {}, onAction() {} })
  return { desktop, notifications, show, lines }
}

test('two windows that report one event raise one notification, and both hear that it was shown', async () => {
  const { desktop, show } = openDesktop()
  // The second call starts before the first has finished, finds its entry under the same machine
  // and event key, and waits for the same promise. So B hears true though it was never raised.
  expect(await Promise.all([show('A', { eventKey: 'e' }), show('B', { eventKey: 'e' })])).toEqual([true, true])
  // The machine is part of the key, so the same event key on another machine is another event.
  expect(await show('C', { eventKey: 'e' }, 'far')).toBe(true)
  expect(desktop.shown.map(({ title }) => title)).toEqual(['A', 'C'])
})

test('what nobody saw is not taken for shown', async () => {
  const { desktop, show, lines } = openDesktop()
  desktop.isWatched = true
  // A watched machine gets its false before anything is remembered, so this doesn't keep a later A
  // back.
  expect(await show('A')).toBe(false)
  expect(await show('A', {}, 'far')).toBe(true)
  expect(await show('B', { force: true })).toBe(true)
  desktop.isWatched = false
  desktop.fails = true
  expect(await show('A')).toBe(false)
  expect(lines).toMatchObject([
    { level: 'warn', message: 'failed to show notification', fields: { err: 'Error: no server' } },
  ])
  desktop.fails = false
  // The failed attempt was taken out of the recent ones; otherwise this call would get its false
  // again.
  expect(await show('A')).toBe(true)
})

test('a group shows its last notification alone, until it is withdrawn', async () => {
  const { desktop, notifications, show } = openDesktop()
  await show('A', { groupKey: 'g' })
  await show('B', { groupKey: 'g' })
  await show('C', { groupKey: 'g' }, 'far')
  notifications.withdraw('local', 'g')
  // A was closed when B took its place, and B by the withdrawal. C stays, because its group of the
  // same name belongs to another machine.
  await expect.poll(() => desktop.closed).toEqual(['A', 'B'])

  // The desktop takes its time to show it.
  const showing = show('D', { groupKey: 'g' })
  // `show` runs up to its first await at once, so the group already holds D's promise here. The
  // withdrawal waits for that promise and closes D as soon as it is shown.
  notifications.withdraw('local', 'g')
  await showing
  // Only the last entry is compared: the fake never reports a close, so B is still in the group
  // and is closed a second time when D takes its place.
  await expect.poll(() => desktop.closed.at(-1)).toBe('D')
})

test('the notice of a question goes when that is answered, also without the page that has shown it', async () => {
  const { desktop, notifications, show } = openDesktop()
  const events = new BackendEventEmitter()
  withdrawAnswered(events, notifications)
  await show('Deploy?', { groupKey: requestNoticeKey('s') })
  // A waiting session still counts as blocked and keeps its notice; a running one doesn't.
  events.emit('state-changed', { id: 's', state: 'waiting' } as SessionRecord)
  expect(desktop.closed).toEqual([])
  events.emit('state-changed', { id: 's', state: 'running' } as SessionRecord)
  await expect.poll(() => desktop.closed).toEqual(['Deploy?'])
})

test.each([
  { machine: 'far', opened: [['far', '#/task-detail/t1?session=s1']] },
  { machine: 'removed', opened: ['this computer'] },
])('the notice of a machine whose window was closed leads to $opened', async ({ machine, opened }) => {
  const [shown, found]: [NotificationOptions[], unknown[]] = [[], []]
  const page = { window: { destroyed: false }, destroyed: false, send() {} }
  let channels: NativeChannels = {}
  installNotifications({
    shell: {
      app: { path: () => userDataFolder([]) },
      async notify(options: NotificationOptions) {
        shown.push(options)
        return { close() {} }
      },
    },
    state: {
      // `push` returns the new length, which is truthy, so 'far' counts as reopened and the click
      // ends there. 'removed' gives false, and the click falls through to `showMain`.
      reopenOnRemote: (...place: unknown[]) => place[0] === 'far' && found.push(place),
    },
    windows: {
      // With no focused window, nothing is held back as already seen.
      list: () => [],
      machineOf: ({ destroyed }: { destroyed: boolean }) => (destroyed ? undefined : machine),
      targets: { reveal: () => undefined },
      showMain: () => found.push('this computer'),
    },
    logger: createRecordingLogger().logger,
    translate: () => () => 'View',
    offer: (offered: NativeChannels) => (channels = offered),
    afterStart: new Promise(() => {}),
  } as unknown as DesktopContext)
  const notice = { id: '1', title: 'Deploy?', target: { taskId: 't1', sessionId: 's1' } }
  await channels['native:notifications:show']!(page as never, notice)
  // Windows opens the link in place of telling of the click.
  expect(shown[0]!.link).toBe(`orvane://session/s1?host=${machine}`)
  // The click handler reads `page.window` when it runs, so swapping the window now has the effect
  // of closing it. `machineOf` then answers undefined, which differs from the machine that the
  // notification was shown for.
  Object.assign(page, { destroyed: true, window: { destroyed: true } })
  shown[0]!.onClick?.()
  expect(found).toEqual(opened)
})
