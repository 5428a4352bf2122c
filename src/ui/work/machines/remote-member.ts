import type { HostRemote } from '#contract/desktop-channels/page-prompts.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** Of this window. Missing in a browser, and in a desktop that knows no other machines. */
export const getRemoteBridge = (): HostRemote | undefined => getHostBridge()?.remote

type Member<Name extends keyof HostRemote> = NonNullable<HostRemote[Name]>

/** For what a person has asked for: its absence is a failure like any other. */
export function remoteMember<Name extends keyof HostRemote>(name: Name): Member<Name> {
  const member = getRemoteBridge()?.[name]
  if (!member) throw new Error('Remote bridge unavailable')
  return member
}
