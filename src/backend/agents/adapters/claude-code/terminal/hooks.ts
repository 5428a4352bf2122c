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

/**
 * On Windows the program runs Orvane's commands in Git Bash and, where that is missing, in PowerShell, which takes what
 * begins with a quote for a text. Both take a word that is quoted from its drive on.
 */
export const commandForBothShells = (command: string) => command.replace(/^"(\w:\/)/, '$1"')

/** The hooks of one launch. The program runs them beside the person's own. */
export function nativeHooks({ relay }: RelayLaunch): RelayAdditions {
  const group = (event: string, limit = {}) => [
    { hooks: [{ type: 'command', command: commandForBothShells(relay.command(event)), ...limit }] },
  ]
  const hooks = Object.fromEntries(reportedEvents.map((event) => [event, group(event)]))
  return {
    settings: {
      hooks: { ...hooks, PermissionRequest: group('PermissionRequest', { timeout: relay.heldTimeoutSeconds }) },
    },
  }
}
