/*
 * Builds the answer to a permission request: an allowed call can carry changed input and
 * permissions, a denied one only a message.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'

/** What a held `PermissionRequest` hook prints. */
export function permissionDecision(
  behavior: 'allow' | 'deny',
  {
    updatedInput,
    updatedPermissions,
    message,
  }: { updatedInput?: unknown; updatedPermissions?: unknown[]; message?: string } = {},
) {
  // An empty `updatedPermissions` is left out, as its length of 0 spreads nothing.
  const details =
    behavior === 'allow' ? { updatedInput, ...(updatedPermissions?.length && { updatedPermissions }) } : { message }
  return {
    hookSpecificOutput: { hookEventName: 'PermissionRequest', decision: withoutUndefined({ behavior, ...details }) },
  }
}
