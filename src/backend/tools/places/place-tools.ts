/*
 * Builds the tools that list repositories and that add, detach, retarget or delete the places of a
 * task. Creating, attaching and detaching pass through `taskToChange`, which decides whether the
 * caller may touch the task. Texts that name a place are turned into ids here, and `places` then
 * does the work. Deletion stands apart: its tool files a request for approval, and its executor
 * acts on it later.
 */
import { z } from 'zod'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import { listAnswer, recordAnswer } from '../server/answers.ts'
import { cutPage, detailArgument, pagingArguments } from '../server/paging.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { resolveTaskId, taskIdArgument } from '../tasks/task-target.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'
import { ToolError } from '../tool-error.ts'
import type { AttachTarget } from '../ports/places/places-port.ts'
import { looksLikeNameOrPath, type PlaceToolPorts } from './place-ports.ts'
import { createWorktreeDeleteTool } from './worktree-delete.ts'

const repoArgument = z.string().describe('The repository: its id or name from repo_list.')

/** The tools for repositories, and for the worktrees and folders of a task. */
export function createPlaceTools(ports: PlaceToolPorts): ToolFamily {
  const { db, creation, family, places } = ports

  /**
   * The task whose places a call may change. No approval covers these changes, so tasks outside the caller's family are
   * refused.
   */
  function taskToChange(callerSessionId: string, argument: string | undefined): string {
    const taskId = resolveTaskId(db, callerSessionId, argument)
    const id = typedId('task', taskId)
    // The family comes before the status, so a task outside it gets this refusal even when it is
    // archived.
    if (!family.resolve(callerSessionId).taskIds.has(taskId)) {
      throw new ToolError(
        `${id} is outside your family, so you can't change its places. Adopt it with task_family_update, or ask the user.`,
      )
    }
    if (db.getTaskSummary(taskId)?.status !== 'archived') return taskId
    throw new ToolError(`${id} is archived. Restore it with task_update status:"active" first.`)
  }

  const list = defineTool({
    name: 'repo_list',
    description:
      'Lists the repositories and folders that the user has added. Nothing runs in one marked trusted:false until the user trusts it.',
    readOnly: true,
    inputSchema: {
      query: z.string().optional().describe('Words that the name, path or an alias must hold.'),
      detail: detailArgument,
      ...pagingArguments(),
    },
    handler(args, { callerSessionId }) {
      const { header, rows } = cutPage('repo_list', places.repoList(callerSessionId, args), args)
      return listAnswer(header, rows)
    },
  })

  const create = defineTool({
    name: 'worktree_create',
    description:
      'Makes a git worktree and adds it to a task, for work in another repository or on another branch. Use it in place of `git worktree add`.',
    inputSchema: {
      repo: repoArgument,
      branchName: z
        .string()
        .optional()
        .describe("A new branch, or an existing one to check out. Default: from the task's name."),
      baseBranch: z
        .string()
        .optional()
        .describe("Where a new branch starts. Default: the repository's default branch."),
      taskId: taskIdArgument,
    },
    async handler({ repo, taskId, ...branches }, { callerSessionId }) {
      // The repository and the task are both settled before `worktreeCreate` is called, so a
      // refusal of either one leaves no worktree behind.
      const request = { repoId: places.resolveLocation(repo, 'repo').id, ...branches }
      return recordAnswer(await places.worktreeCreate(callerSessionId, taskToChange(callerSessionId, taskId), request))
    },
  })

  function readAttachTarget({
    place,
    repo,
    path,
    folder,
  }: Partial<Record<'place' | 'repo' | 'path' | 'folder', string>>): AttachTarget {
    // `repo` and `path` count as one form, so the length alone would let a lone `repo` through.
    // The second test catches that: `repo` without `path` gives one form but is refused. `place`
    // with `folder` gives two forms and is refused by the first.
    const forms = [place, repo ?? path, folder].filter((given) => given !== undefined)
    if (forms.length !== 1 || (repo === undefined) !== (path === undefined)) {
      throw badArgument('Pass exactly one of: place, repo with path, or folder.')
    }
    if (folder !== undefined) return { folderId: places.resolveLocation(folder, 'folder').id }
    // Both are set here: neither `place` nor `folder` was given, and the check above lets `repo`
    // and `path` pass only together.
    if (place === undefined) return { repoId: places.resolveLocation(repo!, 'repo').id, path: path! }
    // A typed id is read here, also one of a folder. Any other text, such as `repo@branch` or a
    // path, goes on unread as `place`.
    return readPlaceId(place) ?? { place }
  }

  const attach = defineTool({
    name: 'worktree_attach',
    description: 'Adds an existing worktree or a folder to a task. Pass place, or repo with path, or folder.',
    inputSchema: {
      place: z.string().optional().describe('A worktree that Orvane knows: worktree:…, repo@branch or its path.'),
      repo: repoArgument.optional(),
      path: z.string().optional().describe('With repo: a path from `git worktree list`.'),
      folder: z.string().optional().describe('A folder: its id or name from repo_list.'),
      taskId: taskIdArgument,
    },
    async handler({ taskId, ...target }, { callerSessionId }) {
      // Comes first, so that a caller who may not change the task is refused before its target is
      // read.
      const id = taskToChange(callerSessionId, taskId)
      return recordAnswer(await places.worktreeAttach(callerSessionId, id, readAttachTarget(target)))
    },
  })

  // Finds what a text means for one task, and the key of the result tells the caller which kind of
  // place it is. Typed ids are read first, since they need no lookup, then planned places, then
  // the places that `creation` can resolve.
  function choosePlace(
    taskId: string,
    text: string,
  ): { worktreeId: string } | { folderId: string } | { repoId: string } {
    const byId = readPlaceId(text)
    if (byId) return byId
    // A planned place is identified by its repository and not by a worktree id, hence the separate
    // `repoId` result.
    const repoId = creation.resolvePlannedPlace(taskId, text)
    if (repoId) return { repoId }
    try {
      const { worktreeId } = creation.resolvePlace(taskId, text, 'place')
      // The id found may stand for a folder, so it is read once more. An id without a prefix
      // yields undefined there and is taken as a worktree's.
      return readPlaceId(worktreeId) ?? { worktreeId }
    } catch (err) {
      // A name or path that was not found has no other reading, so its error stands. A bare row
      // such as `3f2a9c0d1b2e`, with its twelve hexadecimal digits, may still be a worktree id and
      // is passed on as one.
      if (looksLikeNameOrPath(text)) throw err
      return { worktreeId: parseToolId(text, 'worktree', 'place').raw }
    }
  }

  const detach = defineTool({
    name: 'worktree_detach',
    description: 'Takes a worktree, a folder or a planned worktree off a task. Nothing is deleted from disk.',
    inputSchema: { place: z.string().describe('Its id, name or path from task_get.'), taskId: taskIdArgument },
    async handler(args, { callerSessionId }) {
      const taskId = taskToChange(callerSessionId, args.taskId)
      const place = choosePlace(taskId, args.place.trim())
      // Each kind of place has its own way off a task, and the worktree is what remains after the
      // two checks.
      if ('repoId' in place) return recordAnswer(places.plannedPlaceDetach(taskId, place.repoId))
      if ('folderId' in place) return recordAnswer(await places.folderDetach(callerSessionId, taskId, place.folderId))
      return recordAnswer(await places.worktreeDetach(callerSessionId, taskId, place.worktreeId))
    },
  })

  const mergeTarget = defineTool({
    name: 'worktree_merge_target',
    description:
      "Tells Orvane which branch a worktree's work will merge into, so that its diffs compare against the right base. Call it when that is not task_get's mergeTarget, as for a stacked branch.",
    inputSchema: {
      target: z.string().describe('The branch, such as origin/release.'),
      place: z.string().optional().describe('A worktree of your task: id, name or path. Default: the one you work in.'),
    },
    async handler({ target, place }, { callerSessionId, worktreePath }) {
      // Without `place`, the path of the worktree in which the session works is used.
      const { path, name } = places.resolvePlaceArg(callerSessionId, place ?? worktreePath)
      // The attempt to record comes before the checks below, which judge its report and not the
      // argument.
      const report = await places.worktreeRecordMergeTarget(path, target.trim())
      const { branch } = report
      // A target that the user saved outranks the agent's, so this is an answer with a hint and
      // not an error.
      if (report.kind === 'saved-target-wins') {
        const hint = `The user saved ${report.saved} as the merge target, which stays. If that is wrong, tell the user.`
        return recordAnswer({ name, branch, mergeTarget: report.saved, unchanged: true, hint })
      }
      const { recorded, previous = null, effective } = report
      if (!branch) throw new ToolError(`${name} is on no branch. Check one out first.`)
      // Not recorded can also mean that nothing had to change. Asked for `origin/release`, an
      // effective `origin/release` is answered as unchanged, while an effective `origin/main`
      // means that the request had no effect and is refused.
      if (!recorded && effective !== undefined && effective !== report.mergeTarget) {
        throw badArgument(
          `${report.mergeTarget} was not recorded. Pass a branch that exists here; fetch it first if need be.`,
        )
      }
      // `from` is null when the report names no previous target.
      const change = recorded
        ? { changed: { mergeTarget: { from: previous, to: report.mergeTarget } } }
        : { unchanged: true }
      return recordAnswer({ name, branch, mergeTarget: effective, ...change })
    },
  })

  // Tool and executor must be registered together, since the tool alone only files a request that
  // the executor carries out.
  const deletion = createWorktreeDeleteTool(ports)
  return { tools: [list, create, attach, detach, mergeTarget, deletion.tool], executors: [deletion.executor] }
}

/** Reads the id of a place. A folder's place id begins with `direct:`, and never names a worktree. */
function readPlaceId(argument: string): { worktreeId: string } | { folderId: string } | undefined {
  const text = argument.trim()
  // The prefix is stripped first, so that `worktree:direct:…` and `direct:…` are both read as a
  // folder. Testing for `worktree:` before this would take the first for a worktree.
  const folder = text.startsWith('folder:') ? text : folderIdOfWorktreeId(text.replace(/^worktree:/, ''))
  if (folder !== undefined) return { folderId: parseToolId(folder, 'folder', 'place').raw }
  // A text without a known prefix gives undefined, and each caller decides what it may mean.
  return text.startsWith('worktree:') ? { worktreeId: parseToolId(text, 'worktree', 'place').raw } : undefined
}
