/*
 * Exercises Parakeet speech recognition at two levels. The first tests call feature computation,
 * vocabulary parsing, speech cutting and greedy decoding directly, on small inputs made in place.
 * The last test drives the whole worker through a page, and its steps build on each other: the
 * files are cached before the hub stops, and the model is loaded before it transcribes.
 */
import { expect, test } from 'vitest'
import { skipWithout } from '#test/kit/system-programs.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { recordSound } from '#test/kit/voice/speech.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'
import { cutSpeech } from '../cut-speech.ts'
import { decodeGreedily } from './decode.ts'
import { computeFeatures } from './features.ts'
import { parseVocabulary } from './vocabulary.ts'

test('the features are those that the model was trained on', () => {
  // One second of a tone that rises steadily. The phase grows with the square of n, so the pitch
  // at sample n is 200 + n / 10 Hz: 200 Hz at the start and 1800 Hz at the end.
  const audio = Float32Array.from(
    { length: 16_000 },
    (_, n) => 0.4 * Math.sin((2 * Math.PI * (200 + n / 20) * n) / 16_000),
  )
  const { values, frames } = computeFeatures(audio)
  expect(frames).toBe(100)
  // What another implementation of the same features makes of the same sound.
  for (const [band, frame, value] of [
    [0, 0, 6.7416],
    [5, 3, 2.9746],
    [12, 50, -0.5708],
    [30, 40, 0.8839],
    [64, 75, -0.0314],
    [90, 90, -0.1517],
    [127, 99, 6.2033],
  ]) {
    // The values lie band after band, so band 5 at frame 3 is at 5 * 100 + 3 = 503.
    expect(values[band! * frames + frame!]).toBeCloseTo(value!, 3)
  }
})

test.each([
  ['Bad vocab line: alone', 'a 0\nalone\n'],
  ['Bad vocab line: a -1', 'a -1\n'],
  ['The vocab has no <blk> token', 'a 0\n'],
])('%s', (message, text) => expect(() => parseVocabulary(text)).toThrow(message))

test('long speech is cut in its pauses, and nothing of it is lost', () => {
  const speech = new Float32Array(300 * 16_000).fill(0.1)
  for (const pause of [101, 219]) speech.fill(0, pause * 16_000, (pause + 0.2) * 16_000)
  const parts = cutSpeech(speech, 120).map(({ length }) => length / 16_000)
  // Each cut falls in the middle of a 0.2 s pause, at 101.1 s and 219.1 s, which leaves parts of
  // 101.1, 118 and 80.9 s, all below the limit of 120.
  expect(parts).toEqual([expect.closeTo(101.1, 1), expect.closeTo(118, 0), expect.closeTo(80.9, 0)])
  expect(parts.reduce((sum, seconds) => sum + seconds)).toBe(300)
})

test('a model that never moves on is moved after ten tokens', async () => {
  // Token 0 scores 1 and the blank, id 1, scores 0 at every step, so no frame ends by itself. Two
  // frames with ten tokens each give the 20 ids.
  const run = async () => ({ scores: Float32Array.of(1, 0, 1, 0), state: null })
  const options = { frames: 2, vocabularySize: 2, blankId: 1, initialState: null }
  expect((await decodeGreedily({ ...options, run })).ids).toHaveLength(20)
})

test('Parakeet hears who speaks, one request after the other', async ({ skip }) => {
  skipWithout('espeak-ng', skip)
  await using hub = await startModelHub()
  await using voice = await openVoicePage(hub, { gpu: true })
  let requests = 0
  const ask = (request: { type: string; [field: string]: unknown }, recording?: Buffer) =>
    voice.ask('parakeet', { ...request, requestId: `${++requests}` }, recording)
  const last = async (...given: Parameters<typeof ask>) => (await ask(...given)).at(-1)
  const sentence = recordSound({ silence: 0.5 }, { say: 'Read the manual' }, { silence: 0.5 })

  await voice.start('parakeet')
  expect(await last({ type: 'transcribe' }, sentence)).toMatchObject({ message: 'No Parakeet model is loaded' })
  expect(await last({ type: 'load', revision: 'r0' })).toMatchObject({ message: 'Parakeet has no revision r0' })
  expect((await ask({ type: 'cache' })).map(({ type }) => type)).toEqual(expect.arrayContaining(['progress', 'cached']))
  // With the hub gone, the load that follows can only succeed from the cached files.
  await hub.stop()
  // The three heartbeats mark the stages of a load: the revision is found, the files are read, the
  // sessions are open.
  expect((await ask({ type: 'load' })).map(({ type }) => type)).toEqual([...Array(3).fill('heartbeat'), 'load:done'])
  expect(await ask({ type: 'transcribe' }, sentence)).toMatchObject([
    { type: 'heartbeat', restart: false },
    { type: 'transcribe:done', result: { text: 'read the manual', audioMs: expect.any(Number) } },
  ])
  expect(await last({ type: 'transcribe' }, recordSound({ silence: 1 }))).toMatchObject({ result: { text: '' } })
  // The model writes its three words once each time it listens.
  const long = recordSound({ say: 'Read the manual' }, { silence: 130 }, { say: 'Read the manual' })
  // A precision of -4 allows a difference of 5,000 ms, because the length of the spoken words is
  // not known exactly.
  expect(await last({ type: 'transcribe' }, long)).toMatchObject({
    result: { text: 'read the manual read the manual', audioMs: expect.closeTo(132_000, -4) },
  })

  await voice.send('parakeet', { type: 'transcribe', requestId: 'first' }, sentence)
  await voice.send('parakeet', { type: 'transcribe', requestId: 'second' }, sentence)
  await voice.send('parakeet', { type: 'cancel', targetRequestId: 'second' })
  expect(await last({ type: 'release' })).toMatchObject({ type: 'released' })
  const told = await voice.page.evaluate(() => window.voicePage.replies)
  // Heartbeats are left out, so that what remains is how each of the two requests ended, in the
  // order of the replies.
  const ends = told.filter(({ requestId, type }) => ['first', 'second'].includes(requestId!) && type !== 'heartbeat')
  expect(ends.map(({ type }) => type)).toEqual(['transcribe:done', 'cancelled'])
})
