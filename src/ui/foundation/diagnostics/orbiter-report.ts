import type { LaunchFailureRecord } from '#common/records/launch-failure.ts'

/** The text that a person copies to tell why an Orbiter did not start. English, whoever reads it. */
export function formatOrbiterLaunchFailure(failure: LaunchFailureRecord): string {
  const { stage, step, reason, code, cause, platform, arch, appVersion, runtimeDigest, stderrTail } = failure
  return [
    'Orvane orbiter launch failure',
    `Stage: ${stage}`,
    step && `Step: ${step}`,
    reason && `Self-check: ${reason}`,
    `Code: ${code}`,
    cause && `Cause: ${cause}`,
    `Platform: ${platform} ${arch}`,
    `App version: ${appVersion}`,
    `Runtime: ${runtimeDigest ?? 'unknown'}`,
    stderrTail && `\nOrbiter log (last lines):\n${stderrTail}`,
  ]
    .filter((line) => line !== undefined && line !== '')
    .join('\n')
}
