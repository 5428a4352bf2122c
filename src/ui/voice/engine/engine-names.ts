import type { VoiceEngineChoice } from '#contract/voice-models/engines.ts'

/** Names of products, which no language translates. */
export const engineNames: Readonly<Record<VoiceEngineChoice, string>> = {
  whisper: 'Whisper',
  'qwen3-asr-0.6b': 'Qwen3-ASR 0.6B',
  'qwen3-asr-1.7b': 'Qwen3-ASR 1.7B',
  parakeet: 'Parakeet',
}

/** Writes a download's size as `80 MB` or `1.2 GB`. */
export function formatModelSize(bytes: number, locale: string): string {
  const [value, unit] = bytes >= 1e9 ? [bytes / 1e9, 'gigabyte'] : [bytes / 1e6, 'megabyte']
  return value.toLocaleString(locale, { style: 'unit', unit, maximumFractionDigits: unit === 'gigabyte' ? 1 : 0 })
}
