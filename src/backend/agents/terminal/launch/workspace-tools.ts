import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { scriptHostExecutable } from '#backend/agents/launch/script-host.ts'
import { workspaceServerName } from '#common/agents/tool-identity.ts'
import type { WorkspaceMcpServer } from '#backend/agents/sessions/chat/session-services.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import type { TerminalSession } from '../terminal-session.ts'

export interface WorkspaceTools {
  /** What the terminal's Orbiter needs to pass the program's calls on to this back end. */
  forwarding: { token: string; callerId: string; port: () => number }
  /** The arguments and variables that tell the program of the tools at this address. */
  additionsFor(url: string, env: Environment): { args: string[]; env: Environment }
}

export function mayHaveWorkspaceTools(
  { id: sessionId, adapter, services }: TerminalSession,
  env: Environment,
): boolean {
  if (!services.workspaceMcp || !adapter.terminalWorkspaceMcp) return false
  const suppression = services.launching.launchMcp.suppression(adapter, env)
  if (suppression) services.logger.info('mcp-disabled: managed MCP config present', { sessionId, ...suppression })
  return !suppression
}

/** Serves the workspace tools to the session's program for as long as its run lasts. */
export async function openWorkspaceTools(
  session: TerminalSession,
  token: string,
  isResume: boolean,
): Promise<WorkspaceTools> {
  const { id, adapter, adapterId, repoId, worktreeId, taskId, run, services } = session
  const { folders, logger } = services
  const workspaceMcp = services.workspaceMcp!
  const server = await workspaceMcp.open({ id, adapterId, repoId, worktreeId, taskId }, token)
  run.hasWorkspaceMcp = true
  run.resources.defer(() => {
    try {
      server.stop()
    } catch (err) {
      logger.warn('terminal mcp server stop', { sessionId: id, err })
    }
  })
  return {
    forwarding: {
      token,
      callerId: workspaceMcp.callerId(id),
      port: () => server.port,
    },
    additionsFor(url, env) {
      const stdio = {
        command: scriptHostExecutable(),
        args: [entryFile('mcp-proxy')],
        env: { MCP_URL: url, MCP_TOKEN: token },
      }
      const dir = folders.pathOf(id, 'mcp')
      const added = adapter.terminalWorkspaceMcp!.launch(
        { name: workspaceServerName, url, token, stdio },
        { dir, env, cwd: session.worktreePath },
      )
      if (added.files) folders.writeMcpFiles(id, added.files)
      return { args: [...(added.args ?? []), ...instructionArgs(session, server, isResume)], env: added.env ?? {} }
    },
  }
}

/**
 * Tells the workspace's instructions as a system prompt, to programs that don't pass a server's own instructions on to
 * their model.
 */
function instructionArgs({ id, adapter, services }: TerminalSession, server: WorkspaceMcpServer, isResume: boolean) {
  const { instructionsReachModel, terminalSystemPromptFileArgs, terminalResumeSystemPrompt } = adapter
  if (instructionsReachModel || !terminalSystemPromptFileArgs || (isResume && !terminalResumeSystemPrompt)) return []
  return terminalSystemPromptFileArgs(services.folders.write(id, 'system-prompt.md', server.systemPrompt))
}
