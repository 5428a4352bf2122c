import type { Finding } from '../conflicts/conflict.ts'

/** Sets the findings apart that a side had before the merge, as often as it had them. */
export function subtractBaseline(
  findings: readonly Finding[],
  baselines: readonly (readonly Finding[])[],
  keyOf: (finding: Finding) => string,
): { kept: Finding[]; preExisting: Finding[] } {
  const allowance = new Map<string, number>()
  for (const baseline of baselines)
    for (const [key, { length }] of Map.groupBy(baseline, keyOf))
      allowance.set(key, Math.max(allowance.get(key) ?? 0, length))
  const kept: Finding[] = []
  const preExisting: Finding[] = []
  for (const finding of findings.toSorted((a, b) => a.location.line - b.location.line)) {
    const left = allowance.get(keyOf(finding)) ?? 0
    if (left > 0) allowance.set(keyOf(finding), left - 1)
    ;(left > 0 ? preExisting : kept).push(finding)
  }
  return { kept, preExisting }
}
