/*
 * Gives agents one read-only tool, which passes the caller's session and the arguments to the list
 * function it was created with and answers with the rows that come back.
 */
import { z } from 'zod'
import { listAnswer } from '../server/answers.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'

type ListAgents = (
  callerSessionId: string,
  request: { agentId?: string; includeUsage?: boolean },
) => Promise<{ rows: readonly object[] }> | { rows: readonly object[] }

export function createAgentTools(agentList: ListAgents): ToolFamily {
  const list = defineTool({
    name: 'agent_list',
    description: 'Lists the agent programs that session_start can start, with their models, modes and accounts.',
    readOnly: true,
    inputSchema: {
      agentId: z.string().min(1).optional().describe('One agent id, e.g. codex, to list in full.'),
      include: z
        .array(z.enum(['usage']))
        .optional()
        .describe("usage adds each account's plan usage."),
    },
    async handler({ agentId, include }, { callerSessionId }) {
      // includeUsage is present only when `include` names usage; otherwise the key is left out
      // rather than set to false. The list function may answer directly or with a promise.
      const { rows } = await agentList(callerSessionId, {
        agentId,
        ...(include?.includes('usage') && { includeUsage: true }),
      })
      return listAnswer({ total: rows.length }, rows)
    },
  })
  return { tools: [list], executors: [] }
}
