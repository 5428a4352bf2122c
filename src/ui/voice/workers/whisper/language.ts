import type { Tensor } from '@huggingface/transformers'
import type { Recognizer } from './library.ts'
import { findToken, readGenerationFacts } from './prompt.ts'

export interface HeardSpeech {
  /** A code of two or three lower-case letters. */
  language?: string
  /** Missing for models that can't tell. */
  noSpeechProbability?: number
}

/** The encoder's output for the beginning of a recording. Both the language detection and the transcription use it. */
export interface EncodedSpeech {
  features: Tensor
  encoded: Tensor
}

/** From this lead over the next language on, in logits, the detected language is certain. */
const confidentLead = 2
/** An uncertain detection goes to the last certain language, unless that lies further behind than this, in logits. */
const rememberedLag = 3

/** Encodes at most the first 30 seconds, which is all that the model takes at once. */
export async function encodeSpeech({ processor, model }: Recognizer, audio: Float32Array): Promise<EncodedSpeech> {
  const { input_features: features } = (await processor(audio)) as { input_features: Tensor }
  const { encoder_outputs: encoded } = (await model._prepare_encoder_decoder_kwargs_for_generation({
    inputs_tensor: features,
    model_inputs: { input_features: features },
    model_input_name: 'input_features',
    generation_config: { guidance_scale: null },
  })) as unknown as { encoder_outputs: Tensor }
  return { features, encoded }
}

/** Detects which language is spoken, if any. It remembers the last certain language for speech that is less clear. */
export function createLanguageDetector() {
  let remembered: string | undefined

  async function detect(recognizer: Recognizer, { features, encoded }: EncodedSpeech): Promise<HeardSpeech> {
    const { decoder_start_token_id: start, lang_to_id } = readGenerationFacts(recognizer)
    if (start == null) return {}
    const { Tensor } = await import('@huggingface/transformers')
    const { logits } = (await recognizer.model({
      input_features: features,
      encoder_outputs: encoded,
      decoder_input_ids: new Tensor('int64', [BigInt(start)], [1, 1]),
    })) as { logits: Tensor }
    const last = logits.slice(null, -1, null).to('float32').data as Float32Array
    const silence = findToken(recognizer, '<|nospeech|>') ?? findToken(recognizer, '<|nocaptions|>')
    return {
      ...(silence !== undefined && { noSpeechProbability: softmaxAt(last, silence) }),
      ...(lang_to_id && chooseLanguage(last, lang_to_id)),
    }
  }

  function chooseLanguage(logits: Float32Array, ids: Record<string, number>): Pick<HeardSpeech, 'language'> {
    const logitOf = (token: string) => logits[ids[token]!]!
    const [best, second] = Object.keys(ids).toSorted((a, b) => logitOf(b) - logitOf(a))
    if (best === undefined) return {}
    const isConfident = second === undefined || logitOf(best) - logitOf(second) >= confidentLead
    if (isConfident) remembered = best
    const isClose =
      remembered !== undefined && ids[remembered] !== undefined && logitOf(best) - logitOf(remembered) <= rememberedLag
    const code = /^<\|([a-z]{2,3})\|>$/.exec(isClose ? remembered! : best)?.[1]
    return code === undefined ? {} : { language: code }
  }

  return {
    /** Detects the language; a failure is no reason not to transcribe, so it answers nothing then. */
    detectSpokenLanguage: (recognizer: Recognizer, speech: EncodedSpeech): Promise<HeardSpeech> =>
      detect(recognizer, speech).catch(() => ({})),
    forget: () => void (remembered = undefined),
  }
}

export type LanguageDetector = ReturnType<typeof createLanguageDetector>

function softmaxAt(logits: Float32Array, index: number): number {
  const highest = logits.reduce((a, b) => Math.max(a, b), -Infinity)
  const sum = logits.reduce((total, logit) => total + Math.exp(logit - highest), 0)
  return Math.exp(logits[index]! - highest) / sum
}
