/*
 * Reads one page of a session's conversation and wraps it in a header with the session's name,
 * agent, state and cursors. The transcript reader does the lookup and the paging; the agent
 * manager is asked afterwards for the live state. An empty conversation still gets a header, with
 * a total of 0 and no rows.
 */
import { z } from 'zod'
import { agentStateWord } from '#common/session/activity.ts'
import { listAnswer } from '../server/answers.ts'
import { defineTool } from '../server/tool.ts'
import { typedId } from '../text/tool-ids.ts'
import { detailLevels } from '../transcript-reader/transcript-pages.ts'
import { sessionIdArgument, type SessionToolPorts } from './session-ports.ts'

export const createSessionReadTool = ({ agent, transcripts }: SessionToolPorts) =>
  defineTool({
    name: 'session_read',
    description:
      "Reads a session's conversation: its newest messages, oldest first, and what it waits for. The header's next leads to older ones, newer to later ones.",
    readOnly: true,
    inputSchema: {
      sessionId: sessionIdArgument,
      detail: z
        .enum(detailLevels)
        .optional()
        .describe('outline: only what was said. clean (default): with tool calls, shortened. raw: nothing cut.'),
      limit: z.int().min(1).optional().describe('Messages per page (at most 40; fewer when they are long).'),
      cursor: z
        .string()
        .optional()
        .describe("The next or newer of an earlier page, or a hit's cursor from session_list."),
      beyondBranchPoint: z.boolean().optional().describe('If you were branched from it: also what came after that.'),
    },
    async handler({ sessionId, ...options }, { callerSessionId }) {
      const read = await transcripts.readTranscriptPage(sessionId, options, { sessionId: callerSessionId })
      // A page carries its id and label inside read.page, the other result directly on read. The
      // id is taken from the result because the argument was passed on as the agent wrote it.
      const { sessionId: id, label: name } = read.kind === 'page' ? read.page : read
      const record = agent.findSessionRecord(id)
      const head = {
        id: typedId('session', id),
        name,
        agentId: read.agentId,
        state: record ? agentStateWord(record) : 'stopped',
      }
      if (read.kind === 'empty') return listAnswer({ ...head, total: 0 }, [])
      const { total, loadedWindowOnly, nextCursor, newerCursor: newer, pending, pendingOmitted, messages } = read.page
      // With nothing pending this is false, and spreading false adds no fields, so the header has
      // neither pending nor the hint.
      const waits = pending.length > 0 && { pending, hint: 'Only the user can answer what is pending.' }
      return listAnswer(
        { ...head, total, loadedWindowOnly, next: nextCursor ?? undefined, newer, pendingOmitted, ...waits },
        messages,
      )
    },
  })
