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
  await context.operations.whenSettled(id, ['stop'])
  assertMayStart(context, id)
  return joinReconnect(context, id, () => launchResumed(context, id, overrides, options))
}

/** Whatever brings a session back to an agent goes through here: while one such run is under way, the next one joins it. */
export function joinReconnect(
  { operations }: ManagerContext,
  id: string,
  reconnect: () => Promise<ReconnectResult>,
): Promise<ReconnectResult> {
  const pending = operations.pending(id, 'reconnect') as Promise<ReconnectResult> | undefined
  if (pending) return pending
  const started = reconnect()
  const release = operations.track(id, 'reconnect', started)
  return started.finally(release)
}
