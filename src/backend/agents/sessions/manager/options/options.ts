import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { setSessionOverrides, setSessionMode, setSessionConfigOption } from './live-overrides.ts'
import { setSessionMcpServer } from './mcp-switches.ts'
import type { OptionsRoom } from './options-room.ts'

const operations = {
  setSessionOverrides,
  setSessionMode,
  setSessionConfigOption,
  setSessionMcpServer,
}

/** Changes the mode, the options and the MCP servers of a session. */
export type Options = RoomService<typeof operations>

export function createOptions(neighbours: OptionsRoom): Options {
  return bindRoom(neighbours, operations)
}
