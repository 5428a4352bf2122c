import type { KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import type { DeviceChoice } from '#contract/settings/voice-choices.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { SpeechSegment } from './speech-text.ts'
import { createSystemSpeaker } from './system-speaker.ts'

export interface ReadingOwner {
  sessionId: string
  messageId: string
}

export interface ReadingSegment {
  text: string
  kind: SpeechSegment['kind']
  /** The segment's index within the message. */
  ordinal: number
  messageId: string
}

export interface VoiceOptions {
  engine: 'system' | 'kokoro'
  /** The `voiceURI` of a system voice; null for the system's default. */
  systemVoiceId: string | null
  kokoroVoiceId: KokoroVoiceId
  /** The speed; 1 is normal. */
  rate: number
  /** The speaker device. Only the neural voice can use another one than the system's default. */
  outputDevice: DeviceChoice | null
}

/** A voice that speaks one text after the other. */
export interface Speaker {
  /** Resolves once the text was spoken, or `signal` has stopped it. `onSound` is called when it begins to be heard. */
  speak(text: string, options: VoiceOptions, signal: AbortSignal, onSound: () => void): Promise<void>
  /** Announces the next text, so that it can be synthesized while the current one plays. */
  prepare?(text: string, options: VoiceOptions): void
}

export interface Reading {
  owner: ReadingOwner
  segment: ReadingSegment
  /** False until the first sound, while the voice is being loaded. */
  isHeard: boolean
}

export interface SpeechEngine {
  /** The segment that is being spoken; null when nothing is. */
  reading: Pick<PageValue<Reading | null>, 'read' | 'subscribe'>
  /** Stops the current reading and starts this one. Segments that are added to the list meanwhile are read too. */
  start(
    owner: ReadingOwner,
    segments: readonly ReadingSegment[],
    options: VoiceOptions,
    onError: (error: Error) => void,
  ): void
  stop(): void
}

/**
 * Reads lists of segments aloud. `findSpeaker` is asked before each reading, and again when a speaker fails in the
 * middle of one.
 */
export function createSpeechEngine(
  findSpeaker: (options: VoiceOptions, failed: Speaker | undefined) => Promise<Speaker | undefined>,
): SpeechEngine {
  const reading = createPageValue<Reading | null>(null)
  let current: AbortController | undefined

  async function read(
    owner: ReadingOwner,
    segments: readonly ReadingSegment[],
    options: VoiceOptions,
    signal: AbortSignal,
  ): Promise<void> {
    let speaker = await findSpeaker(options, undefined)
    let isHeard = false
    for (let index = 0; index < segments.length && !signal.aborted; index++) {
      const [segment, next] = [segments[index]!, segments[index + 1]]
      reading.set({ owner, segment, isHeard })
      const onSound = () => {
        if (isHeard || signal.aborted) return
        isHeard = true
        reading.set({ owner, segment, isHeard })
      }
      while (speaker && !signal.aborted) {
        try {
          const said = speaker.speak(segment.text, options, signal, onSound)
          if (next) speaker.prepare?.(next.text, options)
          await said
          break
        } catch (err) {
          if (signal.aborted) return
          pageLog('voice', 'a voice failed', { err }, 'warn')
          speaker = await findSpeaker(options, speaker)
          if (!speaker) throw err
        }
      }
    }
  }

  return {
    reading,
    start(owner, segments, options, onError) {
      current?.abort()
      const own = (current = new AbortController())
      const [segment] = segments
      if (!segment) return reading.set(null)
      reading.set({ owner, segment, isHeard: false })
      read(owner, segments, options, own.signal)
        .catch((err: unknown) => {
          if (!own.signal.aborted) onError(err as Error)
        })
        .finally(() => {
          if (current !== own) return
          current = undefined
          reading.set(null)
        })
    },
    stop() {
      current?.abort()
      current = undefined
      reading.set(null)
    },
  }
}

let engines: { system: SpeechEngine; store: SpeechEngine } | undefined

/**
 * `system` speaks only with the system's voices; `store` with the neural voice, if the person chose it and it is
 * installed.
 */
export function createSpeechSynthesisEngine(): { system: SpeechEngine; store: SpeechEngine } {
  if (engines) return engines
  const systemSpeaker = createSystemSpeaker()
  const system = createSpeechEngine(async (_options, failed) => (failed ? undefined : systemSpeaker))
  const store = createSpeechEngine(async ({ engine }, failed) => {
    if (failed === systemSpeaker) return undefined
    if (failed) {
      toast.warning({
        id: 'kokoro-broken',
        title: translate('chat.readAloud.kokoroBrokenTitle'),
        message: translate('chat.readAloud.kokoroBrokenBody'),
      })
      return systemSpeaker
    }
    if (engine !== 'kokoro') return systemSpeaker
    const [{ getKokoroSpeechEngine }, { isKokoroModelCached }] = await Promise.all([
      import('./kokoro-speaker.ts'),
      import('#ui/voice/models/kokoro/kokoro-files.ts'),
    ])
    return (await isKokoroModelCached('fp32')) ? getKokoroSpeechEngine() : systemSpeaker
  })
  window.addEventListener('pagehide', () => store.stop())
  engines = { system, store }
  return engines
}
