/*
 * Decides whether the agent of a resting session may be ended without loss. `isKeptAwake` first
 * asks the session's own state, and only when nothing there objects does it turn to
 * `mayEndProcesses`, which compares the running processes with the MCP servers and host processes
 * that are expected. Doubt counts as a reason to stay awake. The outcome of a process check is
 * kept in `memory.sleepBlocks` under the session's id.
 */
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { fillInVariables } from '#backend/agents/adapters/mcp/fill-in-variables.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { getMcpServers } from '#backend/agents/sessions/chat/options/mcp-servers.ts'
import type { McpServerSpec } from '#backend/foundation/processes/process-kinds.ts'
import { createProcessTreeLister, type OrbiterProcesses } from '#backend/foundation/processes/process-tree.ts'
import type { ListedProcess } from '#common/orbiter/frames.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import type { StoppingRoom } from './stopping-room.ts'

const underWay: readonly OperationKind[] = [
  'spawn',
  'reconnect',
  'reconnect-request',
  'stop',
  'archive',
  'delete',
  'restart',
  'fork',
  'prompt-admission',
  'inbox-delivery',
]

/** Whether a session at rest would lose something, or somebody would miss it, if its agent ended now. */
export async function isKeptAwake(room: StoppingRoom, id: string, time: number): Promise<boolean> {
  const { live, operations } = room
  const entry = live.get(id)
  // A session without a live entry counts as kept awake, so callers leave it alone. The same goes
  // for one with an operation under way, which ending the agent would cut across.
  if (!entry || underWay.some((kind) => operations.has(id, kind))) return true
  if (entry.inboxWakeInFlight()) return true
  const terminal = live.terminal.get(id)
  if (terminal && room.terminals.relaunchBlocker(terminal)) return true
  const chat = live.acp.get(id)
  if (chat) {
    // What waits for the person waits as well without an agent.
    const isAboutToSend = chat.pendingPrompts.some(({ status }) => status === 'pending')
    // The checks that need no waiting come first; the awaited ones below run only if these find
    // nothing.
    if (!chat.hasAgentProcess() || isAboutToSend || chat.hasBackgroundWork()) return true
    if (chat.toRecord().backgroundTasks?.length) return true
    if ((await chat.hasScheduledWork()) || (await chat.keepAwakeForIdleCompaction(time))) return true
  }
  // Comes last because it reads configuration and processes. When an earlier check has returned,
  // `sleepBlocks` isn't touched and may still hold the reason of a former look.
  return !(await mayEndProcesses(room, id))
}

const checkProcessTree = createProcessTreeLister()

/** Whether nothing runs under the agent but what always does. If something else runs, that is remembered. */
export async function mayEndProcesses(room: StoppingRoom, id: string): Promise<boolean> {
  const { agentTerminals, launching, live, memory } = room
  const chat = live.acp.get(id)
  const terminal = live.terminal.get(id)
  const session = chat ?? terminal
  const adapter = session && launching.getAdapterMap().get(session.adapterId)
  // Without a session or its adapter nobody can say which processes are expected, so the answer is
  // no, and no reason is noted.
  if (!session || !adapter) return false

  let mcpServers: McpServerSpec[]
  try {
    // Both kinds of server must be known before the look at the processes, since each is passed
    // along as expected. Only a chat has servers that were given to it by the session; a terminal
    // has just the configured ones.
    mcpServers = [...(await configuredServers(room, session, adapter)), ...(chat ? servedServers(chat) : [])]
  } catch (err) {
    // An incomplete list can't vouch for the processes found, so a failed read blocks the sleep
    // instead of counting as no servers.
    memory.sleepBlocks.set(id, `its MCP servers could not be read: ${(err as Error).message}`)
    return false
  }
  const verdict = await checkProcessTree({
    rootPid: chat ? chat.toRecord().process?.pid : terminal?.process?.pid,
    adapterId: adapter.id,
    mcpServers,
    hostProcesses: chat ? adapter.acpSleepHostProcesses : adapter.terminalSleepHostProcesses,
    // The host of the agent knows it also where the system's process table can't be read.
    readOrbiterProcesses: async () =>
      toProcessRows(
        await (chat
          ? chat.transport.ledger?.readProcesses()
          : agentTerminals.readTerminalProcesses(terminal!.terminalId)),
      ),
    ...(chat && { clearUnderFlatpak: true }),
  })
  // A clear verdict removes the reason of an earlier look, so that none outlives its cause.
  if (verdict.clear) memory.sleepBlocks.delete(id)
  else memory.sleepBlocks.set(id, verdict.reason)
  return verdict.clear
}

/** The MCP servers that the agent program starts by itself. */
async function configuredServers(
  { db, launching }: StoppingRoom,
  { id, worktreePath: cwd, accountId }: { id: string; worktreePath: string; accountId: string | null },
  { id: adapterId, mcp }: AgentAdapter,
): Promise<McpServerSpec[]> {
  const rows = (await mcp?.list({ cwd, env: launching.accounts.spawnEnv(adapterId, accountId) })) ?? []
  const switches = db.getSessionMetadata(id)?.overrides?.mcpServers ?? {}
  const env = launching.accounts.envOf(adapterId, accountId)
  // The session's own switch wins over the server's setting, and `enabled` counts only where there
  // is no switch. A server with `enabled` true and a switch of false is left out. So is one that
  // doesn't use stdio, as it isn't started as a child process.
  return rows.flatMap(({ server, spec }) => {
    const started = spec && fillInVariables(spec, env, cwd)
    return started?.transport === 'stdio' && (switches[server.name] ?? server.enabled) ? [started] : []
  })
}

/** The MCP servers that the session gave its agent. */
const servedServers = (chat: AcpAgentSession): McpServerSpec[] =>
  getMcpServers(chat).flatMap((server) => ('command' in server ? [server] : []))

/**
 * Takes the first row as the root, so the order of the list matters; an empty or absent list gives
 * null. The rows carry no process group, so each pid stands in for its own: pid 41 with parent 40
 * becomes ppid 40 and pgid 41.
 */
function toProcessRows(listed: readonly ListedProcess[] = []): OrbiterProcesses | null {
  const [root] = listed
  if (!root) return null
  const processes = listed.map(({ pid, parentPid: ppid, command: args }) => ({ pid, ppid, pgid: pid, args }))
  return { rootPid: root.pid, processes }
}
