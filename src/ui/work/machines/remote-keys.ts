import type { HostProfiles } from '#contract/desktop-channels/profiles.ts'
import { keyFamily as family } from '#ui/foundation/cache/key-family.ts'

/** The query keys for what the desktop knows of other machines. */
export const remoteQueryKeys = {
  targets: family<[kind: string]>('remote', 'targets'),
  saved: family('remote', 'saved'),
  switchTargets: family('remote', 'switchTargets'),
  authKeysPreview: family<[connectionId: string]>('remote', 'authKeysPreview'),
  daemonUsage: family<[connectionId: string]>('remote', 'daemonUsage'),
  hostLiveStatus: family<[connectionId: string]>('remote', 'hostLiveStatus'),
  profileChoices: family<
    [connectionIds: readonly string[], serverId: string | undefined, offered: readonly HostProfiles[]]
  >('remote', 'profileChoices'),
  toolchain: family('remote', 'toolchain'),
  localKeys: family('remote', 'localKeys'),
  hostKeys: family<[host: string, port: number | undefined, alias: string | undefined]>('remote', 'hostKeys'),
}

/** Mutation keys, by which other parts of the page find running mutations. */
export const connectWindowKey = ['remote', 'connect-window'] as const
export const connectHereKey = ['remote', 'connect-here'] as const
export const serverActionKey = ['remote', 'server-action'] as const
