import type { RelayAdditions, RelayLaunch } from '#backend/agents/adapters/members/hooks.ts'

const reportedEvents = [
  'SessionStart',
  'UserPromptSubmit',
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'PermissionDenied',
  'SubagentStart',
  'SubagentStop',
  'TeammateIdle',
  'Stop',
  'StopFailure',
  'SessionEnd',
]

/** The program runs these beside the person's own hooks. */
export function nativeHooks({ relay }: RelayLaunch): RelayAdditions {
  const group = (event: string, limit = {}) => [
    { hooks: [{ type: 'command', command: relay.command(event), ...limit }] },
  ]
  const hooks = Object.fromEntries(reportedEvents.map((event) => [event, group(event)]))
  return {
    settings: {
      hooks: { ...hooks, PermissionRequest: group('PermissionRequest', { timeout: relay.heldTimeoutSeconds }) },
    },
  }
}
