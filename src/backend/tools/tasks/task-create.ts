/*
 * Creates a task in the caller's family and puts it into a group if one was named. File paths,
 * places and the group are checked before creation.taskCreate runs, so a mistake in them leaves no
 * task behind. The move into the group comes last because it needs the new task's id, and if it
 * fails the task is still answered, with the error beside it.
 */
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { errorMessage } from '#common/text/error-message.ts'
import { workingCopies } from '#backend/tasks/launch/task-creation.ts'
import { recordAnswer } from '../server/answers.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool } from '../server/tool.ts'
import { parseToolId } from '../text/tool-ids.ts'
import { applyGroupChoice, resolveGroupChoice } from './group-choice.ts'
import type { TaskToolPorts } from './task-ports.ts'

/**
 * Strict, so a misspelt key is refused. If it were dropped, the place would quietly get the
 * default branch or working copy.
 */
const placeSchema = z.strictObject({
  repo: z.string().optional().describe('A repository: id or name from repo_list.'),
  folder: z.string().optional().describe('Or a folder from repo_list.'),
  branchName: z.string().optional().describe("Its new branch. Default: from the task's name."),
  baseBranch: z.string().optional().describe("Where that starts. Default: the repository's default branch."),
  workingCopy: z
    .enum(workingCopies)
    .optional()
    .describe("worktree (default): one of its own. current-branch: the user's own checkout, as it is."),
})

export function createTaskCreateTool({ creation, places, taskGroups }: TaskToolPorts) {
  function readPlace({ repo, folder, ...place }: z.infer<typeof placeSchema>, index: number) {
    // An empty text counts as not given, so an empty repo beside a folder is read as the folder.
    // The index in these messages starts at 0: the second place is places[1].
    if (repo && folder) throw badArgument(`places[${index}] names both repo and folder. Pass only one of them.`)
    if (repo) return { locationId: places.resolveLocation(repo, 'repo').id, ...place }
    if (folder) return { locationId: places.resolveLocation(folder, 'folder').id, ...place }
    throw badArgument(`places[${index}] names no repo or folder. Pass repo or folder, found with repo_list.`)
  }

  return defineTool({
    name: 'task_create',
    description:
      'Creates a task in your family, for work that needs its own branch or should wait. It starts no agent: call session_start with its id, which also makes its worktree.',
    inputSchema: {
      prompt: z
        .string()
        .describe('What is to be done. Its agent sees nothing of your conversation, so say all it needs.'),
      name: z.string().optional().describe('A short name. Default: from the prompt.'),
      places: z.array(placeSchema).optional().describe('Where it works. Without any it has only a folder of its own.'),
      group: z.string().optional().describe('A task group: group:… or a name. A new name makes the group.'),
      notes: z
        .array(z.strictObject({ title: z.string().optional(), content: z.string() }))
        .optional()
        .describe('Markdown notes for its agents.'),
      links: z.array(z.string()).optional().describe('URLs of issues, pull requests or pages.'),
      files: z.array(z.string()).optional().describe('Absolute paths of files to attach.'),
      relation: z
        .enum(['subtask-of', 'parent-of', 'follow-up-of', 'followed-up-by', 'related-to'])
        .optional()
        .describe('What the new task is to yours.'),
      reason: z.string().optional().describe('Why they are related, in a sentence.'),
    },
    async handler({ group, links, ...request }, { callerSessionId }) {
      if (request.prompt.trim() === '') throw badArgument('prompt is blank. Pass what the task is to do.')
      // One relative path is enough to refuse the call, and the first is named: "notes/a.md"
      // fails, "/home/notes/a.md" passes.
      const relative = request.files?.find((path) => !isAbsolute(path))
      if (relative !== undefined)
        throw badArgument(`${JSON.stringify(relative)} in files is relative. Pass an absolute path.`)
      // map hands readPlace the index for its messages. A place that names both or neither of repo
      // and folder throws here, while there is no task yet.
      const targets = request.places?.map(readPlace)
      // An ambiguous name or an unknown group id also has to stop the call before the task exists.
      // A missing group is passed as an empty text, which gives the choice leave.
      const choice = resolveGroupChoice(taskGroups, group ?? '')
      const created = await creation.taskCreate(callerSessionId, {
        ...request,
        places: targets,
        links: links?.map((url) => ({ url })),
      })
      const hint = `No agent works on it yet. To start one: session_start taskId:"${created.id}".`
      if (choice.kind === 'leave') return recordAnswer({ ...created, hint })
      try {
        // The created id has the typed form that agents see, while the group functions take the
        // raw one.
        const joined = applyGroupChoice(taskGroups, parseToolId(created.id, 'task', 'id').raw, choice)
        return recordAnswer({ ...created, group: joined, hint })
      } catch (err) {
        // The task exists by now. A thrown error would read as if nothing had been created and
        // could lead the agent to create it twice, so the failure is added after the errors that
        // taskCreate reported.
        return recordAnswer({
          ...created,
          errors: [...(created.errors ?? []), { group, error: errorMessage(err) }],
          hint,
        })
      }
    },
  })
}
