/*
 * Pairs findings with a status for each kind of check, so an empty list differs from a check that
 * didn't run, and merges overlapping findings.
 */
import type { Finding } from '../conflicts/conflict.ts'
import type { DetectionScope } from './detection-scope.ts'

export type CheckStatus =
  | 'ran'
  | 'skipped-no-parser'
  | 'skipped-no-refs'
  | 'skipped-no-validator'
  | 'partial-unsupported-language'
  | 'errored'
  /** The validator declined. */
  | 'not-run'

export interface DetectionResult {
  findings: Finding[]
  checks: Record<'referenceIntegrity' | 'structural' | 'validator', CheckStatus>
  scope?: Pick<DetectionScope, 'inScope' | 'readable' | 'truncated' | 'incomingDiscovered'>
}

/** What was found by several checks is told once, and the worst first. */
export function mergeFindings(findings: readonly Finding[]): Finding[] {
  const keyOf = ({ category, location: { file, line, symbol }, message }: Finding) =>
    JSON.stringify([category, file, symbol ?? line, message])
  // A Map keeps the last value for a key, so the reversal lets the earliest finding win.
  const byKey = new Map(findings.toReversed().map((finding) => [keyOf(finding), finding]))
  // By the alphabet, 'error' comes before 'warning'.
  return [...byKey.values()].toSorted(
    (a, b) =>
      a.severity.localeCompare(b.severity) ||
      a.location.file.localeCompare(b.location.file) ||
      a.location.line - b.location.line,
  )
}
