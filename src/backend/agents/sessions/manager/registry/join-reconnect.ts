import type { ReconnectResult } from '#common/session/session-requests.ts'
import type { ManagerGround } from '../manager-ground.ts'

/** Runs what brings a session back to an agent. While one such run is under way, the next one joins it. */
export function joinReconnect(
  { operations }: Pick<ManagerGround, 'operations'>,
  id: string,
  reconnect: () => Promise<ReconnectResult>,
): Promise<ReconnectResult> {
  const pending = operations.pending(id, 'reconnect') as Promise<ReconnectResult> | undefined
  if (pending) return pending
  const started = reconnect()
  const release = operations.track(id, 'reconnect', started)
  return started.finally(release)
}
