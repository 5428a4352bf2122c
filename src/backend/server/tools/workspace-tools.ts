import { approvalKinds, type ApprovalKind } from '#common/approvals/approval.ts'
import type { ApprovalExecutor } from '#backend/agents/sessions/approvals/approval-executor.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { WorkspaceMcp } from '#backend/agents/sessions/chat/session-services.ts'
import { workspaceInstructions } from '#backend/tools/server/instructions.ts'
import type { McpEndpoint } from '#backend/tools/server/mcp-endpoint.ts'
import { createRestartDrain } from '#backend/tools/server/restart-drain.ts'
import type { ToolCaller } from '#backend/tools/server/tool.ts'
import { createMcpListener } from '../mcp/mcp-listener.ts'
import type { BackendServices, ServiceContext } from '../services.ts'

export interface WorkspaceTools {
  workspaceMcp: WorkspaceMcp
  mcpRestartDrain: ReturnType<typeof createRestartDrain>
}

/**
 * Offers the workspace tools to every agent session, and carries out what the person approves of them. The tools use
 * nearly every service, while sessions need the offer, so the services are looked up only when a tool is called.
 */
export function createWorkspaceTools(
  context: ServiceContext,
  { approvals, services }: { approvals: ApprovalQueue; services: () => BackendServices },
): WorkspaceTools {
  const { db, logger, onRelease } = context
  const listener = createMcpListener()
  onRelease(() => listener.close())

  const mcpRestartDrain = createRestartDrain({
    forwarders: {
      park: async () =>
        (await Promise.all([services().agent.parkMcpForDrain(), services().terminal.parkMcpForDrain()])).flat(),
      async resume() {
        await Promise.all([services().agent.resumeMcpAfterDrain(), services().terminal.resumeMcpAfterDrain()])
      },
    },
  })
  const { coordinator } = mcpRestartDrain

  let loading: ReturnType<typeof load> | undefined
  const loaded = () => (loading ??= load())
  async function load() {
    const [{ createToolFamilies }, { createWorkspaceMcpServer }, { createMcpEndpoint }] = await Promise.all([
      import('./tool-families.ts'),
      import('#backend/tools/server/workspace-server.ts'),
      import('#backend/tools/server/mcp-endpoint.ts'),
    ])
    const { agent, telemetry } = services()
    const families = createToolFamilies(context, services())
    const serverFor = createWorkspaceMcpServer({
      db,
      logger: logger.child('tools'),
      version: context.telemetry.appInfo.version,
      tools: families.flatMap(({ tools }) => tools),
      restartDrainCoordinator: coordinator,
      telemetry,
      sessionModelId(id) {
        const model = agent.findSessionRecord(id)?.configOptions?.find(({ category }) => category === 'model')
        return typeof model?.currentValue === 'string' ? model.currentValue : null
      },
    })
    return {
      executors: families.flatMap(({ executors }) => executors),
      endpointFor: (caller: ToolCaller) => createMcpEndpoint(() => serverFor(caller)),
    }
  }

  async function executorOf(kind: ApprovalKind): Promise<ApprovalExecutor> {
    const executor = (await loaded()).executors.find((each) => each.kind === kind)
    if (!executor) throw new Error(`Orvane has no way to carry out a ${kind} approval, so nothing ran.`)
    return executor
  }
  for (const kind of approvalKinds) {
    approvals.registerExecutor({
      kind,
      recheck: async (...asked) => (await executorOf(kind)).recheck(...asked),
      execute: async (...asked) => (await executorOf(kind)).execute(...asked),
      applyChoice: async (...asked) => (await executorOf(kind)).applyChoice?.(...asked),
    })
  }

  const workspaceMcp: WorkspaceMcp = {
    async open({ id }, token) {
      const callerOf = (): ToolCaller => {
        const session = db.getSessionMetadata(id)
        return {
          callerSessionId: id,
          worktreePath: session?.worktreePath ?? '',
          callerScope: session?.scope ?? undefined,
        }
      }
      let endpoint: McpEndpoint | undefined
      let isStopped = false
      const { port, stop } = await listener.open(token, async (request, response) => {
        const { endpointFor } = await loaded()
        if (isStopped) return void response.writeHead(401).end()
        endpoint ??= endpointFor(callerOf())
        await endpoint.handle(request, response)
      })
      return {
        port,
        get systemPrompt() {
          return workspaceInstructions(callerOf().callerScope)
        },
        stop() {
          isStopped = true
          stop()
          endpoint?.close()
        },
      }
    },
    callerId: (sessionId) => sessionId,
    isParkedForDrain: () => coordinator.isDraining,
    resumeAfterDrain: (sessionId) => services().agent.resumeMcpAfterDrain(sessionId),
  }
  return { workspaceMcp, mcpRestartDrain }
}
