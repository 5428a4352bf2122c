import type { Recognizer } from './library.ts'

/** What the library's types leave out of the settings that a model is published with. */
export interface GenerationFacts {
  decoder_start_token_id?: number | null
  is_multilingual?: boolean | null
  lang_to_id?: Record<string, number> | null
  task_to_id?: Record<string, number> | null
  no_timestamps_token_id?: number | null
}

/** More context makes the model repeat it instead of listening. */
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
  /** Partial text needs a prompt of ours, also without a context. */
  tellsPartials: boolean
}

/** What the decoder begins with; nothing when the model library's own way does as well, or the model lacks a token. */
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
