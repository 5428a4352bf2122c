import type { HostRemote } from '#contract/desktop-channels/page-prompts.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** The desktop's functions for other machines; undefined in a browser, and in a desktop without them. */
export const getRemoteBridge = (): HostRemote | undefined => getHostBridge()?.remote

type Member<Name extends keyof HostRemote> = NonNullable<HostRemote[Name]>

/**
 * A function of the desktop that the person's action needs. When the desktop lacks it, calling it fails like any other
 * request.
 */
export function remoteMember<Name extends keyof HostRemote>(name: Name): Member<Name> {
  const member = getRemoteBridge()?.[name]
  if (!member) throw new Error('Remote bridge unavailable')
  return member
}
