import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { startIdleSleepSweep } from './idle-sleep.ts'
import { isKeptAwake } from './keep-awake.ts'
import { hasRunningOrbiter, explainBusyOrbiter } from './left-over.ts'
import { keepPicks, stopChat } from './stop-chat.ts'
import { isStopping, stop } from './stop-session.ts'
import { stopTerminal } from './stop-terminal.ts'
import { createStoppingMemory, type StoppingNeighbours, type StoppingRoom } from './stopping-room.ts'
import {
  recordProcessStillRunning,
  reportEndUnconfirmed,
  endUnconfirmedStop,
  retryUnconfirmedEnd,
} from './unconfirmed-stops.ts'
import { sweepUnconfirmedStops, sweepUnconfirmedStopsSoon, startUnconfirmedSweep } from './unconfirmed-sweep.ts'
import { followWorktree, restWhereFolderIsGone } from './worktree-changes.ts'

const operations = {
  followWorktree,
  restWhereFolderIsGone,
  isKeptAwake,
  hasRunningOrbiter,
  explainBusyOrbiter,
  stopChat,
  keepPicks,
  stop,
  stopTerminal,
  recordProcessStillRunning,
  reportEndUnconfirmed,
  endUnconfirmedStop,
  retryUnconfirmedEnd,
  sweepUnconfirmedStops,
  sweepUnconfirmedStopsSoon,
  isStopping,
}

/** Ends agents and proves that they have ended; puts idle sessions to sleep. */
export type Stopping = RoomService<typeof operations>

export function createStopping(neighbours: StoppingNeighbours): Stopping {
  const { background, states } = neighbours
  const room: StoppingRoom = { ...neighbours, memory: createStoppingMemory(states) }
  const idleSleep = startIdleSleepSweep(room)
  background.defer(() => idleSleep.dispose())
  background.defer(startUnconfirmedSweep(room))
  return bindRoom(room, operations)
}
