import { homedir } from 'node:os'
import type { LaunchFailureCause, LaunchFailureRecord } from '#common/records/launch-failure.ts'
import { redactHomePaths } from '#backend/foundation/utilities/launch-output.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { OrbiterRejectedError, OrbiterSpawnError } from '../orbiter-link/errors.ts'
import { failureChain, isDiskFull } from '../runtimes/errors.ts'
// oxlint-disable-next-line no-restricted-imports -- no subpath leads to it
import packageJson from '../../../../package.json' with { type: 'json' }
import {
  OrbiterClosedBeforeWelcomeError,
  OrbiterExecError,
  OrbiterHostError,
  OrbiterLaunchPreparationError,
  type OrbiterHostErrorCode,
} from './errors.ts'
import { findLaunchContext } from './launch-context.ts'

export interface LaunchEnvironment {
  platform: NodeJS.Platform
  arch: string
  appVersion: string
  homeDirectory: string
}

export type LaunchStage = 'runtime' | 'orbiter-spawn' | 'child-spawn' | 'connect'

const hostStages: Partial<Record<OrbiterHostErrorCode, LaunchStage>> = {
  'orbiter-lease-missing': 'runtime',
  'startup-failed': 'orbiter-spawn',
  'spawn-failed': 'child-spawn',
  'spawn-unknown': 'child-spawn',
}

/** How far a failed launch came. */
export function stageOfLaunchFailure(failure: unknown): LaunchStage {
  if (failure instanceof OrbiterHostError) return hostStages[failure.code] ?? 'connect'
  if (failure instanceof OrbiterSpawnError) return 'child-spawn'
  const isConnecting = failure instanceof OrbiterRejectedError || failure instanceof OrbiterClosedBeforeWelcomeError
  return isConnecting ? 'connect' : 'runtime'
}

const preparationCauses: Record<string, LaunchFailureCause> = {
  'disk-full': 'disk-full',
  'not-executable': 'not-executable',
  blocked: 'blocked',
}

/** Errors with which a system refuses to run the Orbiter, and the causes on the machine that they stand for. */
const execCauses: Partial<Record<NodeJS.Platform, Record<string, LaunchFailureCause>>> = {
  linux: { EACCES: 'not-executable', EPERM: 'blocked' },
  darwin: { EACCES: 'not-executable', EPERM: 'blocked' },
  // Security software there hides the program, or refuses to open it.
  win32: { ENOENT: 'blocked', EACCES: 'blocked', EPERM: 'blocked', UNKNOWN: 'blocked' },
}

/** The cause on the machine that explains a failed launch, if it is one for which pages have advice. */
export function causeOfLaunchFailure(failure: unknown, platform: NodeJS.Platform): LaunchFailureCause | undefined {
  // By then the Orbiter runs, and what fails is the agent or another back end.
  if (failure instanceof OrbiterRejectedError || stageOfLaunchFailure(failure) === 'child-spawn') return undefined
  if (isDiskFull(failure)) return 'disk-full'
  for (const each of failureChain(failure)) {
    const cause =
      each instanceof OrbiterLaunchPreparationError
        ? preparationCauses[each.reason ?? '']
        : each instanceof OrbiterExecError && execCauses[platform]?.[codeOf(each.cause) ?? '']
    if (cause) return cause
  }
  // macOS kills a program whose signature it doesn't accept.
  return platform === 'darwin' && findLaunchContext(failure)?.exitSignal === 'SIGKILL' ? 'blocked' : undefined
}

/**
 * Describes a failed launch. The record is stored with the session, and goes to support when the person copies the
 * diagnostics.
 */
export function describeLaunchFailure(
  failure: unknown,
  environment: LaunchEnvironment = {
    platform: process.platform,
    arch: process.arch,
    appVersion: packageJson.version,
    homeDirectory: homedir(),
  },
): LaunchFailureRecord {
  const { platform, arch, appVersion, homeDirectory } = environment
  const cause = causeOfLaunchFailure(failure, platform)
  const preparation = failureChain(failure).find((each) => each instanceof OrbiterLaunchPreparationError)
  const { runtimeDigest, stderrTail = '' } = findLaunchContext(failure) ?? {}
  const tail = redactHomePaths(stderrTail, homeDirectory)
  return {
    stage: stageOfLaunchFailure(failure),
    code: codeOfLaunchFailure(failure),
    ...(cause && { cause }),
    ...(preparation && { step: preparation.step, ...(preparation.reason && { reason: preparation.reason }) }),
    platform,
    arch,
    appVersion,
    ...(runtimeDigest && { runtimeDigest }),
    ...(tail && { stderrTail: tail }),
  }
}

/** The failure's own code, or else that of an error that it wraps, or else its kind. */
function codeOfLaunchFailure(failure: unknown): string {
  if (failure instanceof OrbiterRejectedError) return `rejected-${failure.reason}`
  const code = failureChain(failure).map(codeOf).find(Boolean)
  return code ?? (failure instanceof Error ? failure.name : 'unknown')
}
