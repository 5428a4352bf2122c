import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { isRecord } from '#common/json/read.ts'
import { isPositiveInteger } from '#common/json/checks.ts'

/**
 * Checks a text before it is written to the ledger. The ledger decides how a conversation resumes, so callers' mistakes
 * must end here.
 */

export function requireText(value: unknown, name: string): asserts value is string {
  if (typeof value !== 'string' || value === '') throw new TypeError(`${name} must be a non-empty text`)
}

export function requireTexts(values: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(values)) requireText(value, name)
}

export function requireSeq(seq: number): void {
  if (!isPositiveInteger(seq)) throw new TypeError('seq must be a positive safe integer')
}

export function requireIdentity(value: unknown, name: string): asserts value is ProcessIdentity {
  if (!isRecord(value) || !isPositiveInteger(value.pid) || typeof value.startIdentity !== 'string') {
    throw new TypeError(`${name} must be a process identity`)
  }
}
