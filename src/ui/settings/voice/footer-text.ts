/*
 * Writes the line under the engine list from the engine's facts and the translator, with no state
 * of its own. Qwen may add its revision and variant, Parakeet gives only its name, and Whisper its
 * quality and size.
 */
import type { Translator } from '#contract/messages/translator.ts'
import { VoiceModelManifest } from '#contract/voice-models/qwen.ts'
import { speechModelById } from '#contract/voice-models/whisper.ts'
import { isQwenEngine } from '#ui/voice/engine/choose-engine.ts'
import { engineNames, formatModelSize } from '#ui/voice/engine/engine-names.ts'
import type { VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'

type FooterFacts = Pick<VoiceEngineState, 'dictating' | 'qwenInstalledVariant' | 'qwenUpdateBytes' | 'whisperModel'>

/** Names the engine that dictates now; nothing when none does. */
export function footerText(engine: FooterFacts, t: Translator): string | undefined {
  const { dictating, qwenInstalledVariant: variant, qwenUpdateBytes, whisperModel } = engine
  if (!dictating) return undefined
  const model = engineNames[dictating]
  if (isQwenEngine(dictating)) {
    // While an update waits, the manifest's first revision can't be taken for the installed one,
    // so none is named.
    if (!variant || qwenUpdateBytes !== null) return t('settings.voice.footerQwenPlain', { model })
    const revision = VoiceModelManifest.models[dictating].revisions[0].id.slice(0, 7)
    return t('settings.voice.footerQwen', { model, revision, variant })
  }
  if (dictating === 'parakeet') return t('settings.voice.footerQwenPlain', { model })
  const entry = whisperModel && speechModelById(whisperModel.modelId)
  if (!entry) return undefined
  // Takes the recorded size, else the catalogue's for the model's dtype, with 'q8' when it has
  // none. Zero stands in for a dtype without an entry.
  const bytes = whisperModel.bytes ?? entry.bytes[whisperModel.dtype ?? 'q8'] ?? 0
  return t('settings.voice.footerWhisper', {
    quality: t(`settings.voice.quality.${entry.size}`),
    size: formatModelSize(bytes, t.locale),
  })
}
