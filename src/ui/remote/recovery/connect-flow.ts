import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { isGivenUp, isSshPromptFailure } from '../data/connect-failures.ts'

/** Why a window waits for the person to connect it. */
export type ConnectFlowState =
  | 'dangling'
  | 'unsaved'
  | 'update'
  | 'restart'
  | 'stopped'
  | 'new-window'
  | 'page-load'
  | 'launch'
  | 'launch-no-detail'
  | 'reconnect'

export interface ConnectFlowContext {
  saved: readonly ConnectionConfig[]
}

export function connectFlowState(
  { configId, cause, detail, name }: PendingReconnect,
  { saved }: ConnectFlowContext,
): ConnectFlowState {
  // The person removed the host since; without its name there is nothing left to call it by.
  if (!saved.some(({ id }) => id === configId)) return name ? 'unsaved' : 'dangling'
  if (cause === 'launch') return detail?.trim() ? 'launch' : 'launch-no-detail'
  return cause ?? 'reconnect'
}

export interface ConnectFlowInputs {
  targetResolved: boolean
  /** The person is asked for a password. */
  passwordOpen: boolean
  cancelledHere: boolean
  latestFailure: string | undefined
  detail: string | undefined
  state: ConnectFlowState
}

/** Whether the host's settings may be what is wrong, so that the way there is offered. */
export function connectFlowGate(inputs: ConnectFlowInputs): boolean {
  const { targetResolved, passwordOpen, cancelledHere, latestFailure, detail, state } = inputs
  if (!targetResolved || passwordOpen || cancelledHere) return false
  if (latestFailure?.trim()) return !isGivenUp(latestFailure)
  const hasDetail = !!detail?.trim()
  if (hasDetail && (isGivenUp(detail) || isSshPromptFailure(detail!) || /stopped on purpose/.test(detail!)))
    return false
  if (state === 'reconnect') return hasDetail
  return state === 'launch' || state === 'page-load'
}
