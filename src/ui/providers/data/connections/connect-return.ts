import type { MutationMeta, QueryClient } from '@tanstack/react-query'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { pageAttention } from '#ui/foundation/page-attention.ts'
import { providersQuery } from '#ui/work/hosts/providers-query.ts'
import { providerMutationKey } from './mutation-key.ts'
import { recordProviderManualRefresh, refreshProviders } from './refresh.ts'

/** Set by the page to which a provider's sign-in leads, with the time. */
const returnedKey = 'orvane:providers:connect-returned'

/** `link`: a sign-in page said so. `focus`: the person is back in this window, and may have signed in somewhere. */
export type ReturnKind = 'link' | 'focus'

const returns = new ListenerSet<{ kind: ReturnKind; at: number }>()

const parseTime = (text: string | null): number | undefined => (text && /^\d+$/.test(text) ? Number(text) : undefined)

/** Hears when the person comes back from connecting a provider. `since` is when that was last taken care of. */
export function onConnectReturned(callback: (kind: ReturnKind) => void, since: number): () => void {
  const listening = new AbortController()
  const { signal } = listening
  const stop = returns.add(({ kind, at }) => {
    if (!signal.aborted && (kind === 'link' || at > since)) callback(kind)
  })
  const before = parseTime(localStorage.getItem(returnedKey))
  if (before !== undefined && before > since && before <= Date.now()) {
    queueMicrotask(() => !signal.aborted && callback('link'))
  }
  window.addEventListener(
    'storage',
    ({ key, newValue }) => {
      if (key === returnedKey && parseTime(newValue) !== undefined) callback('link')
    },
    { signal },
  )
  return () => {
    listening.abort()
    stop()
  }
}

/** The browser may still be handing over. */
const settleMs = 500

interface FocusRefreshOptions {
  /** In how many milliseconds to refresh; nothing when there is no reason to. */
  delayOf: (returnedAt: number) => number | undefined
  refresh: () => void
  attention?: typeof pageAttention
}

/** Refreshes when the person comes back to the window after having been elsewhere. */
export function scheduleFocusRefresh({ delayOf, refresh, attention = pageAttention }: FocusRefreshOptions): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let wasAttended = attention.isAttended()

  function ask(returnedAt: number): void {
    const delay = delayOf(returnedAt)
    if (delay === 0) refresh()
    else if (delay !== undefined) timer = setTimeout(() => ask(returnedAt), delay)
  }
  const stop = attention.subscribe(() => {
    const isAttended = attention.isAttended()
    if (isAttended === wasAttended) return
    wasAttended = isAttended
    clearTimeout(timer)
    if (!isAttended) return
    const returnedAt = Date.now()
    timer = setTimeout(() => {
      returns.call({ kind: 'focus', at: returnedAt })
      ask(returnedAt)
    }, settleMs)
  })
  return () => {
    stop()
    clearTimeout(timer)
  }
}

type Client = Pick<BackendClient, 'app' | 'provider'>

/** Lets the back end finish what was connected, and reads everything anew once. It never fails: the lists tell what does. */
export async function refreshProvidersAfterReturn(
  client: Client,
  queryClient: QueryClient,
  kind: ReturnKind,
): Promise<void> {
  recordProviderManualRefresh(client, queryClient)
  const run = <Answer>(mutationFn: () => Promise<Answer>, meta?: MutationMeta) =>
    queryClient
      .getMutationCache()
      .build(queryClient, { mutationKey: providerMutationKey, mutationFn, ...(meta && { meta }) })
      .execute(undefined)
  const refresh = (connectReturn?: ReturnKind, meta?: MutationMeta) =>
    run(() => refreshProviders(client, queryClient, connectReturn && { connectReturn }), meta)
  try {
    if (kind === 'link') return await refresh('link')
    const settled = await run(() => client.provider.resolveConnectReturn()).catch((err: unknown) => {
      if (isMethodNotOffered(err)) return undefined
      throw err
    })
    if (!settled) return await refresh('focus')
    const wasRead =
      settled.length === 0 ||
      (await queryClient.fetchQuery({ ...providersQuery(client), staleTime: 0, retry: false }).then(
        () => true,
        () => false,
      ))
    await refresh(undefined, wasRead ? { providersAreRead: true } : undefined)
  } catch {
    // Each list tells of its own failure on its next read.
  }
}
