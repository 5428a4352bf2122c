/*
 * Speaks texts with the Kokoro model: a worker turns a text into samples, and an audio player on
 * the page plays them. `prepare` and `speak` both go through `synthesize`, so a sentence prepared
 * during the one before is ready or under way when its turn comes. The model is loaded with the
 * first synthesis, and the worker is disposed when no text has been spoken for a while.
 */
import { createWorkerClient } from '#ui/voice/engine/worker-client.ts'
import { createAudioPlayer, type AudioPlayer } from '#ui/voice/models/kokoro/audio-player.ts'
import { probeKokoroPrecision } from '#ui/voice/models/kokoro/kokoro-files.ts'
import type { KokoroReply, KokoroRequest, Samples } from '#ui/voice/workers/messages.ts'
import type { Speaker, VoiceOptions } from './speech-engine.ts'

/** How long the voice stays in memory for the next reply. */
const idleMs = 3 * 60_000
const synthesisPatienceMs = 90_000

let speaker: Speaker | undefined

/** The neural voice of this page. */
export const getKokoroSpeechEngine = (): Speaker => (speaker ??= createKokoroSpeaker())

function createKokoroSpeaker(): Speaker {
  const worker = createWorkerClient<KokoroRequest, KokoroReply>('kokoro')
  const waveforms = new Map<string, Promise<Samples>>()
  let loading: Promise<unknown> | undefined
  let player: { device: string | undefined; audio: AudioPlayer } | undefined
  let idle: ReturnType<typeof setTimeout> | undefined
  // The loaded model ends with the worker, so the next synthesis has to load it again.
  worker.onEnd(() => {
    loading = undefined
    waveforms.clear()
  })

  function load(): Promise<unknown> {
    // Calls that come during or after the loading share one promise.
    loading ??= probeKokoroPrecision().then((precision) => {
      if (!precision) throw new Error('This voice needs a graphics processor')
      return worker.ask({ type: 'load', precision }, 'load:done', { patienceMs: synthesisPatienceMs }).result
    })
    // Forgetting a failed load lets the next text try again. Callers still get the error, since
    // the original promise is returned.
    loading.catch(() => (loading = undefined))
    return loading
  }

  // The rate belongs to the key because the samples are synthesized at that speed. The JSON array
  // keeps the parts apart, whatever the text contains.
  const keyOf = (text: string, { kokoroVoiceId, rate }: VoiceOptions) => JSON.stringify([text, kokoroVoiceId, rate])

  function synthesize(text: string, options: VoiceOptions): Promise<Samples> {
    const { kokoroVoiceId: voiceId, rate: speed } = options
    const key = keyOf(text, options)
    const known = waveforms.get(key)
    if (known) return known
    const waveform = load()
      .then(
        () =>
          worker.ask({ type: 'synthesize', text, voiceId, speed }, 'synthesize:done', {
            patienceMs: synthesisPatienceMs,
          }).result,
      )
      .then((reply) => reply.waveform)
    // A sentence may be prepared and then not wanted any more, so nobody else handles its failure.
    waveform.catch(() => waveforms.delete(key))
    // The promise is stored, not its result, so `speak` can join a synthesis that `prepare` began.
    waveforms.set(key, waveform)
    return waveform
  }

  // A player keeps the speaker that was there when it was made, so a change of devices asks for a new one.
  let haveSpeakersChanged = false
  navigator.mediaDevices?.addEventListener('devicechange', () => (haveSpeakersChanged = true))

  function playerFor(device: string | undefined): AudioPlayer {
    // The same device keeps its player from sentence to sentence. Another device, or any change of
    // devices since, closes it and makes a new one.
    if (player && player.device === device && !haveSpeakersChanged) return player.audio
    haveSpeakersChanged = false
    player?.audio.close()
    const audio = createAudioPlayer(async (context) => {
      const { setSinkId } = context as { setSinkId?: (id: string) => Promise<void> }
      // Without a chosen device, or where the browser lacks `setSinkId`, the context keeps its
      // default output.
      if (device) await setSinkId?.call(context, device)
    })
    player = { device, audio }
    return audio
  }

  const play: Speaker['speak'] = async (text, options, signal, onSound) => {
    const audio = playerFor(options.outputDevice?.id)
    const samples = await synthesize(text, options)
    // Only this waveform is removed, since the next sentence may be prepared already.
    waveforms.delete(keyOf(text, options))
    // Aborting doesn't break off the synthesis, so a text that was stopped meanwhile is dropped
    // here before it sounds.
    if (signal.aborted) return
    if (audio.suspended) await audio.resume()
    const { promise, resolve } = Promise.withResolvers<void>()
    const stop = audio.play(samples, resolve)
    onSound()
    // Stopping also resolves the promise, so that a stopped text settles normally, as `Speaker`
    // demands.
    const abort = () => {
      stop()
      resolve()
    }
    signal.addEventListener('abort', abort)
    await promise
    signal.removeEventListener('abort', abort)
  }

  return {
    prepare: (text, options) => void synthesize(text, options),
    async speak(...given) {
      clearTimeout(idle)
      try {
        await play(...given)
      } finally {
        // Cleared again, because an overlapping call may have set a timer since this one began.
        // Otherwise that timer would be lost and could dispose the worker too early.
        clearTimeout(idle)
        idle = setTimeout(worker.dispose, idleMs)
      }
    },
  }
}
