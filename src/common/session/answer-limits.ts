/** What a question takes that asks for a number. */
export type NumberKind = 'number' | 'integer'

export interface AnswerLimits {
  /** The least number, or how many options have to be chosen. */
  minimum?: number
  maximum?: number
  /** The least length of a text, in characters. */
  minLength?: number
  maxLength?: number
  /**
   * A regular expression for the person to read. Nobody runs it: whoever wrote the question could make it take for ever.
   */
  pattern?: string
}

const patterns: Readonly<Record<NumberKind, RegExp>> = {
  number: /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i,
  integer: /^[+-]?\d+$/,
}

/** Undefined when the words are no such number. */
export function readNumberAnswer(
  kind: NumberKind,
  { minimum = -Infinity, maximum = Infinity }: AnswerLimits,
  answer: string,
): number | undefined {
  const text = answer.trim()
  const value = Number(text)
  const isExact = kind === 'integer' ? Number.isSafeInteger(value) : Number.isFinite(value)
  return patterns[kind].test(text) && isExact && value >= minimum && value <= maximum ? value : undefined
}

/** Whether words are as long, or chosen options as many, as the question takes. */
export function isWithinLimits(
  { minimum = 0, maximum = Infinity, minLength = 0, maxLength = Infinity }: AnswerLimits,
  answer: string | readonly string[],
): boolean {
  if (typeof answer !== 'string') return answer.length >= minimum && answer.length <= maximum
  const { length } = Array.from(answer)
  return length >= minLength && length <= maxLength
}
