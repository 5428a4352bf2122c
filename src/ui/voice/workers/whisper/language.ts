import type { Tensor } from '@huggingface/transformers'
import type { Recognizer } from './library.ts'
import { findToken, readGenerationFacts } from './prompt.ts'

export interface HeardSpeech {
  /** Two or three lower-case letters. */
  language?: string
  /** Nothing for a model that can't tell. */
  noSpeechProbability?: number
}

/** What the encoder made of the beginning of a recording. The decoder starts from it as often as it likes. */
export interface EncodedSpeech {
  features: Tensor
  encoded: Tensor
}

/** Logits between the best language and the next. */
const confidentLead = 2
/** Logits that the language of before may lie behind. */
const rememberedLag = 3

/** Longer speech is cut: the model hears 30 s at a time. */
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

/** Hears which language is spoken, if anybody speaks. It remembers the last one that was beyond doubt. */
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
    /** A recording is transcribed all the same when this fails. */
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
