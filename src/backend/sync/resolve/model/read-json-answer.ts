import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'

/** The one object in an answer, also when the model fenced it or wrote prose around it. */
export function readJsonAnswer(text: string): JsonRecord {
  const fenced = /```(?:json)?\s*\n([^]*?)\n\s*```/.exec(text)?.[1]
  const braced = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
  const values = [text, fenced ?? '', /^\s*\[/.test(text) ? '' : braced].map(parseJson)
  const value = values.find((candidate) => candidate !== undefined)
  if (!isRecord(value)) throw new Error('Model response must be a JSON object.')
  return value
}

export function readConfidence(value: unknown): number {
  if (typeof value === 'number' && value >= 0 && value <= 1) return value
  throw new Error('Field "confidence" must be a number from 0 to 1.')
}
