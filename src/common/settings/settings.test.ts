/*
 * Checks three readers of stored settings: the notification switches with their fallbacks, the
 * welcome state that machines merge, and the records of shown notices. The inputs mix sound values
 * with damaged ones, so the expectations pin both what is kept and what is dropped.
 */
import { expect, test } from 'vitest'
import { readNoticeStates } from './notice-states.ts'
import { resolveNotificationPreferences } from './notification-preferences.ts'
import {
  readWelcomeState,
  seenGuidesKey,
  toolbarSetupHiddenKey,
  welcomedAtKey,
  writeWelcomeState,
} from './welcome-state.ts'

const [on, off] = [
  { desktop: true, inApp: true },
  { desktop: false, inApp: false },
]

test('notifications that the user never set follow the general switches and their elders', () => {
  // The default of true reaches the kinds that fall back to the general switches. Replies pass it
  // by and stay off until the general desktop switch itself is set.
  expect(resolveNotificationPreferences({}, true)).toEqual({
    replies: off,
    questions: on,
    permissions: on,
    approvals: on,
    errors: on,
    limits: on,
    offers: { desktop: false, inApp: true },
  })
  // Permissions lose desktop to their own switch and in-app to the general one, and approvals
  // inherit both. Limits take desktop from errors and in-app from their own switch. The default of
  // false has no effect, as the general desktop switch is stored.
  const chosen = resolveNotificationPreferences(
    {
      'app.desktopNotificationsEnabled': true,
      'app.inAppAlertsEnabled': false,
      'notifications.permissions.desktop': false,
      'notifications.limits.inApp': true,
    },
    false,
  )
  expect(chosen).toMatchObject({
    replies: { desktop: true, inApp: false },
    approvals: off,
    errors: { desktop: true, inApp: false },
    limits: on,
  })
})

const seen = (revision: number) => ({ status: 'seen', at: 5, appVersion: '1.0', revision, count: 4 })
/**
 * `other` holds no record, so reading passes over it, yet writing has to carry it along.
 */
const rows = [
  { key: 'themeMode', value: 'dark' },
  { key: seenGuidesKey, value: JSON.stringify({ tour: seen(3), todo: seen(1), other: 'kept' }) },
]

test('a welcome state from another machine adds what this one has not seen', () => {
  const written = writeWelcomeState(rows, {
    welcomedAt: 70,
    toolbarSetupHidden: true,
    guideSuppressions: { tour: { at: 9, revision: 2 }, todo: { at: 9, revision: 2 } },
  })
  expect(written).toEqual([
    rows[0],
    {
      key: seenGuidesKey,
      value: JSON.stringify({
        tour: seen(3),
        todo: { status: 'seen', at: 9, appVersion: '', revision: 2, count: 1 },
        other: 'kept',
      }),
    },
    { key: welcomedAtKey, value: '70' },
    { key: toolbarSetupHiddenKey, value: 'true' },
  ])
  expect(readWelcomeState(written)).toEqual({
    welcomedAt: 70,
    toolbarSetupHidden: true,
    guideSuppressions: { tour: { at: 5, revision: 3 }, todo: { at: 9, revision: 2 } },
  })
  // Machines send each other their states after every change, so writing one again must change nothing.
  expect(writeWelcomeState(written, readWelcomeState(written))).toEqual(written)
})

test('values that are no welcome state are passed over', () => {
  const odd = [
    { key: welcomedAtKey, value: '"yesterday"' },
    { key: toolbarSetupHiddenKey, value: 'yes' },
    { key: seenGuidesKey, value: '[1]' },
  ]
  // A text is no time, `yes` is not the JSON value true, and a list is no record of guides.
  expect(readWelcomeState(odd)).toEqual({ guideSuppressions: {} })
})

test('of notices that were shown, only sound records count', () => {
  const facts = { at: 5, revision: 2 }
  // `told` lacks `unanswered` and gets 1. `closed` has its count of 0 raised to 1 and loses
  // `unanswered`, which belongs to `shown`. `old` falls out for want of a revision.
  expect(
    readNoticeStates({
      told: { ...facts, status: 'shown', appVersion: '1.0', count: 3 },
      closed: { ...facts, status: 'dismissed', count: 0, unanswered: 4 },
      old: { status: 'seen', at: 5 },
      unknown: { ...facts, status: 'x' },
      other: 'kept',
    }),
  ).toEqual({
    told: { ...facts, status: 'shown', appVersion: '1.0', count: 3, unanswered: 1 },
    closed: { ...facts, status: 'dismissed', appVersion: '', count: 1 },
  })
  expect(readNoticeStates('x')).toEqual({})
})
