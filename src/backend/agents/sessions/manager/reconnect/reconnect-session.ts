import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export interface ReconnectOptions {
  /** A prompt asks for it, not a person. */
  lazyStart?: boolean
  fromAuthRecovery?: boolean
  /** Begins a new conversation. */
  startFresh?: boolean
  catchUp?: { fetchIntent: unknown }
  carryLimitContinue?: boolean
  firstPrompt?: unknown
}

export interface ReconnectResult {
  sessionId: string
  firstPromptDelivered?: boolean
}

/** Every reconnect is asked for here. One that is under way is shared. */
export async function requestReconnect(
  _context: ManagerContext,
  _id: string,
  _overrides?: LaunchOverrides,
  _options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  return unfinished('requestReconnect')
}

/** The reconnect itself, for callers that hold the session's gate. */
export async function reconnectNow(
  _context: ManagerContext,
  _id: string,
  _overrides?: LaunchOverrides,
  _options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  return unfinished('reconnectNow')
}
