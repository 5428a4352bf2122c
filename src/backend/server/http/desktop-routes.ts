import type { IncomingMessage } from 'node:http'
import { CodedError } from '#common/server/coded-error.ts'
import { desktopIdHeader, serverPaths } from '#common/server/http.ts'
import type { DaemonUsage } from '#common/remote/cleanup-report.ts'
import type { ServerDrain } from '#common/remote/restart-cost.ts'
import { isBusy, type SessionState } from '#common/session/state.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { BackendRoot } from '../backend-root.ts'
import { listEndingTerminals, readRestartCost } from '../host/ending-work.ts'
import type { EventSockets } from '../sockets/event-sockets.ts'
import { authenticate } from './contract-route.ts'
import { issueRemoteSessionToken } from './remote-session-token.ts'

/**
 * How long the token of a desktop is valid. It is practically unlimited, because the next start of the server ends it.
 */
const desktopTokenMs = 100 * 365 * 24 * 60 * 60_000
/**
 * How long the former token stays valid after a restart. A page with unsaved work may still have it, and saves that
 * work with it.
 */
const replacedTokenMs = 7 * 24 * 60 * 60_000
/** A restart that was announced and hasn't happened after this time counts as given up. */
const restartWithinMs = 2 * 60_000

const notRunning: ReadonlySet<SessionState> = new Set<SessionState>(['terminated', 'errored', 'disconnected'])

/**
 * Makes the token for everybody who may read this server's files, which are desktops that install and use it. Former
 * tokens end soon.
 */
export function issueDesktopToken(db: AppDatabase, now = Date.now()): string {
  db.limitDesktopRemoteSessions(new Date(now + replacedTokenMs).toISOString())
  return issueRemoteSessionToken(db, { role: 'owner', ttlMs: desktopTokenMs, forDesktops: true }, now).token
}

/** Routes for desktops that want to replace, stop or remove a server. */
export function createDesktopRoutes(root: BackendRoot, sockets: Pick<EventSockets, 'listClients'>) {
  const { db, agent, mcpRestartDrain } = root

  const forOwners =
    <Answer>(answer: (request: IncomingMessage) => Answer) =>
    (request: IncomingMessage): Answer => {
      if (authenticate(db, request).role === 'owner') return answer(request)
      throw new CodedError('owner_only', 'Only the owner of this Orvane may do this.', { kind: 'forbidden' })
    }

  async function readUsage({ headers }: IncomingMessage): Promise<DaemonUsage> {
    const busy = await listEndingTerminals(root.terminal, true)
    const asking = headers[desktopIdHeader]
    return {
      agentSessions: agent
        .listSessions()
        .filter(({ state }) => !notRunning.has(state))
        .map(({ id, label, adapterName, worktreePath, createdAt, taskId, state }) => ({
          id,
          label,
          adapterName,
          worktreePath,
          createdAt: Date.parse(createdAt),
          ...(taskId !== undefined && { taskId }),
          ...(!isBusy(state) && state !== 'spawning' && { isResting: true as const }),
        })),
      connectedClients: sockets
        .listClients()
        .filter(({ desktopId }) => desktopId === undefined || desktopId !== asking)
        .map(({ clientId, session }) => ({ id: clientId, label: session.label ?? '' })),
      ...(busy.length > 0 && { busyTerminals: busy.map(({ command, label }) => command ?? label) }),
    }
  }

  async function drain(): Promise<ServerDrain> {
    const { outcome, activeToolCalls } = await mcpRestartDrain.drain.begin()
    setTimeout(() => void mcpRestartDrain.drain.end(), restartWithinMs).unref()
    return { outcome, activeToolCalls }
  }

  return {
    [`GET ${serverPaths.usage}`]: forOwners(readUsage),
    [`GET ${serverPaths.restartCost}`]: forOwners(() => readRestartCost(root)),
    [`POST ${serverPaths.drain}`]: forOwners(drain),
  }
}
