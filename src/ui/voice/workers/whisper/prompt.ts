import type { Recognizer } from './library.ts'

/** Settings that a model is published with, but that the library's types lack. */
export interface GenerationFacts {
  decoder_start_token_id?: number | null
  is_multilingual?: boolean | null
  lang_to_id?: Record<string, number> | null
  task_to_id?: Record<string, number> | null
  no_timestamps_token_id?: number | null
}

/** The most tokens of context. With more, the model repeats the context instead of listening. */
const maxContextTokens = 96

export function readGenerationFacts({ model }: Recognizer): GenerationFacts {
  const facts = (model.generation_config ?? {}) as GenerationFacts
  const { decoder_start_token_id } = model.config as GenerationFacts
  return { ...facts, decoder_start_token_id: facts.decoder_start_token_id ?? decoder_start_token_id ?? null }
}

const encode = ({ tokenizer }: Recognizer, text: string) => tokenizer.encode(text, { add_special_tokens: false })

/** The id of a special token such as `<|transcribe|>`. */
export function findToken(recognizer: Recognizer, text: string): number | undefined {
  const ids = encode(recognizer, text)
  return ids.length === 1 ? ids[0] : undefined
}

export interface PromptHints {
  language: string | undefined
  promptContext: string | undefined
  /** Whether partial text is reported, which needs a prompt even when there is no context. */
  tellsPartials: boolean
}

/**
 * The tokens that the decoder begins with. Undefined when the library's default is as good, or the model lacks a token.
 */
export function buildWhisperPrompt(recognizer: Recognizer, hints: PromptHints): number[] | undefined {
  const facts = readGenerationFacts(recognizer)
  const start = facts.decoder_start_token_id
  if (start == null) return undefined

  const context = (hints.promptContext ?? '')
    .replace(/<\|.*?\|>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  const contextIds = context ? encode(recognizer, ` ${context}`).slice(-maxContextTokens) : []
  if (contextIds.length === 0 && !hints.tellsPartials) return undefined

  const ids = [start]
  if (contextIds.length > 0) {
    const previous = findToken(recognizer, '<|startofprev|>')
    if (previous === undefined) return undefined
    ids.unshift(previous, ...contextIds)
  }
  if (facts.is_multilingual) {
    const language = facts.lang_to_id?.[`<|${hints.language}|>`]
    const task = facts.task_to_id?.transcribe ?? findToken(recognizer, '<|transcribe|>')
    if (language === undefined || task === undefined) return undefined
    ids.push(language, task)
  }
  if (facts.no_timestamps_token_id != null) ids.push(facts.no_timestamps_token_id)
  return ids
}
