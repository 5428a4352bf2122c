/*
 * Holds back the browser's device list to see the picker before and after it arrives, with a saved
 * microphone that the list doesn't contain.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { microphoneKey } from '#ui/voice/engine/voice-settings.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { DevicePicker } from './device-picker.tsx'

test('a chosen microphone counts as unplugged only once the devices are known', async () => {
  const { promise: listed, resolve: list } = Promise.withResolvers<MediaDeviceInfo[]>()
  vi.spyOn(navigator.mediaDevices, 'enumerateDevices').mockReturnValue(listed)
  const value = JSON.stringify({ id: 'desk', label: 'Desk' })
  await openTestWindow({
    pages: { dashboard: () => <DevicePicker kind="audioinput" /> },
    client: { app: { getSettings: async () => [{ key: microphoneKey, value }] } } as never,
  })
  const choice = page.getByRole('combobox', { name: 'Microphone' })
  // Anchored at both ends, so that the name with an addition such as '(not connected)' would fail
  // here.
  await expect.element(choice).toHaveTextContent(/^Desk$/)
  list([{ kind: 'audioinput', deviceId: 'other', label: 'Laptop' } as MediaDeviceInfo])
  await expect.element(choice).toHaveTextContent('Desk (not connected)')
})
