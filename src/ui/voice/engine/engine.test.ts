/*
 * Checks when models load and unload, how installs end, which worker addresses are accepted and
 * what the recognizers are given. Small objects stand in for adapters and recognizers, and stubs
 * for browser globals, which a test takes back at its end. Promises that a test settles itself
 * hold one step open while another happens. Download and model states live in their modules, so
 * what one test leaves there is still there for the next.
 */
import { expect, test, vi } from 'vitest'
import type { Samples } from '#ui/voice/workers/messages.ts'
import { buildWhisperPrompt } from '#ui/voice/workers/whisper/prompt.ts'
import { EngineBusyError, VoiceCancelledError } from './engine-client.ts'
import { toHostCachedWorkerUrl } from './host-worker.ts'
import type { GpuProfile } from './gpu-profile.ts'
import { createEngineLeases } from './leases.ts'
import { installParakeetModel, modelDownloads } from './model-installs.ts'
import { checkGpuAgain, modelStates, refreshModel } from './model-status.ts'
import { settleDictationLanguage, startQwenPushToTalk, type QwenEngineAdapter } from './qwen-engine.ts'
import { buildWhisperContext } from './whisper-engine.ts'
import { cancelWhisperSetup, installWhisperModel, whisperSetup } from './whisper-setup.ts'

/**
 * Builds leases over a fake loader that writes each load and unload to `calls`. All loads wait for
 * one promise, so after `finishLoading` later loads end at once too.
 */
function createTestLeases() {
  const calls: string[] = []
  const { promise: loaded, resolve: finishLoading } = Promise.withResolvers<void>()
  const leases = createEngineLeases({
    load(engine) {
      calls.push(`load ${engine}`)
      return loaded
    },
    unload: (engine) => calls.push(`unload ${engine}`),
  })
  return { ...leases, calls, finishLoading }
}

// The second `first.release()` must not count, or the count would fall from 2 to 0 and unload the
// model under `second`. `second` never activates, yet its release unloads, because the use is
// noted for the worker and not for the lease.
test('a model stays loaded until its last lease ends', async () => {
  const { acquireEngineLease, calls, finishLoading } = createTestLeases()
  const [first, second] = [acquireEngineLease('parakeet'), acquireEngineLease('parakeet')]
  finishLoading()
  expect(await first.activate()).toEqual({ engine: 'parakeet' })
  first.release()
  first.release()
  expect(calls).toEqual(['load parakeet'])
  second.release()
  expect(calls).toEqual(['load parakeet', 'unload parakeet'])
})

// Both engines count in one entry, so releasing the small one only lowers the count from 2 to 1.
// The unload names the engine whose lease ended last.
test('the worker that both Qwen models share ends with the last lease of either', async () => {
  const { acquireEngineLease, calls, finishLoading } = createTestLeases()
  finishLoading()
  const [small, large] = [acquireEngineLease('qwen3-asr-0.6b'), acquireEngineLease('qwen3-asr-1.7b')]
  await small.activate()
  await large.activate()
  small.release()
  expect(calls).toEqual(['load qwen3-asr-0.6b', 'load qwen3-asr-1.7b'])
  large.release()
  expect(calls.slice(2)).toEqual(['unload qwen3-asr-1.7b'])
})

// Activations run one after the other, so the Qwen lease is still queued behind Parakeet when it
// is released. Its turn then finds it released and rejects before `load`. No unload is logged
// either, since nothing was loaded for that worker.
test('a lease that ended while it waited for another engine loads nothing', async () => {
  const { acquireEngineLease, calls, finishLoading } = createTestLeases()
  const loading = acquireEngineLease('parakeet').activate()
  const waiting = acquireEngineLease('qwen3-asr-0.6b')
  const activation = waiting.activate()
  waiting.release()
  finishLoading()
  await loading
  await expect(activation).rejects.toBeInstanceOf(VoiceCancelledError)
  expect(calls).toEqual(['load parakeet'])
})

// A lease taken during the suspension stays refused, so a new one is acquired after `resume`.
// Whisper activates without calling `load`, which is why this test never finishes the loading.
test('nobody gets an engine while models change on the disk', async () => {
  const { acquireEngineLease, suspend } = createTestLeases()
  const resume = suspend()
  await expect(acquireEngineLease('whisper').activate()).rejects.toBeInstanceOf(EngineBusyError)
  resume()
  expect(await acquireEngineLease('whisper').activate()).toEqual({ engine: 'whisper' })
})

// The adapter stays silent until the probe's time limit has passed on the fake clock, and answers
// only then. The second check must pick up that late answer. Both models end as `absent` because
// the stubbed cache finds no file.
test('a graphics processor that answers late makes its models available', async () => {
  vi.useFakeTimers()
  const { promise: adapter, resolve: answer } = Promise.withResolvers<object>()
  vi.stubGlobal('navigator', { gpu: { requestAdapter: () => adapter } })
  vi.stubGlobal('caches', { open: async () => ({ match: async () => undefined }) })
  const read = refreshModel('qwen3-asr-1.7b')
  await vi.runAllTimersAsync()
  await read
  expect(modelStates.read().qwen['qwen3-asr-1.7b'].readiness).toBe('gpu-unresponsive')
  answer({ features: new Set(['shader-f16']) })
  await checkGpuAgain()
  expect(modelStates.read()).toMatchObject({ qwen: { 'qwen3-asr-1.7b': { readiness: 'absent' } }, parakeet: 'absent' })
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

// The stubbed cache rejects at once. The install must replace the progress it showed at its start
// with the error phase, and keep the cache's own message.
test('an install fails where the browser gives no place for models, and does not seem to go on', async () => {
  vi.stubGlobal('navigator', {})
  vi.stubGlobal('caches', { open: () => Promise.reject(new Error('the disk is full')) })
  expect(await installParakeetModel()).toBe('failed')
  expect(modelDownloads.parakeet.read()).toMatchObject({ phase: 'error', error: { message: 'the disk is full' } })
  vi.unstubAllGlobals()
})

// Neither the request for lasting storage nor the opening of the cache ever settles here. `begun`
// tells that the install has reached the cache. After the cancel, `install` must still resolve,
// with the setup cleared and neither callback called.
test('an install waits for no leave to keep the models, and can be cancelled before they are fetched', async () => {
  const { promise: begun, resolve: begin } = Promise.withResolvers<void>()
  const never = new Promise<never>(() => {})
  vi.stubGlobal('location', { origin: 'http://localhost' })
  vi.stubGlobal('navigator', {
    storage: { persist: () => never },
    serviceWorker: { getRegistration: async () => ({ active: {} }) },
  })
  vi.stubGlobal('caches', {
    open() {
      begin()
      return never
    },
  })
  const onEnd = vi.fn<() => void>()
  const install = installWhisperModel('base', {} as GpuProfile, async () => {}, onEnd, onEnd)
  await begun
  cancelWhisperSetup()
  await install
  expect([whisperSetup.read(), onEnd.mock.calls]).toEqual([null, []])
  vi.unstubAllGlobals()
})

// The accepted address is the worker's own with `host-model-cache=1` added. The relative and the
// absolute form both resolve to it, and each is handed back as it was written. A missing
// parameter, another path or an empty answer is refused.
test.each([
  ['/assets/worker.js?host-model-cache=1', undefined],
  ['http://orvane.test/assets/worker.js?host-model-cache=1', undefined],
  ['/assets/worker.js', 'invalid-result'],
  ['/assets/other.js?host-model-cache=1', 'invalid-result'],
  ['', 'empty-result'],
])('the application’s address %o for a worker is refused as %o', (answer, refusal) => {
  vi.stubGlobal('location', { href: 'http://orvane.test/' })
  const told: string[] = []
  const host = { voiceRuntime: { resolveHostCachedWorkerUrl: () => answer } }
  let given: string | undefined
  try {
    given = toHostCachedWorkerUrl('/assets/worker.js', host, (reason) => told.push(reason))
  } catch {
    // Whoever starts the worker hears of it.
  }
  vi.unstubAllGlobals()
  expect([given, told]).toEqual(refusal ? [undefined, [refusal]] : [answer, []])
})

// Lengths are counted in samples at 16 kHz, so 60,000 are 3.75 seconds and 8000 are half a second.
// The detector says `en` each time: the long clip settles on it and records it, while the short
// one takes the preferred `es` unsettled and records nothing. A forced language turns `de-DE` into
// `de`.
test.each([
  ['a chosen language', { forceLanguage: true }, 60_000, { language: 'de', settled: true }, []],
  ['much speech that is clear', {}, 60_000, { language: 'en', settled: true }, ['en']],
  ['a short word', {}, 8000, { language: 'es', settled: false }, []],
])('the language of %s', async (_what, given, length, settled, recorded) => {
  const history: string[] = []
  const adapter = {
    forceLanguage: false,
    systemLanguages: ['es-ES'],
    languageHistory: { record: (language: string) => void history.push(language), preferred: () => 'es' },
    detectLanguage: () => ({ requestId: '', cancel() {}, result: Promise.resolve({ language: 'en', margin: 5 }) }),
    ...given,
  }
  const audio: Samples = new Float32Array(length)
  expect(await settleDictationLanguage(adapter, audio, 'de-DE', () => {})).toEqual(settled)
  expect(history).toEqual(recorded)
})

// 70 seconds must be cut into parts of at most 30, so three are needed. Their texts are joined in
// order and their times added, 3 × 10 ms. The sum of the lengths shows that no speech is lost or
// heard twice.
test('Qwen, whose answers have a longest length, hears a long dictation part by part', async () => {
  const parts: number[] = []
  const adapter = {
    forceLanguage: true,
    learnedTerms: [],
    backend: 'webgpu',
    transcribe({ length }: Samples) {
      // `push` answers the new length of the list, which numbers the parts from 1.
      const text = `part ${parts.push(length / 16_000)}`
      return {
        requestId: '',
        cancel() {},
        result: Promise.resolve({ text, noSpeech: false, timings: { totalMs: 10 } }),
      }
    },
  } as unknown as QwenEngineAdapter
  const speech: Samples = new Float32Array(70 * 16_000)
  const heard = await startQwenPushToTalk(adapter, speech, { language: 'en', draft: '' }).result
  expect(heard).toMatchObject({ text: 'part 1 part 2 part 3', elapsedMs: 30 })
  expect(Math.max(...parts)).toBeLessThanOrEqual(30)
  expect(parts.reduce((sum, seconds) => sum + seconds)).toBeCloseTo(70)
})

test('Whisper is told the words that were taught last, however long the prompt and the vocabulary are', () => {
  const tokens: string[] = []
  // Each word gets its place in `tokens` as its id, so that the prompt's ids can be turned back
  // into words below.
  const encode = (text: string) => text.split(/[ ,.]+/).map((word) => tokens.push(word) - 1)
  const model = { config: { decoder_start_token_id: 0 } }
  const recognizer = { tokenizer: { encode }, model } as unknown as Parameters<typeof buildWhisperPrompt>[0]
  // The words taught last come first in the list. The 200 older ones and a draft of 780 characters
  // compete with them for room.
  const taught = ['Manuel', 'Orvane', ...Array.from({ length: 200 }, (_, index) => `older${index}`)]
  const promptContext = buildWhisperContext(taught, 'Some words of the prompt. '.repeat(30))
  const prompt = buildWhisperPrompt(recognizer, { language: undefined, promptContext, tellsPartials: false })
  expect(prompt?.map((id) => tokens[id])).toEqual(expect.arrayContaining(['Manuel', 'Orvane']))
})
