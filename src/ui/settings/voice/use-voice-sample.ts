import { useEffect, useState } from 'react'
import type { KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useVoiceOptions } from '#ui/voice/read-aloud/use-read-aloud-engine.ts'

/** The neural voice speaks English alone. */
const kokoroSample = 'The tests pass, and your changes are ready for review.'

interface VoiceChoice {
  systemVoiceId?: string
  kokoroVoiceId?: KokoroVoiceId
}

/** Speaks a sentence, so that a person hears what a voice is like. */
export function useVoiceSample(messageId: 'preview' | 'check') {
  const t = useTranslation()
  const options = useVoiceOptions()
  const [playing, setPlaying] = useState<{ text: string; voice: string | undefined } | null>(null)

  async function stopPlaying(): Promise<void> {
    const { createSpeechSynthesisEngine } = await import('#ui/voice/read-aloud/speech-engine.ts')
    createSpeechSynthesisEngine().store.stop()
  }
  useEffect(() => {
    if (!playing) return
    const stopWhenHidden = () => document.hidden && void stopPlaying()
    document.addEventListener('visibilitychange', stopWhenHidden)
    return () => {
      document.removeEventListener('visibilitychange', stopWhenHidden)
      void stopPlaying()
    }
  }, [playing])

  async function play(voice: VoiceChoice): Promise<void> {
    const [{ createSpeechSynthesisEngine }, { tellFailure }] = await Promise.all([
      import('#ui/voice/read-aloud/speech-engine.ts'),
      import('#ui/voice/read-aloud/player.ts'),
    ])
    const { store } = createSpeechSynthesisEngine()
    const engine = voice.kokoroVoiceId ? 'kokoro' : voice.systemVoiceId ? 'system' : options.engine
    const text = engine === 'kokoro' ? kokoroSample : t('settings.voice.readAloud.previewText')
    const owner = { sessionId: 'voice-settings', messageId }
    const sample = { text, voice: voice.kokoroVoiceId ?? voice.systemVoiceId }
    store.start(owner, [{ text, kind: 'prose', ordinal: 0, messageId }], { ...options, ...voice, engine }, tellFailure)
    setPlaying(sample)
    const unsubscribe = store.reading.subscribe(() => {
      const reading = store.reading.read()
      if (reading?.owner.sessionId === owner.sessionId && reading.segment.text === text) return
      unsubscribe()
      setPlaying((now) => (now === sample ? null : now))
    })
  }
  return {
    /** Null in silence. */
    text: playing?.text ?? null,
    voice: playing?.voice,
    play: (voice: VoiceChoice = {}) => logFailure('speaking a sample', play(voice)),
    stop: () => setPlaying(null),
  }
}
