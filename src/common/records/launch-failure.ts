import { isRecord, textOf } from '#common/json/read.ts'

/** Troubles of the machine that explain a failed launch, and for which pages have advice. */
export const launchFailureCauses = ['disk-full', 'blocked', 'not-executable'] as const
export type LaunchFailureCause = (typeof launchFailureCauses)[number]

/** Why the process that hosts an agent did not start; kept with the session and shown in its diagnostics. */
export interface LaunchFailureRecord {
  stage: string
  code: string
  cause?: LaunchFailureCause
  step?: string
  reason?: string
  platform: string
  arch: string
  appVersion: string
  runtimeDigest?: string
  /** The end of what the process wrote to its error output, without secrets and home folders. */
  stderrTail?: string
}

export const maxStderrTailLength = 4096
const maxFieldLength = 256

const requiredFields = ['stage', 'code', 'platform', 'arch', 'appVersion'] as const
const optionalFields = ['step', 'reason', 'runtimeDigest'] as const

export function parseLaunchFailureRecord(value: unknown): LaunchFailureRecord | undefined {
  if (!isRecord(value)) return undefined
  const record: Partial<LaunchFailureRecord> = {}
  for (const field of requiredFields) {
    const text = value[field]
    if (typeof text !== 'string') return undefined
    record[field] = text.slice(0, maxFieldLength)
  }
  for (const field of optionalFields) {
    const text = textOf(value[field])
    if (text) record[field] = text.slice(0, maxFieldLength)
  }
  const cause = launchFailureCauses.find((known) => known === value.cause)
  if (cause) record.cause = cause
  const stderrTail = textOf(value.stderrTail)
  if (stderrTail) record.stderrTail = stderrTail.slice(-maxStderrTailLength)
  return record as LaunchFailureRecord
}
