import type { TunnelState, TunnelStatus } from '#common/remote-access/tunnel.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { SleepInhibitor } from './sleep-inhibitor.ts'

export interface KeepAwakeOptions {
  events: BackendEventEmitter
  listSessions: () => readonly SessionRecord[]
  getTunnelState: () => TunnelState
  inhibitor: Pick<SleepInhibitor, 'acquire' | 'release' | 'dispose'>
  isEnabled: () => boolean
}

/** States of the tunnel in which devices may call. `waiting` isn't one, because it may last for days. */
const upStatuses: ReadonlySet<TunnelStatus> = new Set(['connecting', 'active', 'reconnecting'])

/** Whether an agent needs the machine awake. One that waits for the person doesn't. */
const isActive = ({ state, backgroundTasks, turnRetry }: SessionRecord) =>
  state === 'running' ||
  (state !== 'terminated' && state !== 'disconnected' && (turnRetry !== undefined || !!backgroundTasks?.length))

/** Keeps the machine from sleeping while agents work or paired devices may call. Answers a function that ends this. */
export function createKeepAwake({ events, listSessions, getTunnelState, inhibitor, isEnabled }: KeepAwakeOptions) {
  let active = new Set<string>()

  function apply() {
    if ((active.size > 0 || upStatuses.has(getTunnelState().status)) && isEnabled()) inhibitor.acquire()
    else inhibitor.release()
  }

  function rebuild(sessions: readonly SessionRecord[]) {
    active = new Set(sessions.filter(isActive).map(({ id }) => id))
    apply()
  }

  const stopListening = listen(events, {
    'state-changed'(session) {
      if (isActive(session)) active.add(session.id)
      else active.delete(session.id)
      apply()
    },
    'sessions-changed': rebuild,
    'tunnel-state-changed': apply,
    'settings-changed': apply,
  })
  rebuild(listSessions())

  return () => {
    stopListening()
    inhibitor.dispose()
  }
}
