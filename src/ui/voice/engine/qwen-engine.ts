/*
 * Turns a recording into text with the Qwen worker: it waits for the model, cuts the speech into
 * parts, takes one language from the first part, then transcribes the parts in order and joins
 * their texts. The adapter holds requests back until the model has loaded, so they can be made and
 * cancelled before that. Settled languages are kept in one list for the whole page, and recordings
 * too short or unclear to settle fall back on it. Streams run each segment through the same path.
 */
import type { QwenEngine } from '#contract/voice-models/engines.ts'
import { speechSampleRate } from '#ui/voice/sample-rate.ts'
import { cutSpeech } from '#ui/voice/workers/cut-speech.ts'
import type { DetectedLanguage, QwenResult, Samples } from '#ui/voice/workers/messages.ts'
import {
  VoiceCancelledError,
  type EngineClient,
  type SpokenText,
  type TranscribeOptions,
  type VoiceRequest,
} from './engine-client.ts'
import { qwenWorker } from './model-loads.ts'
import { createQueuedStream } from './queued-stream.ts'

const patienceMs = 60_000

/** What a dictation uses of a loaded Qwen model. */
export interface QwenEngineAdapter {
  /** The person chose the language. */
  forceLanguage: boolean
  detectLanguage(audio: Samples, candidates: readonly string[]): VoiceRequest<DetectedLanguage>
  systemLanguages: readonly string[]
  languageHistory: { record(language: string): void; preferred(candidates: readonly string[]): string | undefined }
  ready: Promise<unknown>
  transcribe(
    audio: Samples,
    options: { context: string; language?: string | undefined; onPartial?: ((text: string) => void) | undefined },
  ): VoiceRequest<QwenResult>
  backend: 'webgpu'
  learnedTerms: readonly string[]
}

/** The languages that were settled on this page, the latest first. */
let settledLanguages: readonly string[] = []
const languageHistory: QwenEngineAdapter['languageHistory'] = {
  record(language) {
    // Moves the language to the front without repeating it: recording `de` in `['en', 'de']` gives
    // `['de', 'en']`.
    settledLanguages = [language, ...settledLanguages.filter((each) => each !== language)]
  },
  preferred: (candidates) => settledLanguages.find((language) => candidates.includes(language)),
}

/** Drops the region of a language code: `en-GB` becomes `en`. */
const normalizeLanguage = (code: string) => code.toLowerCase().split('-')[0]!

export function createQwenEngineAdapter(
  forceLanguage: boolean,
  ready: Promise<unknown>,
  learnedTerms: readonly string[],
): QwenEngineAdapter {
  // Gives the caller a request at once, though the worker is asked only after `ready`. A cancel
  // before that makes `result` reject without asking the worker; a later one is passed on to the
  // real request. If `ready` rejects, so does `result`.
  const afterLoad = <Result>(ask: () => VoiceRequest<Result>): VoiceRequest<Result> => {
    let request: VoiceRequest<Result> | undefined
    let isCancelled = false
    const result = ready.then(() => {
      if (isCancelled) throw new VoiceCancelledError()
      request = ask()
      return request.result
    })
    return {
      requestId: '',
      result,
      cancel() {
        isCancelled = true
        request?.cancel()
      },
    }
  }
  return {
    forceLanguage,
    systemLanguages: globalThis.navigator?.languages ?? [],
    languageHistory,
    ready,
    backend: 'webgpu',
    learnedTerms,
    detectLanguage: (audio, candidates) =>
      afterLoad(() =>
        qwenWorker.ask({ type: 'detect-language', audio, candidates }, 'detect-language:done', { patienceMs }),
      ),
    transcribe: (audio, { context, language, onPartial }) =>
      afterLoad(() => {
        const request = qwenWorker.ask({ type: 'transcribe', audio, context, language }, 'transcribe:done', {
          patienceMs,
          onNews(reply) {
            if (reply.type === 'partial') onPartial?.(reply.text)
          },
        })
        return { ...request, result: request.result.then(({ result }) => result) }
      }),
  }
}

/**
 * A detected language is trusted from this much speech on (`surely`), and with at least this lead over the next
 * language (`leads`).
 */
const [surely, leads] = [2 * speechSampleRate, 2]

export async function settleDictationLanguage(
  adapter: Pick<QwenEngineAdapter, 'forceLanguage' | 'detectLanguage' | 'systemLanguages' | 'languageHistory'>,
  audio: Samples,
  preferred: string | undefined,
  onRequest: (request: VoiceRequest<DetectedLanguage> | undefined) => void,
): Promise<{ language: string | undefined; settled: boolean }> {
  // A forced language skips detection, and nothing is recorded in the history. Without a preferred
  // language, forcing has no effect here.
  if (adapter.forceLanguage && preferred) return { language: normalizeLanguage(preferred), settled: true }
  // The preferred language comes first and duplicates fall away after normalizing: `en-GB` with
  // the system's `en-US` and `de-DE` gives `['en', 'de']`.
  const candidates = [
    ...new Set([...(preferred ? [preferred] : []), ...adapter.systemLanguages].map(normalizeLanguage)),
  ]
  // Detection gets its own copy, because the caller transcribes the same part afterwards.
  const request = adapter.detectLanguage(audio.slice(), candidates)
  onRequest(request)
  // The request is withdrawn on failure too, so that a later cancel doesn't reach one that has
  // ended.
  const { language, margin } = await request.result.finally(() => onRequest(undefined))
  if (!language) return { language: undefined, settled: false }
  // `audio.length` counts samples, so `surely` stands for two seconds. Three seconds with a margin
  // of 2.5 settle the language; 1.5 seconds with a margin of 5 don't.
  if (audio.length >= surely && margin >= leads) {
    adapter.languageHistory.record(language)
    return { language, settled: true }
  }
  // An unsettled result isn't recorded, so a doubtful guess can't steer later recordings. A
  // language settled earlier wins over it, if it is among the candidates.
  return { language: adapter.languageHistory.preferred(candidates) ?? language, settled: false }
}

/** How much of the prompt's end the model gets as context, beside the learned terms. */
const maxContextLength = 800
/**
 * Empty pieces are dropped, so without learned terms the context has no leading line break.
 */
const buildContext = (learnedTerms: readonly string[], draft: string) =>
  [learnedTerms.join(', '), draft.slice(-maxContextLength)].filter(Boolean).join('\n')

/**
 * Speech is cut into parts of at most this length: the model ends its answer after a number of words, and the rest
 * would be lost.
 */
const longestPartSeconds = 30

export function startQwenPushToTalk(
  adapter: QwenEngineAdapter,
  audio: Samples,
  { language: preferred, draft, onPartial }: TranscribeOptions,
): VoiceRequest<SpokenText> {
  let current: { cancel(): void } | undefined
  let isCancelled = false
  // Called after each wait in `run`, so that a cancelled dictation starts no further request and
  // returns no text, even if the cancelled request still answers.
  const assertWanted = () => {
    if (isCancelled) throw new VoiceCancelledError()
  }
  async function run(): Promise<SpokenText> {
    await adapter.ready
    assertWanted()
    const parts = cutSpeech(audio, longestPartSeconds)
    // The language of the first part holds for all of them. `current` follows the running request,
    // which lets `cancel` reach the detection as well.
    const { language } = await settleDictationLanguage(adapter, parts[0]!, preferred, (request) => (current = request))
    assertWanted()
    const context = buildContext(adapter.learnedTerms, draft)
    const texts: string[] = []
    let elapsedMs = 0
    // The parts run one at a time, because partial texts are put after the finished ones: with
    // `Hello there` done, a partial `how` is reported as `Hello there how`.
    for (const part of parts) {
      // `slice` copies the part: with a view of the buffer, the worker would be sent the whole recording each time.
      const request = adapter.transcribe(part.slice(), {
        context,
        language,
        onPartial: (text) => onPartial?.([...texts, text].join(' ')),
      })
      current = request
      const { text, noSpeech, timings } = await request.result
      assertWanted()
      if (!noSpeech) texts.push(text)
      // Adds up the times the worker reports for transcribing, silent parts included. Loading and
      // detection aren't counted.
      elapsedMs += timings.totalMs
    }
    return {
      text: texts.join(' '),
      backend: adapter.backend,
      elapsedMs,
      ...(language !== undefined && { language }),
    }
  }
  return {
    requestId: `qwen-ptt-${Date.now().toString(36)}`,
    result: run(),
    cancel() {
      isCancelled = true
      current?.cancel()
    },
  }
}

export function createQwenClient(engine: QwenEngine, adapter: QwenEngineAdapter): EngineClient {
  const transcribe: EngineClient['transcribe'] = (audio, options) => startQwenPushToTalk(adapter, audio, options)
  return { engine, transcribe, startStream: createQueuedStream(transcribe) }
}
