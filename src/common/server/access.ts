import type { RequestName } from '#contract/requests/calls.ts'

/**
 * Who is at the other end of a connection: `owner` is whoever works at this machine or opened the address that the
 * server printed there, `client` a paired device.
 */
export type ConnectionRole = 'owner' | 'client'

/** What a paired device may not do: sign the owner's agents in, hand in account tokens, share tasks, change hooks. */
const ownerMethods: ReadonlySet<RequestName> = new Set<RequestName>([
  'agent.authenticateAdapter',
  'agent.cancelAdapterAuthentication',
  'agent.cancelAdapterSignIn',
  'agent.cancelCopilotDeviceAuth',
  'agent.clearAdapterAuth',
  'agent.completeAuthCallback',
  'agent.confirmAdapterTerminalAuth',
  'agent.getAdapterAuthFormValues',
  'agent.pushAdapterAuthCache',
  'agent.startAdapterAuthentication',
  'agent.startAdapterSignIn',
  'agent.startCopilotDeviceAuth',
  'agent.submitAdapterSignInCode',
  'agent.waitAdapterAuthentication',
  'app.clearInMemoryAuth',
  'app.createTaskShare',
  'app.getTaskShareOptions',
  'app.listTaskShares',
  'app.repairHooks',
  'app.revokeTaskShare',
  'app.setAccessToken',
])

/** Whether a connection of this role may make the request. A role that nobody knows may make none. */
export function mayCall(role: string, request: RequestName): boolean {
  return role === 'owner' || (role === 'client' && !ownerMethods.has(request))
}
