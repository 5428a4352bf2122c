/*
 * Gathers the voice settings and builds the engine through which views read replies aloud, stop
 * the voice and follow it in a transcript. The player and the code that marks passages are
 * imported only when needed. Both sides meet in `nowReading`: stopping acts on its value, and
 * following waits for it to hold a reading.
 */
import { useMemo } from 'react'
import { isDeviceChoice } from '#contract/settings/voice-choices.ts'
import { kokoroVoiceIds } from '#contract/voice-models/kokoro.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useChoiceSetting, useSettingWithLocal } from '#ui/foundation/settings/app-settings.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { ReadAloudEngine } from './read-aloud-engine.ts'
import { dictationController } from '#ui/voice/dictation/registration.ts'
import { speakerKey } from '#ui/voice/engine/voice-settings.ts'
import { nowReading } from '#ui/voice/read-aloud/now-reading.ts'
import type { VoiceOptions } from '#ui/voice/read-aloud/speech-engine.ts'

/** The person's voice settings. */
export function useVoiceOptions(): VoiceOptions {
  const [engine] = useChoiceSetting('readAloud.engine', ['system', 'kokoro'], 'system')
  const [kokoroVoiceId] = useChoiceSetting('readAloud.kokoroVoice', kokoroVoiceIds, 'af_heart')
  const { value: voice } = useSettingWithLocal('readAloud.voice')
  const { value: rate } = useSettingWithLocal('readAloud.rate')
  const { value: speaker } = useSettingWithLocal(speakerKey)
  // Stored values of an unexpected type fall back to a default: a rate that isn't a number becomes
  // 1, and a voice that isn't a string becomes null.
  return {
    engine,
    kokoroVoiceId,
    systemVoiceId: typeof voice === 'string' ? voice : null,
    rate: typeof rate === 'number' ? rate : 1,
    outputDevice: isDeviceChoice(speaker) ? speaker : null,
  }
}

/** Whether this browser can speak at all. */
export const canSpeak = (): boolean => 'speechSynthesis' in globalThis || 'AudioContext' in globalThis

const loadPlayer = () => import('./player.ts')

/**
 * Answers the engine that reads replies aloud with the chosen voice; null when this browser can't speak. Its code is
 * loaded by the first reading.
 */
export function useReadAloudEngine(): ReadAloudEngine | null {
  const options = useLatest(useVoiceOptions())
  // The settings are read from `options.current` after the player has loaded, so the engine
  // needn't be rebuilt for each changed setting.
  return useMemo(() => {
    if (!canSpeak()) return null
    return {
      read(request) {
        // The microphone would hear the voice and write its words into the prompt.
        if (dictationController.read()?.phase !== 'transcribing') dictationController.stop('keep-draft')
        logFailure(
          'reading aloud',
          loadPlayer().then(({ readAloudPlayer }) => readAloudPlayer.read(request, options.current)),
        )
      },
      stop: () => nowReading.read()?.stop(),
      // Registers the transcript at most once, and not before something is being read.
      follow(transcript) {
        let unfollow: (() => void) | undefined
        // The transcript may be given up while the import is still loading; without this flag it
        // would be registered afterwards and never removed.
        let isOver = false
        const follow = () => {
          if (!nowReading.read() || unfollow || isOver) return
          void import('./spoken-passage.ts').then(({ followInTranscript }) => {
            // Checked again, because several changes can each start the import before the first
            // one resolves. A second registration would overwrite the function that ends the
            // first.
            if (!isOver && !unfollow) unfollow = followInTranscript(transcript)
          })
        }
        // A reading may already be under way, so this looks once before it waits for changes.
        follow()
        const unsubscribe = nowReading.subscribe(follow)
        return () => {
          isOver = true
          unsubscribe()
          unfollow?.()
        }
      },
    }
  }, [options])
}
