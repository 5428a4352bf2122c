import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import type { HistoryRoom } from './history-room.ts'
import { listRecentTranscripts } from './recent-transcripts.ts'
import {
  getSessionHistory,
  getSessionHistoryEarlier,
  getSessionHistoryAround,
  getSubagentHistory,
  readWholeTranscript,
} from './session-history.ts'

const operations = {
  listRecentTranscripts,
  getSessionHistory,
  getSessionHistoryEarlier,
  getSessionHistoryAround,
  getSubagentHistory,
  readWholeTranscript,
}

/** Reads the history of a session in pages, from its stored log or from its agent's transcript. */
export type History = RoomService<typeof operations>

export function createHistory(neighbours: HistoryRoom): History {
  return bindRoom(neighbours, operations)
}
