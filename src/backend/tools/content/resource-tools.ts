/*
 * Builds the tools that attach and detach files, link and unlink addresses, refresh links and
 * archive what a task holds. Each handler resolves the target task first, then hands the work to
 * the content port or the link refresher. Attaching files and updating links are refused outside
 * the caller's family, while detaching and archiving turn into approval requests there. Such a
 * request stores the arguments along with the facts they rested on, and the matching executor
 * compares those facts with the present state before it does the work.
 */
import { resolve } from 'node:path'
import { z } from 'zod'
import type { TaskContentPort } from '../ports/content/task-content-port.ts'
import type { AgentLinkRefresher } from '../ports/links/agent-link-refresher.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { checkTask, targetStatusSchema } from '../tasks/task-check.ts'
import { resolveTaskId, taskIdArgument } from '../tasks/task-target.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { isInFamily, requireFamily, requireTask, type ContentGround } from './content-ports.ts'

export interface ResourcePorts extends ContentGround {
  content: TaskContentPort
  refreshLinks: AgentLinkRefresher
}

const resourceArchiveIdsMax = 50
const maxItemsPerCall = 20

/**
 * Drops only empty arrays, and only at the top level: a record with one attached entry and an
 * empty list of failures keeps just the first. Zero, false and empty strings stay, since they can
 * be real answers.
 */
const withoutEmptyLists = (record: object) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => !Array.isArray(value) || value.length > 0))

/** The tools for the files and links of a task, and for archiving anything that it holds. */
export function createResourceTools(ports: ResourcePorts): ToolFamily {
  const { db, approvals, content, refreshLinks } = ports

  const attachFiles = defineTool({
    name: 'task_file_attach',
    description: "Attaches files, such as a screenshot or a report, to a task, for the user and the task's sessions.",
    inputSchema: {
      taskId: taskIdArgument,
      paths: z
        .array(z.string().min(1))
        .min(1)
        .max(maxItemsPerCall)
        .describe('Paths of files, absolute or from your working folder.'),
      copy: z.boolean().optional().describe('true saves a copy with the task; use it for temporary files.'),
    },
    async handler({ taskId: task, paths, copy }, { callerSessionId, worktreePath }) {
      const taskId = resolveTaskId(db, callerSessionId, task)
      requireFamily(ports, callerSessionId, taskId)
      // Relative paths belong to the caller's worktree, not to the folder this process runs in:
      // "out/a.png" in /work/x becomes /work/x/out/a.png. An absolute path comes through resolve
      // still pointing to the same place. Without a worktree the paths are passed on as given.
      const absolute = paths.map((path) => (worktreePath ? resolve(worktreePath, path) : path))
      const answer = await content.fileAttach(callerSessionId, taskId, { paths: absolute, copy })
      return recordAnswer(withoutEmptyLists(answer))
    },
  })

  const detachFiles = defineTool({
    name: 'task_file_detach',
    description:
      'Detaches files from a task. A saved copy is deleted with it, so the user is asked; task_resource_archive only sets a file aside.',
    inputSchema: {
      taskId: taskIdArgument,
      fileIds: z.array(z.string()).min(1).max(maxItemsPerCall).describe('The files (file:…), from task_get.'),
    },
    async handler({ taskId: task, fileIds }, { callerSessionId }) {
      // Uses requireTask and not requireFamily, because a foreign task is not refused here but
      // leads to a question for the user. The status read now becomes part of what the approval
      // depends on.
      const { id: taskId, status } = requireTask(db, resolveTaskId(db, callerSessionId, task))
      // Duplicates are removed after parsing, so two spellings that parse to the same raw id count
      // once.
      const ids = [...new Set(fileIds.map((id) => parseToolId(id, 'file', 'fileIds').raw))]
      const held = content.fileFacts(taskId)
      // The port lists files under typed ids, so the raw id is wrapped again to compare. One
      // unknown id ends the whole call before any file is detached.
      const files = ids.map((raw) => {
        const file = held.find(({ id }) => id === typedId('file', raw))
        if (!file) throw unknownId('file', raw, 'task_get')
        return { ...file, raw }
      })
      // A saved copy that is still on disk would be lost, so even the caller's own family has to
      // ask. If one of three files is such a copy, the request covers all three; if the owned ones
      // are already missing, a family member detaches at once.
      const deletesCopy = files.some(({ owned, missing }) => owned && !missing)
      if (!deletesCopy && isInFamily(ports, callerSessionId, taskId)) {
        return recordAnswer({ detached: await content.fileDetach(taskId, ids, false) })
      }
      // Records which copies were already gone when the user was asked, because for those the
      // approval did not cover the loss of a file. The recheck looks for any that have come back.
      const missingFileIds = files.filter(({ owned, missing }) => owned && missing).map(({ raw }) => raw)
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'task-file-detach',
          args: { taskId, ids },
          preconditions: { missingFileIds, targetStatus: { id: taskId, status } },
          facts: { kind: 'task-file-detach', name: files.map(({ name }) => name).join(', ') },
        }),
      )
    },
  })

  const detachExecutor = defineExecutor({
    kind: 'task-file-detach',
    args: z.object({ taskId: z.string(), ids: z.array(z.string()) }),
    preconditions: z.object({
      missingFileIds: z.array(z.string()).default([]),
      targetStatus: targetStatusSchema,
    }),
    // The task is compared first, and its message wins over the one about files. After that, a
    // copy listed as missing that is present again stops the detaching, since running it would now
    // delete something the user was not told about. Null lets the approval proceed.
    recheck({ taskId }, { missingFileIds, targetStatus }) {
      const moved = checkTask(db, targetStatus)
      if (moved) return moved
      const shownGone = new Set(missingFileIds.map((id) => typedId('file', id)))
      const back = content.fileFacts(taskId).filter(({ id, missing }) => shownGone.has(id) && !missing)
      if (back.length === 0) return null
      return `A saved copy shown as already gone is back on disk now: ${back.map(({ name }) => name).join(', ')}.`
    },
    execute: async ({ taskId, ids }) => recordText({ detached: await content.fileDetach(taskId, ids, true) }),
  })

  const updateLinks = defineTool({
    name: 'task_link_update',
    description:
      "Links issues, pull requests or web pages to a task, or unlinks them. Pull requests of the task's branches are linked by themselves.",
    inputSchema: {
      taskId: taskIdArgument,
      attach: z
        .array(
          z.strictObject({
            url: z.string().describe('An http or https address.'),
            kind: z.enum(['issue', 'pr', 'url']).optional().describe('Only when the address does not tell.'),
            provider: z.string().optional().describe('Only when the address does not tell, e.g. githubEnterprise.'),
            title: z.string().optional().describe('What to call it.'),
          }),
        )
        .max(maxItemsPerCall)
        .optional()
        .describe('Links to add.'),
      detach: z.array(z.string()).max(maxItemsPerCall).optional().describe('Urls to unlink, from task_get.'),
    },
    // The defaults let either list be left out, and the sum catches both being absent or empty
    // before the task is looked up. The limit applies to each list by itself, so one call may
    // carry 20 links to add and 20 to remove.
    async handler({ taskId: task, attach = [], detach = [] }, { callerSessionId }) {
      if (attach.length + detach.length === 0) throw badArgument('Pass attach or detach, with at least one link.')
      const taskId = resolveTaskId(db, callerSessionId, task)
      requireFamily(ports, callerSessionId, taskId)
      return recordAnswer(withoutEmptyLists(await content.linkUpdate(callerSessionId, taskId, { attach, detach })))
    },
  })

  const refresh = defineTool({
    name: 'task_link_refresh',
    description:
      "Reads a task's pull requests and issues from their hosts now, and finds new pull requests of its branches. Call it once after opening one; to follow one, use pr_watch.",
    readOnly: true,
    inputSchema: { taskId: taskIdArgument },
    handler: async ({ taskId }, { callerSessionId }) =>
      recordAnswer(await refreshLinks(resolveTaskId(db, callerSessionId, taskId))),
  })

  const archiveArgs = z.object({ taskId: z.string(), ids: z.array(z.string()), restore: z.boolean() })

  // Shared by the direct path and the approved executor. Items can be skipped one by one without
  // failing the call, so the answer names both groups; a skipped entry with id "note:4" and reason
  // "gone" reads "note:4 (gone)".
  function resourceArchive(sessionId: string, { taskId, ids, restore }: z.infer<typeof archiveArgs>) {
    const { applied, skipped } = content.resourceArchive(sessionId, taskId, ids, restore)
    return { applied, skipped: skipped.map(({ id, reason }) => `${id} (${reason})`) }
  }

  const archive = defineTool({
    name: 'task_resource_archive',
    description:
      "Archives files, folders, notes or links of a task, or restores them. Archived ones are kept, and left out of its agents' context. Outside your family the user is asked.",
    inputSchema: {
      taskId: taskIdArgument,
      ids: z
        .array(z.string())
        .min(1)
        .max(resourceArchiveIdsMax)
        .describe(`One to ${resourceArchiveIdsMax} file:, folder: or note: ids from task_get, or link urls.`),
      restore: z.boolean().optional().describe('true brings archived items back instead of archiving. Default false.'),
    },
    handler({ taskId: task, ids: given, restore = false }, { callerSessionId }) {
      const { id: taskId, name: taskName, status } = requireTask(db, resolveTaskId(db, callerSessionId, task))
      // The ids are trimmed but not parsed, because link urls are allowed among them. Trimming
      // comes before the set, so " note:1" and "note:1" count as one, and the count shown to the
      // user is the number left after that.
      const args = { taskId, ids: [...new Set(given.map((id) => id.trim()))], restore }
      // Unlike detaching, archiving keeps the item and can be undone with restore, so inside the
      // family no question is asked.
      if (isInFamily(ports, callerSessionId, taskId)) return recordAnswer(resourceArchive(callerSessionId, args))
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'task-resource-archive',
          args,
          preconditions: { targetStatus: { id: taskId, status } },
          facts: { kind: 'task-resource-archive', taskId, taskName, restore, count: args.ids.length },
        }),
      )
    },
  })

  const archiveExecutor = defineExecutor({
    kind: 'task-resource-archive',
    args: archiveArgs,
    preconditions: z.object({ targetStatus: targetStatusSchema }),
    // Only the task's state is compared. The single items are not looked at again here; those that
    // the port skips show up in the executor's answer.
    recheck: (_args, { targetStatus }) => checkTask(db, targetStatus),
    execute: (args, requesterSessionId) => recordText(resourceArchive(requesterSessionId, args)),
  })

  // The kind of each executor has to equal the kind its handler puts in the request, as that
  // shared name is what ties an approval to the code that carries it out.
  return {
    tools: [attachFiles, detachFiles, updateLinks, refresh, archive],
    executors: [detachExecutor, archiveExecutor],
  }
}
