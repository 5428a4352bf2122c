import { isOptional, isPositiveInteger, isTextOrNull } from '#common/json/checks.ts'
import { isRecord, parseJson } from '#common/json/read.ts'

/**
 * What our askpass program and the back end that started ssh say to each other: one line of JSON each. The program finds
 * the back end through the file `askpassSessionFile` in the folder that this variable names.
 */
export const askpassSessionVariable = 'ORVANE_ASKPASS_SESSION'
export const askpassSessionFile = 'session.json'

export interface AskpassSessionAddress {
  /** The address of the back end's socket. */
  address: string
  token: string
}

/** One question of ssh. */
export interface AskpassRequest {
  token: unknown
  prompt: string
  /** What ssh says of its question: `confirm`, `none`, or nothing. */
  hint?: string
  /** The process id of the ssh client that asks. */
  spawn?: number
}

export type AskpassReply =
  | { text: string }
  /** The question is declined. With `stop`, the client ends, too, instead of sending an empty answer to the server. */
  | { stop: boolean }

const maxPromptBytes = 16_384
const maxHintBytes = 64
/** The size of a whole message; JSON may write six characters for one. */
export const maxAskpassMessageBytes = 6 * maxPromptBytes + 1024

export function encodeAskpassRequest({ token, prompt, hint, spawn }: AskpassRequest): string {
  return JSON.stringify({ v: 1, token, prompt, hint, spawn })
}

/** The request in a message; undefined for what is none of this version. */
export function parseAskpassRequest(bytes: Uint8Array): AskpassRequest | undefined {
  const message = parseJson(new TextDecoder().decode(bytes))
  if (!isRecord(message) || message.v !== 1) return undefined
  const { token, prompt, hint, spawn } = message
  if (typeof prompt !== 'string' || byteLength(prompt) > maxPromptBytes) return undefined
  if (!isOptional(hint, isTextOrNull) || byteLength((hint as string | null | undefined) ?? '') > maxHintBytes)
    return undefined
  return {
    token,
    prompt,
    ...(typeof hint === 'string' && { hint }),
    ...(isPositiveInteger(spawn) && { spawn }),
  }
}

const byteLength = (text: string) => new TextEncoder().encode(text).length
