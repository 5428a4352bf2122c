/*
 * Gathers the session tools into one family, all built from the same ports, and lists the
 * executors for approved requests apart from the tools.
 */
import type { ToolFamily } from '../server/tool.ts'
import { createInboxReadTool } from './inbox-read.ts'
import { createSessionChanges } from './session-changes.ts'
import { createSessionListTool } from './session-list.ts'
import type { SessionToolPorts } from './session-ports.ts'
import { createSessionReadTool } from './session-read.ts'
import { createSessionSend } from './session-send.ts'
import { createSessionStartTool } from './session-start.ts'

export function createSessionTools(ports: SessionToolPorts): ToolFamily {
  // These three creators return executors beside their tools, so each is called once and its
  // result is split over the two lists below.
  const [start, send, changes] = [createSessionStartTool(ports), createSessionSend(ports), createSessionChanges(ports)]
  return {
    tools: [
      createSessionListTool(ports),
      createSessionReadTool(ports),
      start.tool,
      ...send.tools,
      ...changes.tools,
      createInboxReadTool(ports),
    ],
    executors: [start.executor, ...send.executors, ...changes.executors],
  }
}
