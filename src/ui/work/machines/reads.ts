import { queryOptions, useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { FoundMachine } from '#common/remote/remote-bridge.ts'
import type { ConnectionRole } from '#common/server/access.ts'
import { contentHashKey } from '#common/text/content-hash.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { remoteQueryKeys } from './remote-keys.ts'
import { getRemoteBridge, remoteMember } from './remote-member.ts'

const targetsFreshMs = 5_000
const liveStatusIntervalMs = 10_000

/** The machines that could be added: hosts of the person's SSH configuration, or WSL distributions. */
export const useRemoteTargets = (kind: FoundMachine['type'] | undefined) =>
  useQuery({
    queryKey: remoteQueryKeys.targets(kind ?? ''),
    queryFn: async () => (kind && (await remoteMember('listTargets')(kind))) ?? [],
    enabled: kind !== undefined && getRemoteBridge()?.listTargets !== undefined,
    staleTime: targetsFreshMs,
  })

export function useSavedConnections(enabled = true) {
  const isEnabled = enabled && getRemoteBridge()?.getSaved !== undefined
  useFollowedConnections(isEnabled)
  return useQuery({
    queryKey: remoteQueryKeys.saved(),
    queryFn: async () => (await remoteMember('getSaved')()) ?? [],
    enabled: isEnabled,
  })
}

/** The machines to which this window can switch. Windows of another machine get only this short list. */
export function useSwitchTargets(enabled = true) {
  const isEnabled = enabled && getRemoteBridge()?.listSwitchTargets !== undefined
  useFollowedConnections(isEnabled)
  return useQuery({
    queryKey: remoteQueryKeys.switchTargets(),
    queryFn: async () => (await remoteMember('listSwitchTargets')()) ?? [],
    enabled: isEnabled,
    staleTime: 0,
  })
}

let followers = 0
let stopFollowing: (() => void) | undefined

/** Follows the connections' states, with one subscription for the whole page. */
function useFollowedConnections(isEnabled: boolean): void {
  const queryClient = useQueryClient()
  useEffect(() => {
    if (!isEnabled) return
    followers += 1
    stopFollowing ??= getRemoteBridge()?.onSavedChanged?.(() => void refreshConnections(queryClient))
    return () => {
      followers -= 1
      if (followers > 0) return
      stopFollowing?.()
      stopFollowing = undefined
    }
  }, [isEnabled, queryClient])
}

export const refreshConnections = (queryClient: QueryClient): Promise<unknown> =>
  Promise.all([
    queryClient.invalidateQueries({ queryKey: remoteQueryKeys.saved() }),
    queryClient.invalidateQueries({ queryKey: remoteQueryKeys.switchTargets() }),
    // The list of found machines leaves out the saved ones, so it changes with them.
    queryClient.invalidateQueries({ predicate: ({ queryKey }) => remoteQueryKeys.targets.match(queryKey) }),
  ])

const tagSalt = crypto.randomUUID()

/**
 * The password as part of a query key. Keys stay in the cache and its log, so they hold a salted hash: enough to tell
 * that it changed.
 */
const passwordParts = (password: string | undefined) =>
  password ? ['pw', contentHashKey(tagSalt + password).version] : ['no-pw', null]

type HostQuestion = 'previewAuthorizedKeysCleanup' | 'probeDaemonUsage'

/** Makes a query that may need the host's password. Its answer isn't cached; a new `nonce` asks again. */
const createHostQuestion =
  <Answer>(
    member: HostQuestion,
    keyOf: (connectionId: string) => readonly unknown[],
    ask: (config: ConnectionConfig, password: string | undefined) => Promise<Answer>,
  ) =>
  (config: ConnectionConfig | undefined, enabled: boolean, password: string | undefined, nonce = 0) =>
    useQuery({
      queryKey: [...keyOf(config?.id ?? ''), ...passwordParts(password), nonce],
      queryFn: () => ask(config!, password),
      enabled: enabled && config !== undefined && getRemoteBridge()?.[member] !== undefined,
      staleTime: 0,
      gcTime: 0,
      // Hosts lock out a user after several wrong passwords, so the same one isn't tried again by itself.
      refetchOnWindowFocus: false,
    })

/** Whether the host's `authorized_keys` can be cleaned up. */
export const useAuthorizedKeysCleanupPreview = createHostQuestion(
  'previewAuthorizedKeysCleanup',
  remoteQueryKeys.authKeysPreview,
  (...question) => remoteMember('previewAuthorizedKeysCleanup')(...question),
)

/** What runs on the host's server, and who uses it. */
export const useDaemonUsageProbe = createHostQuestion('probeDaemonUsage', remoteQueryKeys.daemonUsage, (...question) =>
  remoteMember('probeDaemonUsage')(...question),
)

/** The live status of a host to which some window of this desktop is connected; null for any other host. */
export const useHostLiveStatus = (connectionId: string | undefined, enabled: boolean) =>
  useQuery({
    queryKey: remoteQueryKeys.hostLiveStatus(connectionId ?? ''),
    queryFn: async () => (connectionId && (await getRemoteBridge()?.hostLiveStatus?.(connectionId))) || null,
    // The page of another machine must not read about the hosts of this one.
    enabled: enabled && connectionId !== undefined && getHostBridge()?.bindingKind === 'local' && hasRemoteBridge(),
    staleTime: 0,
    refetchInterval: liveStatusIntervalMs,
  })

const hasRemoteBridge = () => getRemoteBridge() !== undefined

/** The OpenSSH programs that this computer has. Read each time, because the person may install them meanwhile. */
export const useSshToolchain = (enabled: boolean) =>
  useQuery({
    queryKey: remoteQueryKeys.toolchain(),
    queryFn: () => remoteMember('detectSshToolchain')(),
    enabled: enabled && getRemoteBridge()?.detectSshToolchain !== undefined,
    staleTime: 0,
    refetchOnMount: 'always',
  })

export const useLocalSshKeys = (enabled: boolean) =>
  useQuery({
    queryKey: remoteQueryKeys.localKeys(),
    queryFn: () => remoteMember('listLocalSshKeys')(),
    enabled: enabled && getRemoteBridge()?.listLocalSshKeys !== undefined,
    staleTime: 0,
    refetchOnMount: 'always',
  })

/**
 * What this page may ask of its back end: everything as `owner`, or less as `client`. Undefined until that is known; a
 * page that can't find out is a `client`.
 */
export function useConnectionRole({ enabled = true } = {}): ConnectionRole | undefined {
  const { app } = useBackendClient()
  const { data, error } = useQuery({
    ...queryOptions({ queryKey: queryKeys.connectionRole(), queryFn: () => app.getConnectionRole() }),
    enabled,
    staleTime: Infinity,
    refetchOnWindowFocus: false,
  })
  if (data) return data
  if (!error) return undefined
  return isMethodNotOffered(error) ? 'owner' : 'client'
}
