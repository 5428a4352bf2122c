import type { LaunchOverrides } from '#common/session/start-request.ts'

const maps = ['configOverrides', 'launchConfigOverrides', 'mcpServers'] as const

/** The overrides without their empty members; undefined when nothing is left. */
export function compactLaunchOverrides(overrides: LaunchOverrides | undefined): LaunchOverrides | undefined {
  const kept = Object.entries(overrides ?? {}).filter(([, value]) =>
    typeof value === 'object' ? Object.keys(value).length > 0 : Boolean(value),
  )
  return kept.length > 0 ? Object.fromEntries(kept) : undefined
}

/** The later set wins, option by option. */
export function mergeLaunchOverrides(
  base: LaunchOverrides | undefined,
  later: LaunchOverrides | undefined,
): LaunchOverrides | undefined {
  const merged: LaunchOverrides = { ...base, ...compactLaunchOverrides(later) }
  for (const map of maps) merged[map] = { ...base?.[map], ...later?.[map] } as never
  return compactLaunchOverrides(merged)
}
