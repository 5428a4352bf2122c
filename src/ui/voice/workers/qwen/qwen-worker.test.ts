/*
 * Compares the pure helpers for features, answers and the prompt config with fixed expectations,
 * and the features also with those of the Transformers library. The last test sends messages to
 * the worker itself and reads its replies. It is one long sequence on a single worker: probe, a
 * refused request, cache, load offline, transcribe, detect and unload. Its steps rely on the state
 * that the earlier ones left, so they can't be reordered.
 */
import * as runtime from 'onnxruntime-web'
import { expect, test } from 'vitest'
import { VoiceModelManifest } from '#contract/voice-models/qwen.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { startModelHub } from '#test/kit/voice/model-hub.ts'
import { recordSound } from '#test/kit/voice/speech.ts'
import { openVoicePage } from '#test/kit/voice/voice-page.ts'
import { echoesContext, readAnswer } from './answer.ts'
import { computeMel, padSpeech } from './features.ts'
import { parsePromptConfig } from './prompt-config.ts'

test('the features are those of the encoder that the model descends from', async () => {
  // One second of a rising tone. The phase grows with n squared, so the pitch climbs by n / 10 and
  // runs from 200 Hz to 1800 Hz, which touches many mel bands rather than one.
  const audio = Float32Array.from(
    { length: 16_000 },
    (_, n) => 0.4 * Math.sin((2 * Math.PI * (200 + n / 20) * n) / 16_000),
  )
  // The library takes the runtime that it finds there, and would fetch its files from outside.
  runtime.env.wasm.wasmPaths = new URL('.', import.meta.resolve('onnxruntime-web')).href
  Object.assign(globalThis, { [Symbol.for('onnxruntime')]: runtime })
  // Imported here and not at the top, because a static import would be evaluated before the global
  // runtime is set.
  const { WhisperFeatureExtractor } = await import('@huggingface/transformers')
  const extractor = new WhisperFeatureExtractor({
    feature_size: 128,
    n_fft: 400,
    hop_length: 160,
    sampling_rate: 16_000,
    n_samples: audio.length,
    nb_max_frames: 100,
  })
  const { input_features } = (await extractor(audio)) as { input_features: { data: Float32Array } }
  // Both sides use the library's own filter weights, so a difference can only come from the rest
  // of the calculation.
  const rows = (extractor as unknown as { config: { mel_filters: number[][] } }).config.mel_filters
  const { values, frames } = computeMel(audio, { nMels: 128, weights: Float32Array.from(rows.flat()) })
  // 16,000 samples with a hop of 160 make 100 frames.
  expect(frames).toBe(100)
  // The largest single deviation counts, not the average, so one wrong value is enough to fail.
  const furthest = values.reduce(
    (most, value, index) => Math.max(most, Math.abs(value - input_features.data[index]!)),
    0,
  )
  expect(furthest).toBeLessThan(0.001)

  // Short speech is filled up to 8000 samples, half a second at 16 kHz. Without that padding,
  // computeMel refuses a sound as short as 200 samples.
  expect(padSpeech(new Float32Array(100))).toHaveLength(8000)
  expect(() => computeMel(new Float32Array(200), { nMels: 0, weights: new Float32Array() })).toThrow(
    'Audio is too short to transcribe',
  )
})

// The marker separates the header from the text. A header without a marker is unfinished and
// yields neither text nor language, while words that merely contain "language" are text. With a
// forced language the answer reports none, even if a header is present.
test.each([
  { output: 'language English<asr_text>Hello<|im_end|>', isForced: false, text: 'Hello', language: 'English' },
  { output: 'language English<asr_text>Hello', isForced: true, text: 'Hello', language: '' },
  { output: 'language None<asr_text>', isForced: false, text: '', language: 'None' },
  { output: 'language Spanish', isForced: false, text: '', language: '' },
  { output: 'the language English', isForced: false, text: 'the language English', language: '' },
])('$output is $text', ({ output, isForced, text, language }) => {
  expect(readAnswer(output, isForced)).toEqual({ text, language, noSpeech: text === '' })
})

test('a prompt that is repeated is an echo, and a name in it is not', () => {
  const context = 'Terms: Orvane, worktree. Fix the flaky test in the editor'
  // Case doesn't matter for an echo. A single word of the context is no echo, and neither is a
  // phrase with another word put in between.
  expect(echoesContext('fix the flaky test', context)).toBe(true)
  expect([echoesContext('worktree', context), echoesContext('fix the other flaky test', context)]).toEqual([
    false,
    false,
  ])
})

test.each([
  ['prefix_ids has no system turn', { prefix_ids: [1, 2, 3] }],
  ['suffix_ids is no list of whole numbers', { suffix_ids: ['a'] }],
  ['max_new_tokens is no whole number', { max_new_tokens: null }],
  ['audio_tokens is no object', { audio_tokens: 1 }],
])('Qwen prompt config: %s', (message, wrong) => {
  const audio_tokens = { conv_window: 100, tokens_per_window: 13 }
  const whole = {
    prefix_ids: [1, 2, 3, 4],
    suffix_ids: [],
    audio_pad_id: 1,
    asr_text_id: 2,
    eos_ids: [3],
    max_new_tokens: 9,
  }
  // `wrong` is spread last, so it replaces exactly one valid field, and the error has to name that
  // field.
  const prompt = { ...whole, audio_tokens, ...wrong }
  expect(() => parsePromptConfig(JSON.stringify({ prompt }))).toThrow(message)
})

test('Qwen3-ASR hears speech and its language, and listens again when it only repeats the prompt', async ({ skip }) => {
  skipWithout('espeak-ng', skip)
  await using hub = await startModelHub({ isFileHost: true })
  await using voice = await openVoicePage(hub, { gpu: true })
  let requests = 0
  const ask = (request: { type: string; [field: string]: unknown }, recording?: Buffer) =>
    voice.ask('qwen', { ...request, requestId: `${++requests}` }, recording)
  // A request can get several replies, such as partial texts; the last one holds its outcome.
  const last = async (...given: Parameters<typeof ask>) => (await ask(...given)).at(-1)
  const sentence = recordSound({ silence: 0.3 }, { say: 'Hello out there' }, { silence: 0.3 })
  const model = { model: 'qwen3-asr-0.6b', variant: 'q4' }

  await voice.start('qwen')
  expect(await last({ type: 'probe' })).toMatchObject({ report: { webgpu: { adapter: true, deviceCreated: true } } })
  // Nothing is loaded yet. The request fails with a message, and the worker goes on to serve the
  // next one.
  expect(await last({ type: 'transcribe' }, sentence)).toMatchObject({ message: 'No Qwen model is loaded' })
  expect(await last({ type: 'cache', ...model })).toMatchObject({ type: 'cached' })
  // With the hub stopped, the offline load below can only succeed with the files that the cache
  // request stored.
  await hub.stop()
  const revision = VoiceModelManifest.models['qwen3-asr-0.6b'].revisions[0].id
  const load = { type: 'load', ...model, backend: 'webgpu', options: { offlineOnly: true, revision } }
  expect(await last(load)).toMatchObject({ type: 'load:done' })

  const replies = await ask({ type: 'transcribe' }, sentence)
  expect(replies.filter(({ type }) => type === 'partial').map(({ text }) => text)).toContain('Hello out')
  expect(replies.at(-1)).toMatchObject({
    result: { text: 'Hello out there world', language: 'English', noSpeech: false },
  })
  // A forced language puts the header into the prompt, so the model doesn't name a language and
  // the result has an empty one.
  expect(await last({ type: 'transcribe', language: 'es' }, sentence)).toMatchObject({
    result: { text: 'Hello out there world', language: '' },
  })
  expect(await last({ type: 'transcribe' }, recordSound({ silence: 1 }))).toMatchObject({
    result: { text: '', noSpeech: true },
  })
  // The context equals what the model answers, so the first attempt counts as an echo. Exactly one
  // heartbeat announces the restart, and the second attempt's text is kept although it is the
  // same.
  const echoed = await ask({ type: 'transcribe', context: 'Hello out there world' }, sentence)
  expect(echoed.filter(({ restart }) => restart)).toHaveLength(1)
  expect(echoed.at(-1)).toMatchObject({ result: { contextEchoRetried: true, text: 'Hello out there world' } })
  // The margin is the winner's lead in logits over the runner-up.
  expect(await last({ type: 'detect-language', candidates: ['es', 'en', 'xx'] }, sentence)).toMatchObject({
    language: 'en',
    margin: 10,
  })
  expect(await last({ type: 'unload' })).toMatchObject({ type: 'unloaded' })
})
