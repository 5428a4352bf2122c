/*
 * Serves the page's requests to install, load, speak with and unload the Kokoro model. Installing
 * stores files and loads nothing; loading reads the stored files and builds a session; speaking
 * needs a loaded model and turns text into phonemes, then into a waveform. Two things outlive a
 * request: the loaded model with all that belongs to it, and the voice used last.
 */
import { VoiceModelCatalog, type KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import { downloadFiles, readModelFile } from '#ui/voice/models/download-files.ts'
import { locateFiles } from '#ui/voice/models/file-addresses.ts'
import { reportLostGpu } from '../gpu-adapter.ts'
import type { KokoroPrecision, KokoroReply, KokoroRequest } from '../messages.ts'
import { serveRequests } from '../request-queue.ts'
import { quiet, runtime, type InferenceSession } from '../runtime.ts'
import { readWorkerSources } from '../worker-sources.ts'
import { rewriteForGpu } from './graph-rewrite.ts'
import { createPronunciation, type Pronunciation } from './phonemes.ts'
import { synthesizePhonemes } from './synthesize.ts'

/**
 * What speaking needs from a load, kept in one object so that a request finds all of it or
 * nothing.
 */
interface Loaded {
  precision: KokoroPrecision
  session: InferenceSession
  pronunciation: Pronunciation
  tokenIds: ReadonlyMap<string, number>
}

const inputNames = ['input_ids', 'style', 'speed']
/**
 * Undefined before the first load, after an unload, and after a load that failed on the way.
 */
let loaded: Loaded | undefined

/**
 * The waveform's memory moves to the page instead of being copied, so the worker can't read it
 * after this call.
 */
const post = (reply: KokoroReply) =>
  self.postMessage(reply, { transfer: reply.type === 'synthesize:done' ? [reply.waveform.buffer] : [] })

async function release(): Promise<void> {
  const last = loaded
  // Cleared before the wait, so that no request picks up a session that is being released.
  loaded = undefined
  await last?.session.release()
}

async function load(precision: KokoroPrecision): Promise<void> {
  if (loaded?.precision === precision) return
  // The old model goes before the new one is read, so the two don't take up memory together. If
  // the new one then fails, none is loaded.
  await release()
  // The three don't depend on each other, so they start together. One failure fails the load
  // before a session exists.
  const [model, tokenIds, pronunciation] = await Promise.all([
    readModelFile(VoiceModelCatalog.models[precision]),
    readTokenIds(),
    loadPronunciation(),
  ])
  const session = await runtime.InferenceSession.create(rewriteForGpu(model), {
    ...quiet,
    executionProviders: ['webgpu'],
  })
  // Further inputs or outputs are accepted; a missing one would otherwise surface only when
  // speaking.
  const isExpected =
    inputNames.every((name) => session.inputNames.includes(name)) && session.outputNames.includes('waveform')
  if (!isExpected) {
    // The names are taken out before the release, because the message is put together after it.
    const { inputNames: inputs, outputNames: outputs } = session
    await session.release()
    throw new Error(`Unexpected Kokoro session: inputs ${inputs.join(',')} outputs ${outputs.join(',')}`)
  }
  // Not awaited, because it settles only once the device is lost, and the load would hang until
  // then.
  void reportLostGpu(runtime.env.webgpu)
  loaded = { precision, session, pronunciation, tokenIds }
}

async function readTokenIds(): Promise<ReadonlyMap<string, number>> {
  const content = new TextDecoder().decode(await readModelFile(VoiceModelCatalog.tokenizer))
  const { model } = JSON.parse(content) as { model: { vocab: Record<string, number> } }
  // The vocabulary maps each token's text to its id.
  return new Map(Object.entries(model.vocab))
}

/** Loads the pronouncing dictionary with the first text to speak: it is larger than everything else in this worker. */
async function loadPronunciation(): Promise<Pronunciation> {
  const { dictionary } = await import('cmu-pronouncing-dictionary')
  return createPronunciation((word) => {
    // Words arrive in upper case, but the dictionary's keys are in lower case. The check for own
    // keys keeps CONSTRUCTOR from finding what every object inherits.
    const key = word.toLowerCase()
    // Some pronunciations in the dictionary end in a comment.
    return Object.hasOwn(dictionary, key) ? dictionary[key]!.split(' #', 1)[0] : undefined
  })
}

/** The voice that spoke last. People stay with one, so only that is kept. */
let lastVoice: { id: string; style: Float32Array } | undefined

async function readVoice(id: string): Promise<Float32Array> {
  if (lastVoice?.id === id) return lastVoice.style
  const file = VoiceModelCatalog.voices[id as KokoroVoiceId]
  if (!file) throw new Error(`Kokoro has no voice ${id}`)
  // Reads the file's bytes as 32-bit floats, so their number must be a multiple of 4, or this
  // throws.
  const style = new Float32Array((await readModelFile(file)).buffer)
  // Set only after a successful read, so a failure leaves the earlier voice in place.
  lastVoice = { id, style }
  return style
}

async function cacheFiles(
  { precision, voiceIds, requestId }: Extract<KokoroRequest, { type: 'cache' }>,
  signal: AbortSignal,
): Promise<void> {
  const { models, tokenizer, voices } = VoiceModelCatalog
  const chosen = voiceIds.map((id) => voices[id as KokoroVoiceId])
  const files = locateFiles(VoiceModelCatalog, [tokenizer, ...chosen, models[precision]], readWorkerSources())
  // Progress carries the id of its request, so the page can tell which install it belongs to.
  await downloadFiles(files, signal, (progress) => post({ type: 'progress', requestId, ...progress }))
}

serveRequests<Exclude<KokoroRequest, { type: 'cancel' }>, KokoroReply>({
  post,
  cancellable: ['cache', 'synthesize'],
  createAbortError: () => new Error('Speech synthesis was cancelled'),
  async run(request, { signal }) {
    const { requestId } = request
    switch (request.type) {
      case 'cache':
        await cacheFiles(request, signal)
        return { type: 'cached', requestId }
      case 'load':
        await load(request.precision)
        return { type: 'load:done', requestId }
      case 'synthesize': {
        if (!loaded) throw new Error('No Kokoro model is loaded')
        // Taken out before the first wait below, so that this request keeps its own set even if
        // `loaded` changes meanwhile.
        const { session, tokenIds, pronunciation } = loaded
        const { text, voiceId, speed } = request
        const style = await readVoice(voiceId)
        const phonemes = pronunciation.phonemize(text)
        const waveform = await synthesizePhonemes(phonemes, { session, tokenIds, style, speed })
        return { type: 'synthesize:done', requestId, waveform }
      }
      case 'unload':
        await release()
        return { type: 'unloaded', requestId }
    }
  },
})
