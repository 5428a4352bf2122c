import type { ReadFailureKind } from '../read-health.ts'
import { classifyProviderWarning, type ProviderWarning, type ProviderWarningClass } from './provider-warnings.ts'

/** The gravest first. */
const classOrder: ProviderWarningClass[] = [
  'auth',
  'rateLimit',
  'unreachable',
  'unexpectedResponse',
  'transient',
  'other',
  'scopeDenied',
  'selectorMiss',
  'incomplete',
]

export function gravestClass(warnings: readonly ProviderWarning[]): ProviderWarningClass | undefined {
  const classes = new Set(warnings.map(classifyProviderWarning))
  return classOrder.find((candidate) => classes.has(candidate))
}

const failureKinds: Partial<Record<ProviderWarningClass, ReadFailureKind>> = {
  auth: 'auth',
  rateLimit: 'rate-limit',
  unreachable: 'unreachable',
  unexpectedResponse: 'unexpected-response',
  transient: 'unreachable',
  other: 'other',
}

/** The kind of failure that warnings stand for; undefined when they only say what was left out. */
export function failureKindOf(warnings: readonly ProviderWarning[]): ReadFailureKind | undefined {
  const gravest = gravestClass(warnings)
  return gravest && failureKinds[gravest]
}

/** The gravest first. */
const kindOrder: readonly ReadFailureKind[] = [
  'auth',
  'rate-limit',
  'unreachable',
  'unexpected-response',
  'other',
  'incomplete',
]

/** What to say of several failures of one provider. */
export const combineFailureKinds = (kinds: Iterable<ReadFailureKind | undefined>): ReadFailureKind | undefined => {
  const found = new Set(kinds)
  return kindOrder.find((kind) => found.has(kind))
}
