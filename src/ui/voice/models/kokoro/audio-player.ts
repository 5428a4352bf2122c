import type { Samples } from '#ui/voice/workers/messages.ts'

export const kokoroSampleRate = 24_000

/** How long after its expected end a sound counts as over: some systems never report the end. */
const graceMs = 500

export interface AudioPlayer {
  /**
   * Whether the browser blocks sound until the person does something. `resume` asks for it, best right after a click or
   * key.
   */
  readonly suspended: boolean
  resume(): Promise<void>
  /** Plays the samples. `onEnd` is called once at their end, unless the answered function stopped them before. */
  play(samples: Samples, onEnd: () => void): () => void
  close(): void
}

/** Prepares a new audio context before its first sound; it can see whether the player was closed meanwhile. */
export type StartUp = (context: AudioContext, player: { readonly closed: boolean }) => Promise<void>

export function createAudioPlayer(startUp?: StartUp): AudioPlayer {
  const context = new AudioContext({ sampleRate: kokoroSampleRate })
  const state = { closed: false }
  let isStarting = startUp !== undefined
  const started = Promise.resolve(startUp?.(context, state))
    .catch(() => {})
    .then(() => {
      isStarting = false
    })

  return {
    get suspended() {
      return isStarting || context.state === 'suspended'
    },
    async resume() {
      await started
      await context.resume()
    },
    play(samples, onEnd) {
      const buffer = context.createBuffer(1, Math.max(1, samples.length), kokoroSampleRate)
      buffer.copyToChannel(samples, 0)
      const source = new AudioBufferSourceNode(context, { buffer })
      source.connect(context.destination)
      const settle = () => {
        clearTimeout(timer)
        source.onended = null
      }
      const end = () => {
        settle()
        onEnd()
      }
      const timer = setTimeout(end, buffer.duration * 1000 + graceMs)
      source.onended = end
      source.start()
      return () => {
        settle()
        try {
          source.stop()
        } catch {
          // The sound has ended already.
        }
      }
    },
    close() {
      state.closed = true
      context.close().catch(() => {})
    },
  }
}
