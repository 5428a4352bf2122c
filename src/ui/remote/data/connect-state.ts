/*
 * Boils the page's own connect requests and the progress told by the desktop down to one state for
 * the window: idle, connecting or error. The hook reads the requests from the mutation cache and
 * hands them, with the progress, to a pure function that ranks them. A pending request comes
 * first, then the latest request if it failed with something worth telling, then the desktop's
 * progress.
 */
import { useMutationState } from '@tanstack/react-query'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ConnectRequest } from './actions.ts'
import { describeConnectFailure, isGivenUp } from './connect-failures.ts'
import { connectHereKey } from '#ui/work/machines/remote-keys.ts'
import { useConnectProgress, type ConnectProgressRecord } from './window-values.ts'

/** One of the page's own requests to connect this window. */
export interface ConnectRequestRecord {
  status: 'idle' | 'pending' | 'success' | 'error'
  config: ConnectionConfig | null
  /** In milliseconds. */
  submittedAt: number
  error: unknown
}

export type WindowConnectState =
  | { state: 'idle' }
  | {
      state: 'connecting'
      config: ConnectionConfig | null
      configId: string | null
      progress: StageProgress | null
      /** This page began the connect. */
      initiatedHere: boolean
      forThisWindow: boolean
    }
  | { state: 'error'; headline: string; detail: string | undefined; config: ConnectionConfig; at: number }

/** What the page says of connects: its own requests come first, then what the desktop does. */
export function deriveWindowConnectState(
  requests: readonly ConnectRequestRecord[],
  progress: ConnectProgressRecord | null,
  t: Translator,
): WindowConnectState {
  // Looked for before the latest is taken, so a request still under way hides a failure that was
  // submitted after it.
  const pending = requests.find(({ status }) => status === 'pending')
  if (pending) {
    return {
      state: 'connecting',
      config: pending.config,
      configId: pending.config?.id ?? null,
      progress: progress?.ownWindow ? progress.progress : null,
      initiatedHere: true,
      forThisWindow: true,
    }
  }
  // Only a strictly later time keeps the one found so far, so a tie goes to the one further back:
  // a failure and then a success, both at 1, give the success.
  const latest = requests.reduce<ConnectRequestRecord | undefined>(
    (found, request) => (found && found.submittedAt > request.submittedAt ? found : request),
    undefined,
  )
  // A failure that was given up falls through to the desktop's progress instead of ending in
  // `idle` at once.
  if (latest?.status === 'error' && latest.error && latest.config && !isGivenUp(latest.error))
    return describeError(latest.config, latest, t)
  if (!progress) return { state: 'idle' }
  return {
    state: 'connecting',
    config: null,
    configId: progress.configId || null,
    progress: progress.progress,
    initiatedHere: false,
    forThisWindow: progress.ownWindow,
  }
}

function describeError(
  config: ConnectionConfig,
  { error, submittedAt: at }: ConnectRequestRecord,
  t: Translator,
): WindowConnectState {
  return { state: 'error', ...describeConnectFailure(config, error, t), config, at }
}

export function useWindowConnectState(): WindowConnectState {
  const t = useTranslation()
  const requests = useMutationState({
    filters: { mutationKey: connectHereKey },
    select: ({ state }): ConnectRequestRecord => ({
      status: state.status,
      config: (state.variables as ConnectRequest | undefined)?.config ?? null,
      submittedAt: state.submittedAt,
      error: state.error,
    }),
  })
  // The hook is called on each render, whatever the requests are, as React needs a fixed order of
  // hooks.
  return deriveWindowConnectState(requests, useConnectProgress(), t)
}
