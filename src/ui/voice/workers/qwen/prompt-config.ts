import { recordOf, type JsonRecord } from '#common/json/read.ts'

/** The model's prompt format, as published with the model. */
export interface QwenPromptConfig {
  /** The first three open the system's turn. */
  prefixIds: number[]
  suffixIds: number[]
  audioPadId: number
  asrTextId: number
  eosIds: number[]
  maxNewTokens: number
  /** The number of frames that the encoder takes at a time, and the number of tokens that it makes of them. */
  convWindow: number
  tokensPerWindow: number
}

export const systemTurnIds = 3

export function parsePromptConfig(text: string): QwenPromptConfig {
  const prompt = readRecord(recordOf(JSON.parse(text)), 'prompt')
  const audio = readRecord(prompt, 'audio_tokens')
  const config = {
    prefixIds: readIntegers(prompt, 'prefix_ids'),
    suffixIds: readIntegers(prompt, 'suffix_ids'),
    audioPadId: readInteger(prompt, 'audio_pad_id'),
    asrTextId: readInteger(prompt, 'asr_text_id'),
    eosIds: readIntegers(prompt, 'eos_ids'),
    maxNewTokens: readInteger(prompt, 'max_new_tokens'),
    convWindow: readInteger(audio, 'conv_window'),
    tokensPerWindow: readInteger(audio, 'tokens_per_window'),
  }
  if (config.prefixIds.length <= systemTurnIds) throw new Error('Qwen prompt config: prefix_ids has no system turn')
  return config
}

const fail = (name: string, expected: string): never => {
  throw new Error(`Qwen prompt config: ${name} is no ${expected}`)
}

const readRecord = (from: JsonRecord | undefined, name: string): JsonRecord =>
  recordOf(from?.[name]) ?? fail(name, 'object')

function readInteger(from: JsonRecord, name: string): number {
  const value = from[name]
  return Number.isInteger(value) ? (value as number) : fail(name, 'whole number')
}

function readIntegers(from: JsonRecord, name: string): number[] {
  const value = from[name]
  return Array.isArray(value) && value.every(Number.isInteger)
    ? (value as number[])
    : fail(name, 'list of whole numbers')
}

/**
 * How many tokens the encoder makes of so many frames. Three convolutions each halve what is left over in the last
 * window.
 */
export function predictAudioTokens(frames: number, { convWindow, tokensPerWindow }: QwenPromptConfig): number {
  return Math.floor(frames / convWindow) * tokensPerWindow + Math.ceil((frames % convWindow) / 8)
}
