/*
 * Wraps calls to the desktop's remote bridge in mutations that save, remove, test and connect to
 * hosts, and that update or stop their servers. Those that change the saved connections refresh
 * them on success. Connecting and server actions carry shared mutation keys, by which a running
 * one can be found from elsewhere on the page. Some hooks tell of a failure in a toast; the others
 * leave it in the mutation for the caller to show.
 */
import { useMutation, useMutationState, useQueryClient } from '@tanstack/react-query'
import type { ConnectionConfig, ConnectionDisplayPatch } from '#common/remote/connection-config.ts'
import type { ConnectionCredentials, ConnectPromptOptions, RemovalOptions } from '#common/remote/remote-bridge.ts'
import type { ServerActionKind } from '#common/remote/window-connection-state.ts'
import { decodeErrorText } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { showToast, toast } from '#ui/components/toasts/toast.tsx'
import { outcomeMs } from '#ui/foundation/cache/query-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { cleanupReportToast } from './cleanup-report-toast.ts'
import { refreshConnections } from '#ui/work/machines/reads.ts'
import { connectHereKey, connectWindowKey, serverActionKey } from '#ui/work/machines/remote-keys.ts'
import { getRemoteBridge, remoteMember } from '#ui/work/machines/remote-member.ts'
import { useWindowConnectionState } from './window-values.ts'

/** Marks the host that this window shows. */
export function useSetOwnDisplay() {
  const t = useTranslation()
  return useMutation({
    // The bridge is looked up when the mutation runs, so rendering the hook doesn't touch it.
    mutationFn: async (display: ConnectionDisplayPatch) => remoteMember('setOwnDisplay')(display),
    onError: (err) => toast.error({ title: t('remote.hostWindow.setOwnDisplayFailed'), cause: err }),
  })
}

/**
 * With `notifyOnError` false the failure is only in the mutation, and the caller has to show it.
 */
export function useSaveConnection({ notifyOnError = true } = {}) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: async (config: ConnectionConfig) => remoteMember('save')(config),
    // The mutation waits for what is returned here, so it stays pending until the refresh is
    // through.
    onSuccess: () => refreshConnections(queryClient),
    onError(err) {
      if (notifyOnError) toast.error({ title: t('remote.host.saveFailed'), cause: err })
    },
  })
}

/** Fails without a word of its own. */
export function useSaveConnectionWithHostKey() {
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: async (input: { config: ConnectionConfig; hostKeys: string }) => remoteMember('saveWithHostKey')(input),
    onSuccess: () => refreshConnections(queryClient),
  })
}

/**
 * Shows no toast, whether it succeeds or fails.
 */
export function useRemoveConnection() {
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: async (id: string) => remoteMember('remove')(id),
    onSuccess: () => refreshConnections(queryClient),
  })
}

/** Removes a connection, tidies its host up, and tells what became of that. */
export function useRemoveConnectionWithCleanup() {
  const t = useTranslation()
  const queryClient = useQueryClient()
  return useMutation({
    mutationFn: async ({ config, options, password }: RemovalRequest) =>
      remoteMember('removeWithCleanup')(config.id, options, password),
    // A resolved call doesn't mean that the connection is gone: `isRemoved` tells. The refresh
    // comes before that check, so the list is read again in both cases, and before any toast
    // appears.
    async onSuccess(report, { config }) {
      await refreshConnections(queryClient)
      // Its dialog stays, and says why.
      if (!report.isRemoved) return
      // `variant` chooses the kind of toast, and the rest is its content.
      const { variant, ...shown } = cleanupReportToast(config, report, t)
      showToast(variant, shown)
    },
  })
}

interface RemovalRequest {
  config: ConnectionConfig
  options: RemovalOptions
  password?: string | undefined
}

export const useTestSshConnection = () =>
  useMutation({
    // The result is neither stored nor announced here; the caller takes it from the mutation.
    mutationFn: async ({ config, credentials }: { config: ConnectionConfig; credentials?: ConnectionCredentials }) =>
      remoteMember('testSshConnection')(config, credentials),
  })

/** Lets connections go on without a key file that was deleted. */
export function usePruneStaleIdentities() {
  const queryClient = useQueryClient()
  return useMutation({
    // No bridge, a bridge without this member and an empty answer all end as an empty list, for
    // which the connections aren't refreshed.
    mutationFn: async () => (await getRemoteBridge()?.pruneStaleIdentities?.()) ?? [],
    onSuccess: (pruned) => (pruned.length > 0 ? refreshConnections(queryClient) : undefined),
  })
}

export interface ConnectRequest {
  config: ConnectionConfig
  credentials?: ConnectionCredentials
  prompts?: ConnectPromptOptions
  /** What the window shows once it is connected, such as `#/dashboard`. */
  postConnectRoute?: string
}

/**
 * Shares its key with `useConnectSavedWindow`, so a look at pending mutations under that key finds
 * both ways to connect a window.
 */
export const useOpenTargetWindow = () =>
  useMutation({
    mutationKey: connectWindowKey,
    // Here `prompts` goes before `postConnectRoute`; `openTargetHere` takes the two the other way
    // round.
    mutationFn: async ({ config, credentials, prompts, postConnectRoute }: ConnectRequest) =>
      remoteMember('openTargetWindow')(config, credentials, prompts, postConnectRoute),
  })

export const useConnectSavedWindow = () =>
  useMutation({
    mutationKey: connectWindowKey,
    // Only the id is passed on, but the mutation's variables hold the whole `config`, as those of
    // `useOpenTargetWindow` do.
    mutationFn: async ({ config }: Pick<ConnectRequest, 'config'>) => remoteMember('connectSavedWindow')(config.id),
  })

/**
 * `gcTime` sets how long the outcome stays in the mutation cache once no component uses it any
 * more.
 */
export const useOpenTargetHere = () =>
  useMutation({
    mutationKey: connectHereKey,
    gcTime: outcomeMs,
    // The route comes before `prompts`, unlike in `openTargetWindow`. A rejection is decoded
    // before it reaches the caller.
    mutationFn: async ({ config, credentials, postConnectRoute, prompts }: ConnectRequest) =>
      remoteMember('openTargetHere')(config, credentials, postConnectRoute, prompts).catch(throwDesktopError),
  })

export const useConnectSavedHere = () =>
  useMutation({
    mutationKey: connectHereKey,
    gcTime: outcomeMs,
    mutationFn: async ({ config }: Pick<ConnectRequest, 'config'>) => remoteMember('connectSavedHere')(config.id),
  })

/** Only a text crosses from the desktop, which may carry a code. */
function throwDesktopError(err: unknown): never {
  // It throws on every path, so a `.catch` with it still rejects and leaves the type of the result
  // unchanged.
  throw decodeErrorText(errorMessage(err))
}

/**
 * A kind of action without a title of its own doesn't compile.
 */
const serverActionTitles = {
  update: 'remote.server.updateFailed',
  restart: 'remote.server.restartFailed',
  stop: 'remote.server.stopFailed',
} as const satisfies Record<ServerActionKind, string>

/** One of the things that are done to a host's server, whose failure the person is told. */
function useServerAction<Input extends { config: ConnectionConfig }>(
  kind: ServerActionKind,
  run: (input: Input) => Promise<unknown>,
) {
  const t = useTranslation()
  return useMutation({
    mutationKey: [...serverActionKey, kind],
    // The bridge's answer is dropped, so success carries no data.
    mutationFn: async (input: Input): Promise<void> => {
      // `run` has to return a promise for the catch to work. The callers pass async functions, so
      // even an error thrown while the bridge member is looked up arrives as a rejection and is
      // decoded.
      await run(input).catch(throwDesktopError)
    },
    // `config` comes from the input of the failed run, so the toast names the right host even if
    // the component has moved on to another.
    onError: (err, { config }) => toast.error(serverActionFailure(t, kind, config, err)),
  })
}

const serverActionFailure = (t: Translator, kind: ServerActionKind, { name }: ConnectionConfig, err: Error) => ({
  title: t(serverActionTitles[kind], { host: name }),
  cause: err,
})

export interface ServerUpdateRequest {
  config: ConnectionConfig
  /** Replace a server, too, that is as new, or newer. */
  replaceWithThisBuild?: boolean
}

/**
 * Without `replaceWithThisBuild` the options are left out altogether, not passed as false.
 */
export const useUpdateServer = () =>
  useServerAction('update', async ({ config, replaceWithThisBuild }: ServerUpdateRequest) =>
    replaceWithThisBuild
      ? remoteMember('updateServer')(config, { replaceWithThisBuild })
      : remoteMember('updateServer')(config),
  )

/** Stops the server of the host that this window shows. */
export const useStopOwnServer = () =>
  useServerAction('stop', async (_own: { config: ConnectionConfig }) => remoteMember('stopOwnServer')())

/** What is done to that host's server just now, by this page or by another window. */
export function useServerActionInFlight(connectionId: string | undefined): ServerActionKind | null {
  // A key matches by its beginning, so this finds the pending actions of every kind on this page,
  // whichever component started them.
  const own = useMutationState({
    filters: { mutationKey: serverActionKey, status: 'pending' },
    // The kind is read from the end of the key, so `useServerAction` has to keep it as the last
    // element.
    select: ({ options, state }) => ({
      kind: options.mutationKey?.at(-1) as ServerActionKind,
      id: (state.variables as { config: ConnectionConfig } | undefined)?.config.id,
    }),
  })
  const state = useWindowConnectionState()
  // Stands below the hooks, which must run on each render. Without it, an undefined id would equal
  // the missing id of a mutation without variables.
  if (connectionId === undefined) return null
  // The window's state speaks of one host only. For any other connection just this page's own
  // actions count.
  const others = state?.config?.id === connectionId ? state.serverAction?.kind : undefined
  // This page's own action wins. If 'update' is pending here and the window's state says
  // 'restart', the answer is 'update'; with nothing pending here it is 'restart', and with neither
  // it is null.
  return own.find(({ id }) => id === connectionId)?.kind ?? others ?? null
}
