import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Speaker } from './speech-engine.ts'

/** The system has no voice that works without an online service. */
export class NoSystemVoiceError extends Error {
  override name = 'NoSystemVoiceError'
}

/** The message that says how to get a voice. Phones have no program to install. */
export function noVoiceText(): PlainMessageKey {
  const { userAgent } = navigator
  const isDesktopLinux = userAgent.includes('Linux') && !userAgent.includes('Android')
  return isDesktopLinux ? 'chat.readAloud.noVoiceLinux' : 'chat.readAloud.noVoice'
}

/** How long to wait for the list of voices: some browsers load it only when it is first asked for. */
const voicesWithinMs = 1500

/**
 * The voices that run on this machine. Some browsers list others too, which would send the text to an online service.
 */
export async function listSystemVoices(): Promise<SpeechSynthesisVoice[]> {
  const synthesis = globalThis.speechSynthesis as SpeechSynthesis | undefined
  if (!synthesis) return []
  const read = () => synthesis.getVoices().filter(({ localService }) => localService)
  if (synthesis.getVoices().length === 0) {
    const { promise, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, voicesWithinMs)
    const told = () => resolve()
    synthesis.addEventListener('voiceschanged', told, { once: true })
    await promise
    clearTimeout(timer)
    synthesis.removeEventListener('voiceschanged', told)
  }
  return read()
}

/**
 * Keeps a reference to the spoken utterance: without one, the browser may collect it, and its `end` event never comes.
 */
let spoken: SpeechSynthesisUtterance | undefined

export const createSystemSpeaker = (): Speaker => ({
  async speak(text, { systemVoiceId, rate }, signal, onSound) {
    const voices = await listSystemVoices()
    if (voices.length === 0) throw new NoSystemVoiceError()
    signal.throwIfAborted()
    const [language] = navigator.language.split('-')
    const voice =
      voices.find(({ voiceURI }) => voiceURI === systemVoiceId) ??
      voices.find(({ default: isDefault }) => isDefault) ??
      voices.find(({ lang }) => lang.startsWith(language!)) ??
      voices[0]!
    const utterance = new SpeechSynthesisUtterance(text)
    Object.assign(utterance, { voice, lang: voice.lang, rate })
    spoken = utterance
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    utterance.addEventListener('end', () => resolve())
    utterance.addEventListener('error', ({ error }) => {
      if (signal.aborted || error === 'interrupted' || error === 'canceled') resolve()
      else reject(new Error(`The system's voice failed: ${error}`))
    })
    const stop = () => {
      if (spoken === utterance) speechSynthesis.cancel()
      resolve()
    }
    signal.addEventListener('abort', stop)
    speechSynthesis.speak(utterance)
    onSound()
    try {
      await promise
    } finally {
      signal.removeEventListener('abort', stop)
    }
  },
})
