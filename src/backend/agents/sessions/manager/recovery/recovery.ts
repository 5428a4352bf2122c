import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { parkMcpForDrain, resumeMcpAfterDrain } from './mcp-drain.ts'
import { recoverOrbiterSessions } from './orbiter-recovery.ts'
import { createRecoveryMemory, type RecoveryNeighbours, type RecoveryRoom } from './recovery-room.ts'
import { resumeAnyway } from './resume-anyway.ts'
import { beginShutdown, detachOrbitersForShutdown, endOrbitersForShutdown, terminateAll } from './shutdown.ts'

const operations = {
  recoverOrbiterSessions,
  resumeAnyway,
  parkMcpForDrain,
  resumeMcpAfterDrain,
  beginShutdown,
  detachOrbitersForShutdown,
  endOrbitersForShutdown,
  terminateAll,
}

/** The start and the end of a back end: finds the agents that outlived the last one, and lets go of them again. */
export type Recovery = RoomService<typeof operations>

export function createRecovery(neighbours: RecoveryNeighbours): Recovery {
  const room: RecoveryRoom = { ...neighbours, memory: createRecoveryMemory(neighbours.states) }
  return bindRoom(room, operations)
}
