import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Speaker } from './speech-engine.ts'

/** The system has no voice that works without an online service. */
export class NoSystemVoiceError extends Error {
  override name = 'NoSystemVoiceError'
}

/** What to do about it. Phones have no program to install. */
export function noVoiceText(): PlainMessageKey {
  const { userAgent } = navigator
  const isDesktopLinux = userAgent.includes('Linux') && !userAgent.includes('Android')
  return isDesktopLinux ? 'chat.readAloud.noVoiceLinux' : 'chat.readAloud.noVoice'
}

/** Some browsers know their voices only a moment after they were first asked. */
const voicesWithinMs = 1500

/** The voices of this machine. Some browsers also have others, which send the text to a service. */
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

/** The browser forgets an utterance that nobody holds, and with it the news of its end. */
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
