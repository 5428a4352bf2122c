import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { DiscardOutcome } from './stage-runtime.ts'

export type CheckFailureReason =
  | 'index-invalid'
  | 'binary-missing'
  | 'disk-full'
  | 'staging-failed'
  /** The root lies on a file system that runs no programs. */
  | 'not-executable'
  /** Something on this machine keeps the program from running. */
  | 'blocked'
  | 'timed-out'
  | 'probe-failed'

export interface CheckFailure {
  ok: false
  reason: CheckFailureReason
  detail: string
}

export type CheckResult = { ok: true } | CheckFailure
export type RootCheckResult = { ok: true; root: string } | CheckFailure

/**
 * Failures for which a new copy of the files may help: the first one may be damaged, or some program of this machine
 * may have taken it away.
 */
const repairable = new Set<CheckFailureReason>(['binary-missing', 'blocked', 'probe-failed', 'staging-failed'])

export interface RepairLoopOptions {
  configuredRoot: string
  alternativeRoots: readonly string[]
  digest: string
  attempt: (root: string) => Promise<CheckResult>
  /** Discards the present copy; undefined when there was none. */
  discard: (root: string, digest: string) => Promise<DiscardOutcome | undefined>
  /** Creates an alternative root. Fails when that can't be trusted. */
  prepare: (root: string) => Promise<void>
  logger: ScopedLogger
}

/**
 * Finds a root in which the runtime works: the configured one, if need be with a fresh copy, or else an alternative.
 */
export async function findWorkingRoot(options: RepairLoopOptions): Promise<RootCheckResult> {
  const { configuredRoot, alternativeRoots, attempt, logger } = options
  const first = await attempt(configuredRoot)
  if (first.ok) return { ok: true, root: configuredRoot }
  logger.warn('orbiter: runtime self-check failed; trying to repair', { root: configuredRoot, ...reasonOf(first) })

  const repaired = repairable.has(first.reason) ? await stageAgain(options) : undefined
  if (repaired?.ok) return { ok: true, root: configuredRoot }
  let failure = repaired ?? first
  if (failure.reason !== 'not-executable') return failure

  for (const root of alternativeRoots) {
    try {
      await options.prepare(root)
    } catch (err) {
      logger.warn('orbiter: refused an alternative runtime root', { root, detail: (err as Error).message })
      continue
    }
    const result = await attempt(root)
    if (result.ok) {
      logger.warn(
        'orbiter: the runtime root refuses to run programs; new orbiters stage their runtime in an alternative root',
        { configuredRoot, root },
      )
      return { ok: true, root }
    }
    logger.warn('orbiter: an alternative runtime root did not work', { root, ...reasonOf(result) })
    failure = result
  }
  return failure
}

/** Makes a fresh copy and checks it; undefined when the old one had to stay as it is. */
async function stageAgain(options: RepairLoopOptions): Promise<CheckResult | undefined> {
  const { configuredRoot: root, digest, logger } = options
  try {
    if ((await options.discard(root, digest)) === 'kept') {
      logger.warn('orbiter: kept the staged runtime copy, which a lease may hold', { root, digest })
      return undefined
    }
  } catch (err) {
    logger.warn('orbiter: could not discard the staged runtime copy', { root, detail: (err as Error).message })
    return undefined
  }
  const result = await options.attempt(root)
  if (result.ok) logger.info('orbiter: runtime repaired by staging it again', { root, digest })
  else logger.warn('orbiter: staging the runtime again did not repair it', { root, ...reasonOf(result) })
  return result
}

const reasonOf = ({ reason, detail }: CheckFailure) => ({ reason, detail })
