/*
 * Reads MCP servers again when a change is announced, but waits while switches are on their way;
 * repeated announcements then share one read.
 */
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'
import { recoveryOf } from '#ui/foundation/events/lost-events.ts'
import { readAfterMcpSwitches } from './switches-in-flight.ts'

export default (({ queryClient, readAgain }) => ({
  'mcp-servers-changed': () =>
    readAfterMcpSwitches(queryClient, 'changed', () => readAgain(recoveryOf('mcp-servers-changed'))),
})) satisfies EventSlot
