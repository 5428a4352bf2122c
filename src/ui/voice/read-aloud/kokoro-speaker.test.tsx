/*
 * Checks when the speaker makes a new audio player, by recording each device that a stubbed
 * `setSinkId` is asked for.
 */
import { expect, test, vi } from 'vitest'
import { getKokoroSpeechEngine } from './kokoro-speaker.ts'
import type { VoiceOptions } from './speech-engine.ts'

test('a speaker that is plugged in again is used again', async () => {
  const asked: unknown[] = []
  const setSinkId = async (id: unknown) => {
    asked.push(id)
    throw new DOMException('', 'NotFoundError')
  }
  vi.stubGlobal(
    'AudioContext',
    class extends AudioContext {
      setSinkId = setSinkId
    },
  )
  const options = { outputDevice: { id: 'desk', label: 'Desk' }, kokoroVoiceId: 'af_heart', rate: 1 } as VoiceOptions
  // It never comes to a sound here, where no voice is installed.
  const speak = () =>
    getKokoroSpeechEngine()
      .speak('Hello', options, new AbortController().signal, () => {})
      .catch(() => {})
  await speak()
  await speak()
  navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
  await speak()
  // The first text asks for the desk, the second reuses that player although the device failed,
  // and the third asks again because the devices changed in between.
  expect(asked).toEqual(['desk', 'desk'])
})
