/*
 * Plays a short sample through the speech store and reports which one is sounding. The store
 * decides what is being read, and the local state only mirrors it: play starts the store and sets
 * the state, and a subscription clears the state once the reading has another owner or none. In
 * the other direction, clearing the state runs the effect's cleanup, which stops the store.
 */
import { useEffect, useState } from 'react'
import type { KokoroVoiceId } from '#contract/voice-models/kokoro.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useVoiceOptions } from '#ui/session/read-aloud/use-read-aloud-engine.ts'

/** The neural voice speaks English alone. */
const kokoroSample = 'The tests pass, and your changes are ready for review.'

interface VoiceChoice {
  systemVoiceId?: string
  kokoroVoiceId?: KokoroVoiceId
}

/**
 * Together with the message id this marks a reading as a sample from the settings, which
 * stopSample checks.
 */
const sessionId = 'voice-settings'

/** Speaks a sentence, so that a person hears what a voice is like. */
export function useVoiceSample(messageId: 'preview' | 'check') {
  const t = useTranslation()
  const options = useVoiceOptions()
  const [playing, setPlaying] = useState<{ text: string; voice: string | undefined } | null>(null)
  const isPlaying = playing !== null

  // It depends on whether something plays, not on which sample, so replacing one sample with
  // another does not run the cleanup and stop the new one. Unmounting does run it.
  useEffect(() => {
    if (!isPlaying) return
    const stopWhenHidden = () => document.hidden && stopSample(messageId)
    document.addEventListener('visibilitychange', stopWhenHidden)
    return () => {
      document.removeEventListener('visibilitychange', stopWhenHidden)
      stopSample(messageId)
    }
  }, [isPlaying, messageId])

  async function play(voice: VoiceChoice): Promise<void> {
    const [{ createSpeechSynthesisEngine }, { tellFailure }] = await Promise.all([
      import('#ui/voice/read-aloud/speech-engine.ts'),
      import('#ui/session/read-aloud/player.ts'),
    ])
    const { store } = createSpeechSynthesisEngine()
    // A chosen Kokoro voice wins over a system voice, and without either the engine from the
    // settings speaks.
    const engine = voice.kokoroVoiceId ? 'kokoro' : voice.systemVoiceId ? 'system' : options.engine
    const text = engine === 'kokoro' ? kokoroSample : t('settings.voice.readAloud.previewText')
    const owner = { sessionId, messageId }
    const sample = { text, voice: voice.kokoroVoiceId ?? voice.systemVoiceId }
    store.start(owner, [{ text, kind: 'prose', ordinal: 0, messageId }], { ...options, ...voice, engine }, tellFailure)
    setPlaying(sample)
    const unsubscribe = store.reading.subscribe(() => {
      // Compared by identity: each play makes a new owner object, so a second sample with the same
      // ids still ends this subscription.
      if (store.reading.read()?.owner === owner) return
      unsubscribe()
      // A newer sample may have set the state already, and that one must stay.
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

/** Another sample, or a reply, may have taken its place. */
function stopSample(messageId: string): void {
  const stop = async () => {
    const { createSpeechSynthesisEngine } = await import('#ui/voice/read-aloud/speech-engine.ts')
    const { store } = createSpeechSynthesisEngine()
    const owner = store.reading.read()?.owner
    if (owner?.sessionId === sessionId && owner.messageId === messageId) store.stop()
  }
  logFailure('ending a sample', stop())
}
