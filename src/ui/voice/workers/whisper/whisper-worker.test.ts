/*
 * Drives the real worker in a browser page against a local model hub. The first test goes through
 * an installation on the main processor, then stops the hub and transcribes from the cache alone,
 * both single recordings and a stream. The second covers the graphics processor: prefetching,
 * loading, warming up, losing the device and measuring. Steps within a test build on each other,
 * so their order matters.
 */
import { expect, test } from 'vitest'
import { whisperModels } from '#contract/voice-models/whisper.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { recordSound } from '#test/kit/voice/speech.ts'
import { openVoicePage, type VoicePage } from '#test/kit/voice/voice-page.ts'

const [tiny, base] = whisperModels.map(({ size, modelId, revision }) => ({ size, modelId, revision }))
const sampleRate = 16_000

/**
 * Gives each request an id of its own, so replies can be told apart.
 */
let lastRequest = 0
async function askWhisper(voice: VoicePage, request: { type: string; [field: string]: unknown }, recording?: Buffer) {
  const replies = await voice.ask('whisper', { ...request, requestId: `${++lastRequest}` }, recording)
  const { requestId: _, ...answer } = replies.at(-1)!
  // The last reply is the answer; the ones before it are progress.
  return { answer, replies }
}

test('Whisper is installed from the hub, and hears who speaks without it from then on', async ({ skip }) => {
  skipWithout('espeak-ng', skip)
  await using hub = await startModelHub()
  await using voice = await openVoicePage(hub)
  const model = { ...tiny, webgpuDtype: 'q8' }
  const sentence = recordSound({ silence: 1 }, { say: 'Read the fine manual, please.' }, { silence: 1 })
  const heard = await voice.page.evaluate((wav) => window.voicePage.detectSpeech(wav), sentence.toString('base64'))
  // Speech starts after the second of silence; with 0 digits, `closeTo` accepts less than half a
  // second of difference.
  expect(heard).toEqual([[expect.closeTo(1, 0), expect.any(Number)]])

  await voice.start('whisper')
  const transcribe = { type: 'transcribe', sampleRate, ...model }
  // With no model held and no precision named, loading must fail before it looks for files.
  expect((await askWhisper(voice, { ...transcribe, webgpuDtype: undefined }, sentence)).answer).toEqual({
    type: 'error',
    message: 'voice-worker: model not loaded and no webgpuDtype available',
  })
  const { answer: early } = await askWhisper(voice, transcribe, sentence)
  // Transcribing never downloads: the files are missing, yet the hub sees no request.
  expect([early.type, hub.requests]).toEqual(['error', []])

  const devtools = await voice.page.context().newCDPSession(voice.page)
  const { origin } = new URL(voice.page.url())
  // Far too little room for the model, so the cache can't keep its files and the installation must
  // say why.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 3000 })
  const { answer: full } = await askWhisper(voice, { type: 'ensure-model', ...model })
  expect(full).toMatchObject({ type: 'error', reason: 'no-space' })
  // Without a size, the override is lifted.
  await devtools.send('Storage.overrideQuotaForOrigin', { origin })

  const { answer, replies } = await askWhisper(voice, { type: 'ensure-model', ...model })
  expect(answer).toMatchObject({ type: 'ensure-model:done', model: { runtimeBackend: 'wasm', dtype: 'q8' } })
  // The last reply carries no progress. Sorting leaves the others as they are only if no
  // percentage falls.
  const percents = replies.slice(0, -1).map(({ progress }) => (progress as { percent: number }).percent)
  expect(percents).toEqual(percents.toSorted((a, b) => a - b))
  expect(hub.requests.every((path) => path.startsWith(`${tiny!.modelId}/resolve/${tiny!.revision}/`))).toBe(true)

  // From here on the model can only come from the cache, and the reload makes sure that no loaded
  // model survives.
  await hub.stop()
  await voice.page.reload()
  await voice.start('whisper')
  // Each case has a recording, extra request fields and the expected text. Silence must give an
  // empty text, not invented words.
  const cases: [Buffer, object, string][] = [
    [sentence, {}, 'read the fine manual'],
    [sentence, { promptContext: 'The manual', language: 'es', forceLanguage: true }, 'read the fine manual'],
    [recordSound({ silence: 2 }), {}, ''],
    // The model hears 30 seconds at a time.
    [recordSound({ silence: 40 }, { say: 'Read the fine manual, please.' }), {}, 'read the fine manual'],
    // Two windows overlap.
    [
      recordSound({ silence: 20 }, { say: 'Read the fine manual, please.' }, { silence: 12 }),
      {},
      'read the fine manual',
    ],
  ]
  for (const [recording, hints, text] of cases) {
    expect((await askWhisper(voice, { ...transcribe, ...hints }, recording)).answer).toMatchObject({
      type: 'transcribe:done',
      result: { text, runtimeBackend: 'wasm' },
    })
  }

  // Both messages go out without waiting. The transcription is dropped, and its own id gets a
  // single `cancelled` reply, while the cancel request is answered under `c`.
  await voice.send('whisper', { ...transcribe, requestId: 'unwanted' }, sentence)
  await voice.send('whisper', { type: 'cancel', requestId: 'c', targetRequestId: 'unwanted' })
  const stream = { type: 'start-stream', streamId: 's', ...model }
  expect((await askWhisper(voice, stream)).answer).toEqual({ type: 'stream-started', streamId: 's' })
  // The second segment is sent while the first may still be running, so the order of the results
  // below proves the queue.
  for (const segmentIndex of [0, 1]) {
    const segment = { type: 'enqueue-stream-segment', streamId: 's', segmentIndex, sampleRate }
    await voice.send('whisper', segment, segmentIndex === 0 ? sentence : recordSound({ say: 'Send' }))
  }
  // Stopping the stream sooner would drop segments that are still waiting.
  await voice.page.waitForFunction(
    () => window.voicePage.replies.filter(({ type }) => type === 'segment-transcription').length === 2,
  )
  await voice.send('whisper', { type: 'stop-stream', streamId: 's' })
  await voice.waitFor('stream-stopped')
  const told = await voice.page.evaluate(() => window.voicePage.replies)
  expect(told.filter(({ requestId }) => requestId === 'unwanted')).toEqual([
    { type: 'cancelled', requestId: 'unwanted' },
  ])
  // Partial texts grow as words arrive, so only one of the steps is checked.
  expect(told.filter(({ type }) => type === 'segment-transcription-partial').map(({ text }) => text)).toContain(
    'read the',
  )
  expect(told.filter(({ type }) => type === 'segment-transcription')).toMatchObject([
    { segmentIndex: 0, result: { text: 'read the fine manual' } },
    { segmentIndex: 1, result: { text: 'send' } },
  ])
})

test('Whisper runs on a graphics processor, at a precision that it knows, and a new worker when that was lost', async () => {
  await using hub = await startModelHub()
  await using voice = await openVoicePage(hub, { gpu: true })
  await voice.start('whisper')
  expect((await askWhisper(voice, { type: 'status' })).answer).toEqual({ type: 'status', webgpuAvailable: true })

  // Half precision is asked for, but this adapter lacks support for it, so `fp32` is expected
  // below.
  const model = { ...base, webgpuDtype: 'fp16' }
  const { answer: fetched } = await askWhisper(voice, { type: 'prefetch-model', ...model })
  expect(fetched).toMatchObject({ type: 'prefetch-model:done', bytes: expect.any(Number) })
  const before = hub.requests.length
  expect((await askWhisper(voice, { type: 'ensure-model', ...model })).answer).toMatchObject({
    model: { runtimeBackend: 'webgpu', dtype: 'fp32', bytes: expect.any(Number) },
  })
  // The prefetched weights must be found in the cache. This fails if prefetching and loading
  // disagree on precision or address.
  expect(hub.requests.slice(before).filter((path) => path.endsWith('.onnx'))).toEqual([])

  const { answer: warm } = await askWhisper(voice, { type: 'prewarm', streaming: false, ...model })
  expect(warm).toEqual({ type: 'prewarm:done' })

  const devtools = await voice.page.context().browser()!.newBrowserCDPSession()
  // Stopping an unknown stream gets no reply, so this promise stays open until the worker reports
  // the loss.
  const unanswered = voice.ask('whisper', { type: 'stop-stream', requestId: 'none', streamId: 'none' })
  // The rejection is awaited alongside the crash, so it can't go unhandled.
  await Promise.all([
    expect(unanswered).rejects.toThrow('The graphics processor was lost'),
    devtools.send('Browser.crashGpuProcess'),
  ])
  // The worker that lost its device is of no more use; a fresh one must find the graphics
  // processor again.
  await voice.start('whisper')

  const { answer } = await askWhisper(voice, { type: 'benchmark-gpu' })
  expect(answer.benchmark).toMatchObject({
    tinyMsPerSecondOfAudio: expect.any(Number),
    candidates: [{ dtype: 'fp32', backend: 'webgpu' }],
  })
})
