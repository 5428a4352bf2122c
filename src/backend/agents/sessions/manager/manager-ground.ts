import type { ToldItemsStore } from '#backend/agents/sessions/context/context-delivery.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { createStoredLogs, type StoredLogs } from './history/pages/stored-log.ts'
import type { ManagerPorts } from './manager-ports.ts'
import { defaultManagerTimes, type ManagerTimes } from './manager-times.ts'
import { createToldItemsStore } from './ports/told-items.ts'
import { createLiveSessions, type LiveSessionRegistry, type LiveKindTables } from './registry/live-sessions.ts'
import { createSessionRoster, type SessionRosterBroadcaster } from './registry/roster.ts'
import { createSessionOperations, type SessionOperationRegistry } from './registry/session-operations.ts'
import { createSessionStates, type SessionStates, type SessionFlag } from './registry/session-states.ts'
import { createHostAgents, type HostAgents } from './stopping/host-agents.ts'
import { createTouchedWorktrees, type TouchedWorktrees } from './stream/touched-worktrees.ts'

/**
 * All that lies below the rooms: the manager's ports, and the registries through which rooms see each other's work. No
 * room gets the whole of it; each picks the members that it uses.
 */
export interface ManagerGround extends ManagerPorts {
  times: ManagerTimes
  /** The sessions that have an object now. All others are known by their stored rows alone. */
  live: LiveSessionRegistry
  /**
   * What is under way for each session. After every wait, a function asks whether it may go on: `mayGoOn` in
   * `registry/ownership.ts`.
   */
  operations: SessionOperationRegistry
  states: SessionStates
  /** The sessions in which something has happened that is news to the user. */
  unseen: SessionFlag
  roster: SessionRosterBroadcaster
  storedLogs: StoredLogs
  touchedWorktrees: TouchedWorktrees
  hostAgents: HostAgents
  /** What each session was told of its task's items. */
  taskContext: ToldItemsStore
  /** What ends with the manager: timers, and listeners to events. */
  background: DisposableStack
}

export type GroundPart<Names extends readonly (keyof ManagerGround)[]> = Pick<ManagerGround, Names[number]>

/** Functions of the rooms that the ground needs. None is called before the rooms are built. */
interface RoomLookups {
  liveKinds: () => LiveKindTables
  listSessions: () => SessionRecord[]
  announce: (id: string) => void
}

export function createGround(
  ports: ManagerPorts & { times?: Partial<ManagerTimes> },
  { liveKinds, listSessions, announce }: RoomLookups,
): ManagerGround {
  const { db, events, logger, onTasksArchived, orbiters } = ports
  const times = { ...defaultManagerTimes, ...ports.times }
  const states = createSessionStates()
  const live = createLiveSessions(liveKinds)
  const background = new DisposableStack()
  const roster = createSessionRoster({
    events,
    logger,
    listSessions,
    archivedTaskIds: db.getArchivedTaskIds(),
    onTasksArchived,
    delayMs: times.rosterDelayMs,
  })
  background.defer(() => roster.dispose())
  return {
    ...ports,
    times,
    live,
    operations: createSessionOperations({ findLive: (id) => live.get(id)?.session }),
    states,
    unseen: states.flag('unseen'),
    roster,
    storedLogs: createStoredLogs(db),
    touchedWorktrees: background.use(createTouchedWorktrees({ db, events, logger, states, announce })),
    hostAgents: createHostAgents({ logger, orbiters, states, times }),
    taskContext: createToldItemsStore(db),
    background,
  }
}
