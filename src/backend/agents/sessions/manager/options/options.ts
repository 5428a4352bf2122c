/*
 * Binds the folder's operations to one room, so that callers of, say, `applySessionPreset` pass
 * only the id and the preset. `Options` is derived from the same object, so an operation added
 * there appears in both.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { setSessionOverrides, setSessionMode, setSessionConfigOption } from './live-overrides.ts'
import { reapplyChangedMcp, setSessionMcpServer } from './mcp-switches.ts'
import type { OptionsRoom } from './options-room.ts'
import { applySessionPreset } from './presets.ts'

const operations = {
  applySessionPreset,
  setSessionOverrides,
  setSessionMode,
  setSessionConfigOption,
  setSessionMcpServer,
  reapplyChangedMcp,
}

/** Changes the mode, the options and the MCP servers of a session. */
export type Options = RoomService<typeof operations>

export function createOptions(neighbours: OptionsRoom): Options {
  return bindRoom(neighbours, operations)
}
