/** What a question takes that asks for a number. */
export type NumberKind = 'number' | 'integer'

/** The smallest and the largest number that a question takes. */
export interface NumberLimits {
  minimum?: number
  maximum?: number
}

const patterns: Readonly<Record<NumberKind, RegExp>> = {
  number: /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i,
  integer: /^[+-]?\d+$/,
}

/** Undefined when the words are no such number. */
export function readNumberAnswer(
  kind: NumberKind,
  { minimum = -Infinity, maximum = Infinity }: NumberLimits,
  answer: string,
): number | undefined {
  const text = answer.trim()
  const value = Number(text)
  const isExact = kind === 'integer' ? Number.isSafeInteger(value) : Number.isFinite(value)
  return patterns[kind].test(text) && isExact && value >= minimum && value <= maximum ? value : undefined
}
