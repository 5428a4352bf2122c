/*
 * Checks how a microphone is chosen, how the system's permission is asked for, when live text gets
 * its snapshots and which sounds count as speech. No real devices are needed: the microphones and
 * the permission gate are plain objects, and the sound is computed sample by sample. Absent
 * devices are remembered per `mediaDevices` object, so each test that opens a microphone makes its
 * own machine.
 */
import { expect, test, vi } from 'vitest'
import type { DeviceChoice } from '#contract/settings/voice-choices.ts'
import { requestMicrophonePermission } from './microphone-permission.ts'
import { openMicrophone } from './open-microphone.ts'
import { createPartialWindow } from './partial-window.ts'
import { hasSpeechEnergy, recordedSpeechGate } from './speech-gate.ts'

const microphone = (deviceId: string, label: string) =>
  ({ kind: 'audioinput', deviceId, label, groupId: '' }) as MediaDeviceInfo

function machineWith(...devices: MediaDeviceInfo[]) {
  const opened: string[] = []
  return {
    opened,
    devices,
    // Hands out the same array that `getUserMedia` searches, so a test can plug in a device later
    // by pushing to it.
    enumerateDevices: async () => devices,
    async getUserMedia({ audio }: MediaStreamConstraints = {}) {
      const { deviceId } = typeof audio === 'object' ? audio : {}
      const id = (deviceId as { exact: string } | undefined)?.exact ?? 'default'
      // This error name lets `openMicrophone` go on to search by label; an unrelated error would
      // be thrown on to the caller.
      if (id !== 'default' && devices.every((device) => device.deviceId !== id))
        throw new DOMException('', 'NotFoundError')
      // Reached only by a device that opens, so a failed first try by id doesn't show up in the
      // expected lists.
      opened.push(id)
      return { id } as MediaStream
    },
  }
}

test('a microphone that was plugged in elsewhere is found by its name, and remembered', async () => {
  const mediaDevices = machineWith(microphone('new', 'Desk'))
  const saved: DeviceChoice[] = []
  const readChoice = () => ({ id: 'old', label: 'Desk' })
  await openMicrophone({ mediaDevices, readChoice, saveChoice: (choice) => saved.push(choice) })
  expect([mediaDevices.opened, saved]).toEqual([['new'], [{ id: 'new', label: 'Desk' }]])
})

test('without the chosen microphone the default one is used, and told once, until it is plugged in again', async () => {
  const mediaDevices = machineWith(microphone('other', 'Laptop'))
  const told: string[] = []
  const options = {
    mediaDevices,
    readChoice: () => ({ id: 'gone', label: 'Desk' }),
    notice: (_kind: string, label: string) => told.push(label),
  }
  await openMicrophone(options)
  await openMicrophone(options)
  mediaDevices.devices.push(microphone('gone', 'Desk'))
  await openMicrophone(options)
  expect([mediaDevices.opened, told]).toEqual([['default', 'default', 'gone'], ['Desk']])
})

// Access is requested only for `not-determined`; in the other rows the `true` answer must have no
// influence.
test.each([
  ['granted', true, 'proceed', false],
  ['denied', true, 'denied', false],
  ['restricted', true, 'denied', false],
  ['not-determined', true, 'proceed', true],
  ['not-determined', false, 'denied', true],
])('a system that says %s, and %o when asked: %s', async (status, answer, expected, isAsked) => {
  const requestAccess = vi.fn<() => Promise<boolean>>(async () => answer)
  const gate = { isAborted: () => false, isSupported: () => true, getStatus: async () => status, requestAccess }
  expect(await requestMicrophonePermission(gate)).toBe(expected)
  expect(requestAccess.mock.calls.length > 0).toBe(isAsked)
  expect(await requestMicrophonePermission({ ...gate, isSupported: () => false })).toBe('proceed')
  // The first check passes and the second, after the status was read, aborts, so the status no
  // longer matters.
  const answers = [false, true]
  expect(await requestMicrophonePermission({ ...gate, isAborted: () => answers.shift()! })).toBe('aborted')
})

test('live text begins with what came just before the speech, and ends with the window', () => {
  // 300 ms are 4800 samples, or 15 frames of 320; one more is kept, which makes 16.
  const window = createPartialWindow(300, 16_000)
  const frame = () => new Float32Array(320).fill(0.1)
  const push = (count: number, wantsSnapshot = true) =>
    Array.from({ length: count }, () => window.pushFrame(frame(), wantsSnapshot)?.length).filter(Boolean)
  expect(push(50)).toEqual([])
  window.open()
  // 16 frames were kept, and 25 make half a second.
  expect(push(9)).toEqual([25 * 320])
  // The next snapshot is due a second later, at 24,000 samples, and it holds the whole sentence
  // again, not just the new part.
  expect(push(50)).toEqual([75 * 320])
  // Snapshots come every 50 frames, from 125 to 1375 in all; frame 1401 exceeds 28 seconds and
  // empties the window.
  expect(push(1400).length).toBeGreaterThan(20)
  expect(push(500)).toEqual([])
  // Closing ends the overflow and drops what was kept, so the next sentence needs all 25 frames
  // from after its opening.
  window.close()
  window.open()
  expect(push(25)).toEqual([25 * 320])
})

// The click fails twice: it makes only one 20 ms frame active where 120 ms are needed, and its
// peak is about 126 times the average, above the limit of 40.
test.each([
  ['silence', () => 0, false],
  ['a click', (at: number) => (at === 4000 ? 1 : 0), false],
  ['a voice', (at: number) => 0.1 * Math.sin(at / 10), true],
])('%s is speech: %o', (_what, valueAt, isSpeech) => {
  const samples = Float32Array.from({ length: 16_000 }, (_, at) => valueAt(at))
  expect(hasSpeechEnergy(samples, 16_000, recordedSpeechGate)).toBe(isSpeech)
})
