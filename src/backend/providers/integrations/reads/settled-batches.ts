import { completenessWarnings, type IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type { SettledItem, SettledResult } from '#common/providers/reads/settled-result.ts'
import type { ReadReport } from './read-report.ts'
import { failureWarning } from './read-warnings.ts'

export interface Keyed {
  /** The caller's own name for a target. Its answer or its warning has the same name. */
  key: string
}

export function assertUniqueKeys(what: string, targets: readonly Keyed[]): void {
  const seen = new Set<string>()
  for (const { key } of targets) {
    if (seen.has(key)) throw new TypeError(`${what} keys must be unique; duplicate '${key}'`)
    seen.add(key)
  }
}

/**
 * Takes the answered targets of a batch. Each of the others gets a warning with its key, so that it never counts as
 * missing.
 */
export function takeBatch<Target extends Keyed, Value>(
  report: ReadReport,
  targets: readonly Target[],
  result: SettledResult<SettledItem<Value>[] | undefined>,
  whenUnsupported: () => IntegrationWarning,
): { target: Target; value: Value | undefined }[] {
  const items = report.take(result)
  if (!items) {
    if (result && !result.error) report.fail(whenUnsupported())
    return []
  }
  const { providerId, domain, connectionId } = report.origin
  return targets.flatMap((target, index) => {
    const item = items[index] ?? {
      status: 'rejected',
      reason: new Error('The provider gave no answer for this target'),
    }
    if (item.status === 'fulfilled') return [{ target, value: item.value }]
    const metadata = item.failure && { completeness: 'partial' as const, failures: [item.failure] }
    const [scoped] = completenessWarnings(providerId, domain, connectionId, metadata).warnings
    report.fail({ ...(scoped ?? failureWarning(report.origin, item.reason)), targetKeys: [target.key] })
    return []
  })
}
