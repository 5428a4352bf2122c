/*
 * Checks by a recording notifier that showSystemNotification cleans its input and answers with
 * shown: false where it can't show anything.
 */
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { runInRequestContext } from '../request-context.ts'
import type { SystemNotifier } from './host-ports.ts'
import { showSystemNotification } from './system-notification.ts'

test('a notification is cut to size, and never fails', async () => {
  const seen: unknown[] = []
  // push returns the new length, so this notifier always reports success.
  const working: SystemNotifier = { isSupported: () => true, show: (notification) => seen.push(notification) > 0 }
  const show = async (input: unknown, notifier = working) =>
    (await showSystemNotification(notifier, input, createRecordingLogger().logger)).shown
  const input = { id: 'a', title: 'x'.repeat(1000), body: 7, force: 'yes', silent: true, other: 'x' }

  expect(await show(input)).toBe(true)
  // A request from a client is refused, even with a working notifier.
  const phone = { role: 'client', ownerAccountDeviceUserId: null, sessionId: 'phone' } as const
  expect(await runInRequestContext(phone, () => show(input))).toBe(false)
  expect(await show({ id: 'a' })).toBe(false)
  expect(await show(input, { ...working, isSupported: () => false })).toBe(false)
  expect(await show(input, { ...working, show: () => Promise.reject(new Error('no bus')) })).toBe(false)
  // Only the first call got through. The title went from 1000 to 256 characters, the numeric body
  // and the unknown key are gone, and 'yes' became false.
  expect(seen).toEqual([{ id: 'a', title: 'x'.repeat(256), force: false, silent: true }])
})
