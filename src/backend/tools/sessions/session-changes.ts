/*
 * Builds the tools that rename, restore and archive a session, and the executors that carry out a
 * rename or an archive once it went through approval. A handler parses the id, loads the target,
 * refuses what cannot work, and then either acts at once or files a request, depending on how the
 * caller is related to the target. An executor checks the target again before the change, since a
 * request may wait while the session moves on. Both paths end in the same helpers, rename and
 * archiveSession.
 */
import { z } from 'zod'
import { recordAnswer, recordText, textAnswer } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import { requireSession, sessionGoneSentence, sessionIdArgument, type SessionToolPorts } from './session-ports.ts'

const outsideSentence = 'The session is now running outside Orvane.'

/** The tools that rename, restore and archive sessions. */
export function createSessionChanges(ports: SessionToolPorts): ToolFamily {
  const { db, agent, approvals, creation, family } = ports

  // Restoring has no approval path: outside the caller's family it is refused, and the agent is
  // told to ask the user.
  async function restore(callerSessionId: string, sessionId: string) {
    const { name, archived, externallyManaged, taskId } = requireSession(ports, sessionId)
    const id = typedId('session', sessionId)
    if (externallyManaged) throw new ToolError(`${id} runs outside Orvane, so there is nothing to restore.`)
    // Comes before the family and task checks, so asking for a state that already holds succeeds
    // for any session inside Orvane.
    if (!archived) return { id, name, status: 'active', unchanged: true }
    if (!family.resolve(callerSessionId).sessionIds.has(sessionId)) {
      throw new ToolError(
        `${id} is outside your family, so you can't restore it. Ask the user to restore it in Orvane.`,
      )
    }
    // A session under an archived task would still count as archived in the session list, so the
    // task has to come back first. A task without a summary does not block the restore.
    if (taskId && db.getTaskSummary(taskId)?.status === 'archived') {
      throw new ToolError(`Its task ${typedId('task', taskId)} is archived. Restore that with task_update first.`)
    }
    await agent.restoreSession(sessionId)
    return { id, name, changed: { status: { from: 'archived', to: 'active' } } }
  }

  // Here from serves only the sentence. On the approved path it is the name at the time of the
  // request, not a fresh one.
  async function rename(sessionId: string, from: string, to: string): Promise<string> {
    await creation.sessionRename(sessionId, to)
    return `Renamed ${typedId('session', sessionId)} from ${JSON.stringify(from)} to ${JSON.stringify(to)}.`
  }

  const update = defineTool({
    name: 'session_update',
    description:
      'Renames a session, or restores an archived one of your family. A rename outside your family asks the user.',
    inputSchema: {
      sessionId: sessionIdArgument,
      name: z.string().optional().describe('Its new name.'),
      status: z.enum(['active']).optional().describe('Restores it. To archive one, use session_archive.'),
    },
    async handler(args, { callerSessionId }) {
      const sessionId = parseToolId(args.sessionId, 'session', 'sessionId').raw
      const name = args.name?.trim()
      // Tests for undefined rather than for empty text, so a blank name sent along with a status
      // is refused too.
      if (args.status && name !== undefined) {
        throw badArgument('name and status are separate changes. Send the rename and the restore as two calls.')
      }
      if (args.status) return recordAnswer(await restore(callerSessionId, sessionId))
      if (name === undefined) {
        throw badArgument('Pass name to rename the session, or status:"active" to restore it. Nothing was changed.')
      }

      const target = requireSession(ports, sessionId)
      const id = typedId('session', sessionId)
      if (name === '') throw badArgument('name is blank. Pass the new name with text.')
      if (target.externallyManaged || target.terminal) {
        throw new ToolError(`${id} runs in a terminal, where only the user can rename it.`)
      }
      // Compares with the custom name, not the shown one. A session without a custom name goes on
      // to the rename even if target.name already equals the new text.
      if (target.customName === name) return recordAnswer({ id, name, unchanged: true })
      if (family.resolve(callerSessionId).sessionIds.has(sessionId))
        return textAnswer(await rename(sessionId, target.name, name))
      // Outside the family the rename is filed. The previous custom name travels in args, with
      // null for none, so that recheck can tell whether someone renamed the session in the
      // meantime.
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'session-rename',
          args: { sessionId, name, previousName: target.name, previousCustomName: target.customName ?? null },
          preconditions: {},
          facts: {
            kind: 'session-rename',
            sessionId,
            sessionName: target.name,
            newName: name,
            taskName: target.taskName,
          },
        }),
      )
    },
  })

  const renameExecutor = defineExecutor({
    kind: 'session-rename',
    args: z.object({
      sessionId: z.string(),
      name: z.string(),
      previousName: z.string(),
      previousCustomName: z.string().nullable(),
    }),
    preconditions: z.unknown(),
    // Answers with a sentence that says why the request no longer holds, or null if nothing stands
    // against it. That is why it calls sessionTarget itself: requireSession would throw for a
    // session that is gone.
    recheck({ sessionId, previousCustomName }) {
      const target = creation.sessionTarget(sessionId)
      if (!target) return sessionGoneSentence
      if (target.externallyManaged) return outsideSentence
      if (target.terminal) return 'The session is now a terminal session.'
      // Both sides use null for "no custom name". Without the fallback, undefined would differ
      // from the stored null, and a session that was never renamed would look changed.
      if ((target.customName ?? null) === previousCustomName) return null
      return `The session was renamed to "${target.customName ?? target.name}" since you asked.`
    },
    execute: ({ sessionId, previousName, name }) => rename(sessionId, previousName, name),
  })

  // Reads the state anew, so a session archived while its request waited is reported as unchanged
  // and not archived a second time. The unchanged field is true or undefined, not false.
  async function archiveSession(sessionId: string) {
    const { name, archived } = requireSession(ports, sessionId)
    if (!archived) await creation.sessionArchive(sessionId)
    return { id: typedId('session', sessionId), name, status: 'archived', unchanged: archived || undefined }
  }

  const archive = defineTool({
    name: 'session_archive',
    description:
      'Ends a session and archives it; its conversation and files stay. Acts at once on one that you started, and asks the user for any other.',
    inputSchema: { sessionId: sessionIdArgument },
    async handler(args, { callerSessionId }) {
      const sessionId = parseToolId(args.sessionId, 'session', 'sessionId').raw
      const { name, archived, externallyManaged } = requireSession(ports, sessionId)
      if (externallyManaged)
        throw new ToolError(`${typedId('session', sessionId)} runs outside Orvane. Ask the user to end it there.`)
      // An archived session skips approval because nothing is left to do. Otherwise this is
      // narrower than the rename rule: being in the family is not enough, the session has to be
      // among the caller's children.
      if (archived || family.resolve(callerSessionId).childSessionIds.includes(sessionId)) {
        return recordAnswer(await archiveSession(sessionId))
      }
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'session-archive',
          args: sessionId,
          preconditions: {},
          facts: { kind: 'session-archive', name },
        }),
      )
    },
  })

  const archiveExecutor = defineExecutor({
    kind: 'session-archive',
    args: z.string(),
    preconditions: z.unknown(),
    recheck(sessionId) {
      const target = creation.sessionTarget(sessionId)
      return !target ? sessionGoneSentence : target.externallyManaged ? outsideSentence : null
    },
    execute: async (sessionId) => recordText(await archiveSession(sessionId)),
  })

  return { tools: [update, archive], executors: [renameExecutor, archiveExecutor] }
}
