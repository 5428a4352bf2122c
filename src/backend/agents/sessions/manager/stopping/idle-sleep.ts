import { isResting } from '#common/session/state.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { idleSleepMs, type IdleSleep } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { isKeptAwake } from './keep-awake.ts'
import { stop } from './stop-session.ts'
import type { StoppingRoom } from './stopping-room.ts'
import { repeat } from './sweep.ts'

/** After how many milliseconds a session sleeps that nobody uses; null for never. */
export interface IdleTimeouts {
  task: number | null
  panel: number | null
}

export interface IdleSession {
  sessionId: string
  kind: keyof IdleTimeouts
  /** Since when nobody uses the session, in milliseconds. */
  idleSince: number
}

export interface IdleSleepSweep {
  sweep(time: number): Promise<void>
  dispose(): void
}

export interface IdleSleepOptions {
  everyMs: number
  /** The timeouts; undefined puts nothing to sleep. */
  readTimeouts: () => IdleTimeouts | undefined
  listIdle: () => readonly IdleSession[]
  isKeptAwake: (sessionId: string, time: number) => Promise<boolean>
  sleep: (sessionId: string, time: number) => Promise<unknown>
  logger: ScopedLogger
}

/** Puts sessions to sleep that nobody uses, one after the other. */
export function createIdleSleepSweep(options: IdleSleepOptions): IdleSleepSweep {
  const { everyMs, readTimeouts, listIdle, logger } = options
  let isSweeping = false

  async function run(time: number): Promise<void> {
    const timeouts = readTimeouts()
    if (!timeouts || (timeouts.task === null && timeouts.panel === null)) return
    const due = listIdle().filter(({ kind, idleSince }) => time - idleSince >= (timeouts[kind] ?? Infinity))
    const awake = await Promise.all(due.map(({ sessionId }) => options.isKeptAwake(sessionId, time)))
    for (const { sessionId } of due.filter((_, index) => !awake[index])) {
      try {
        await options.sleep(sessionId, time)
      } catch (err) {
        logger.error('idle sleep failed', { sessionId, err })
      }
    }
  }

  const sweep = async (time: number) => {
    if (isSweeping) return
    isSweeping = true
    try {
      await run(time)
    } finally {
      isSweeping = false
    }
  }
  const stopTimer = repeat(
    everyMs,
    () => sweep(Date.now()),
    (err) => logger.error('idle sleep sweep failed', { err }),
  )
  return { sweep, dispose: stopTimer }
}

/** Puts a session to sleep, unless somebody has come back to it since it was found to be idle. */
export async function sleepUnlessUsed(room: StoppingRoom, id: string): Promise<void> {
  const session = room.live.get(id)?.session
  if (!session || !isResting(session.state) || room.operations.has(id, 'prompt-admission')) return
  await stop(room, id, { sleeping: true })
}

/** Whether the agent could not go on with the conversation once it has ended. */
export const wouldForget = (chat: AcpAgentSession | undefined) =>
  chat?.lastSentAt !== undefined && !chat.agentSupportsLoad && !chat.agentSupportsResume

export function startIdleSleepSweep(room: StoppingRoom): IdleSleepSweep {
  const { db, live, logger, times } = room
  const timeoutOf = (id: 'general.idle-agent-sleep' | 'general.idle-ask-orvane-sleep') => {
    const { key, defaultValue } = settings[id]
    const chosen = db.getSettingParsed(key) as IdleSleep
    return chosen in idleSleepMs ? idleSleepMs[chosen] : idleSleepMs[defaultValue as IdleSleep]
  }
  return createIdleSleepSweep({
    everyMs: times.idleSweepMs,
    readTimeouts: () => ({
      task: timeoutOf('general.idle-agent-sleep'),
      panel: timeoutOf('general.idle-ask-orvane-sleep'),
    }),
    listIdle: () =>
      live.values().flatMap(({ id }) => {
        const { state, scope, lastStateChangeAt = 0, lastActiveAt } = live.require(id).toCore()
        // A clock that was ahead has left times that may be years away.
        const past = [lastStateChangeAt, Date.parse(lastActiveAt) || 0].filter((at) => at <= Date.now())
        const idleSince = Math.max(0, ...past)
        return isResting(state) ? [{ sessionId: id, kind: scope === 'panel' ? 'panel' : 'task', idleSince }] : []
      }),
    isKeptAwake: async (id, time) => wouldForget(live.acp.get(id)) || isKeptAwake(room, id, time),
    sleep: (id) => sleepUnlessUsed(room, id),
    logger,
  })
}
