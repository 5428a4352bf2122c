import { useQuery } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy } from '#common/session/state.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'

/** What runs on a server, by what a restart of it does to that. */
export interface RunningWork {
  interruptedAgentTurns: number
  /** In processes of their own, which go on. */
  orbiterActive: number
  idleAgents: number
  openTerminals: number
  keptTerminals: number
}

const isWorking = ({ state }: SessionRecord) => isBusy(state)
const isAlive = ({ state, external }: SessionRecord) =>
  !external && state !== 'terminated' && state !== 'disconnected' && state !== 'errored'

export function countRunningWork(
  sessions: readonly SessionRecord[],
  terminals: readonly TerminalRecord[],
): RunningWork {
  const alive = sessions.filter(isAlive)
  const ending = alive.filter(({ orbiterStatus }) => !orbiterStatus)
  // An agent in a terminal counts as a session.
  const open = terminals.filter(({ exited, agentSessionId }) => !exited && !agentSessionId)
  const kept = open.filter(({ persistent, endsWithOrvane }) => persistent && !endsWithOrvane)
  return {
    interruptedAgentTurns: ending.filter(isWorking).length,
    orbiterActive: alive.filter((session) => session.orbiterStatus && isWorking(session)).length,
    idleAgents: ending.filter((session) => !isWorking(session)).length,
    openTerminals: open.length - kept.length,
    keptTerminals: kept.length,
  }
}

/** What runs on the server whose page the window shows. Null until both lists were read. */
export function useServerRunningWork(enabled = true): RunningWork | null {
  const client = useBackendClient()
  const { data: sessions } = useQuery({ ...agentSessionsQuery(client), enabled })
  const { data: terminals } = useQuery({ ...terminalsQuery(client), enabled })
  return sessions && terminals ? countRunningWork(sessions, terminals) : null
}

type RestartConsequence =
  | 'stopsAgentsAndTerminals'
  | 'stopsAgents'
  | 'closesTerminals'
  | 'stopsIdleAgents'
  | 'agentsKeepRunning'
  | 'terminalsKeepRunning'
  | 'nothingRunning'

/** What a restart of the server does to that, the worst first. */
export function describeRestartConsequence(work: RunningWork): { key: RestartConsequence; count: number } {
  const { interruptedAgentTurns, orbiterActive, idleAgents, openTerminals, keptTerminals } = work
  const consequences = [
    ['stopsAgentsAndTerminals', openTerminals > 0 ? interruptedAgentTurns : 0],
    ['stopsAgents', interruptedAgentTurns],
    ['closesTerminals', openTerminals],
    ['stopsIdleAgents', idleAgents],
    ['agentsKeepRunning', orbiterActive],
    ['terminalsKeepRunning', keptTerminals],
  ] as const
  const [key, count] = consequences.find((each) => each[1] > 0) ?? ['nothingRunning', 0]
  return { key, count }
}
