import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { FirstPrompt } from '../start/first-prompt.ts'
import type { ManagerContext } from '../manager-context.ts'
import { assertMayStart } from '../ownership.ts'
import { launchResumed } from '../start/resume-launch.ts'

export interface ReconnectOptions {
  /** A prompt asks for it, not a person. */
  lazyStart?: boolean
  fromAuthRecovery?: boolean
  /** Begins a new conversation. */
  startFresh?: boolean
  catchUp?: { fetchIntent: unknown }
  carryLimitContinue?: boolean
  firstPrompt?: FirstPrompt
}

export interface ReconnectResult {
  sessionId: string
  firstPromptDelivered?: boolean
}

/** Every reconnect is asked for here. One that is under way is shared. */
export async function requestReconnect(
  context: ManagerContext,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  const { operations } = context
  assertMayStart(context, id)
  const pending = operations.pending(id, 'reconnect') ?? operations.pending(id, 'reconnect-request')
  if (pending) return pending as Promise<ReconnectResult>
  const request = operations.gate.run(id, 'reconnect', () => reconnectNow(context, id, overrides, options))
  const release = operations.track(id, 'reconnect-request', request)
  return request.finally(release)
}

/** The reconnect itself, for callers that hold the session's gate. */
export async function reconnectNow(
  context: ManagerContext,
  id: string,
  overrides?: LaunchOverrides,
  options: ReconnectOptions = {},
): Promise<ReconnectResult> {
  const { operations } = context
  await operations.whenSettled(id, ['stop'])
  assertMayStart(context, id)
  const reconnect = launchResumed(context, id, overrides, options)
  const release = operations.track(id, 'reconnect', reconnect)
  return reconnect.finally(release)
}
