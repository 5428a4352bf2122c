/*
 * Lists the licenses of each speech model with name and web address, as the data for a menu of
 * links.
 */
import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'
import { parakeetCatalog } from '#contract/voice-models/parakeet.ts'

interface License {
  name: string
  /**
   * Has to differ among the licenses of one model, as the menu uses it as the list key.
   */
  address: string
}

const apache = { name: 'Apache License 2.0', address: 'https://www.apache.org/licenses/LICENSE-2.0' }

/** Under which each model is published. */
export const modelLicenses: Readonly<Record<VoiceEngineChoice, readonly License[]>> = {
  whisper: [apache],
  'qwen3-asr-0.6b': [apache],
  'qwen3-asr-1.7b': [apache],
  parakeet: [{ name: parakeetCatalog.license, address: 'https://creativecommons.org/licenses/by/4.0/' }],
}
