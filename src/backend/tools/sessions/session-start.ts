/*
 * Lets an agent start another one on a task, and asks the user first when the start needs it. The
 * tool resolves the ids it was given and calls creation.sessionStart: a started session is
 * answered at once, and any other answer is filed as an approval request with the resolved
 * arguments and what has to be approved. Once approved, the executor rechecks the task's status
 * and calls sessionStart again, now with the approved mode and family flag. Both ways end in
 * describeStart, so a started session is described alike with or without an approval.
 */
import { z } from 'zod'
import { permissionLevels } from '#common/records/permission-level.ts'
import { startRoles } from '#common/records/session-origin.ts'
import { recordAnswer, recordText } from '../server/answers.ts'
import { approvalToolResult, badArgumentsSentence, defineExecutor } from '../server/gated.ts'
import { defineTool } from '../server/tool.ts'
import { checkTask, targetStatusSchema } from '../tasks/task-check.ts'
import { resolveTaskId, taskIdArgument } from '../tasks/task-target.ts'
import { parseToolId } from '../text/tool-ids.ts'
import type { SessionToolPorts } from './session-ports.ts'

const level = z.enum(permissionLevels)
const text = (description: string) => z.string().optional().describe(description)

/**
 * Shared by the newPlace of the tool and the stored one. Those two differ only in how they name
 * the repository: repo as the agent gave it, repoId once resolved.
 */
const branches = {
  branchName: text("Its new branch. Default: from the task's name."),
  baseBranch: text("Where that starts. Default: the repository's default branch."),
}

/** The arguments that are stored as the agent gave them. */
const plainArguments = {
  prompt: text("What it is to do. It sees nothing of your conversation. Default: the task's prompt."),
  name: text('A short name for the session.'),
  role: z
    .enum(startRoles)
    .optional()
    .describe('delegate: does part of your work and reports. reviewer: checks it and reports. handoff: takes it over.'),
  reason: text('Why you start it, in a sentence, for the user.'),
  place: text("One of the task's places, by id or name. Default: yours, or its only one."),
  agentId: text('An agent from agent_list. Default: the same as you.'),
  preset: text('A preset from agent_list.'),
  modelId: text('A model from agent_list with agentId.'),
  effort: text('An effort of that model.'),
  mode: level.optional().describe('How freely it may act. Default: as you. More than you may needs the user.'),
  strategy: z
    .enum(['acp', 'terminal'])
    .optional()
    .describe("acp (default): a chat. terminal: the agent's own program."),
  taskContext: z.boolean().optional().describe("false: it gets none of the task's notes and files."),
}

/**
 * The stored form of a request, as the executor reads it back. Ids are resolved by then, and
 * notify is a definite boolean because the handler has applied its default. The last four fields
 * don't come from the agent: the handler copies them from the answer that asked for an approval.
 */
const startArgs = z.object({
  ...plainArguments,
  taskId: z.string().nullable(),
  notify: z.boolean(),
  accountId: z.string().optional(),
  newPlace: z.object({ repoId: z.string(), ...branches }).optional(),
  modeApproved: level.optional(),
  outsideFamily: z.literal(true).optional(),
  launchLevel: level.nullish(),
  launchModeId: z.string().nullish(),
})

export function createSessionStartTool({ db, approvals, creation, inbox, places }: SessionToolPorts) {
  function describeStart(starterId: string, { sessionId, row }: { sessionId: string; row: object }, notify: boolean) {
    // Stands before the check for a failed delivery, so it also runs for a start that failed.
    if (!notify) inbox.muteRest(starterId, sessionId)
    const delivery = 'promptDelivery' in row ? row.promptDelivery : undefined
    if (delivery === 'failed') return { ...row, hint: 'It could not start. Tell the user, or start another agent.' }
    const hints = [
      delivery === 'waiting_for_user' && 'Its prompt waits until the user answers a dialog in its terminal.',
      notify &&
        "Its report, or word that it came to rest, reaches your inbox and wakes you. Don't poll: go on, or end your turn.",
    ]
    // The false entries are dropped. With none left the join gives an empty text, which becomes
    // undefined, so a quiet start without a waiting prompt has no hint.
    return { ...row, hint: hints.filter(Boolean).join(' ') || undefined }
  }

  const tool = defineTool({
    name: 'session_start',
    description:
      'Starts another agent on a task, and answers at once. Sessions in one place share its files: for work that changes them, pass newPlace or make a task with task_create. Asks the user for a task outside your family, or a freer mode than yours.',
    inputSchema: {
      taskId: taskIdArgument,
      ...plainArguments,
      newPlace: z
        .strictObject({ repo: z.string().describe('Id or name from repo_list.'), ...branches })
        .optional()
        .describe('In place of place: a new worktree for it.'),
      accountId: text('An account of that agent (account:…) from agent_list.'),
      notify: z
        .boolean()
        .optional()
        .describe('Wake you when it comes to rest. Default: true, but false for a handoff.'),
    },
    async handler({ notify: given, ...args }, { callerSessionId }) {
      // A given value wins, also false. Otherwise the role handoff gives false, and another role
      // or none gives true.
      const notify = given ?? args.role !== 'handoff'
      // repo is split off because repoId replaces it. Without newPlace the empty object leaves
      // repo undefined, which the request below tests for.
      const { repo, ...branchFields } = args.newPlace ?? {}
      const request = {
        ...args,
        taskId: resolveTaskId(db, callerSessionId, args.taskId),
        accountId: args.accountId && parseToolId(args.accountId, 'account', 'accountId').raw,
        newPlace: repo === undefined ? undefined : { repoId: places.resolveLocation(repo, 'repo').id, ...branchFields },
      }
      // This call carries no approval, so its answer tells whether the start went ahead or what
      // the user has to decide.
      const answer = await creation.sessionStart(callerSessionId, request)
      if (answer.kind === 'started') return recordAnswer(describeStart(callerSessionId, answer, notify))
      const { mode, outsideFamily, launchLevel, launchModeId, task: targetStatus, facts } = answer
      // Null and false become undefined to fit startArgs, where modeApproved takes no null and
      // outsideFamily only true. The two launch fields may be null there and pass as they are.
      const approved = {
        modeApproved: mode ?? undefined,
        outsideFamily: outsideFamily || undefined,
        launchLevel,
        launchModeId,
      }
      // The order of the spreads matters: facts.prompt stands last, so it replaces the prompt of
      // the request, also when the agent gave none.
      return approvalToolResult(
        approvals.request({
          requesterSessionId: callerSessionId,
          kind: 'session-start-mode',
          // The task's own prompt may be another one by the time the person has read this one.
          args: { ...request, notify, ...approved, prompt: facts.prompt },
          preconditions: { targetStatus },
          facts,
        }),
      )
    },
  })

  const executor = defineExecutor({
    kind: 'session-start-mode',
    args: startArgs,
    preconditions: z.object({ targetStatus: targetStatusSchema }),
    // Compares the task's status with the one filed with the request. A text stops the start, null
    // lets it go on.
    recheck: (_args, { targetStatus }) => checkTask(db, targetStatus),
    async execute({ notify, outsideFamily, launchLevel, launchModeId: _modeId, ...request }, requester) {
      // An approval for a task outside the family is not one for a mode. The requested mode stands
      // in for a missing modeApproved only when outsideFamily is not set; otherwise it stays
      // undefined and sessionStart decides on the mode again.
      const modeApproved = request.modeApproved ?? (outsideFamily ? undefined : request.mode)
      if (!outsideFamily && !modeApproved) throw new Error(badArgumentsSentence)
      const answer = await creation.sessionStart(requester, {
        ...request,
        modeApproved,
        taskApproved: outsideFamily,
        levelShown: launchLevel ?? undefined,
      })
      if (answer.kind === 'started') return recordText(describeStart(requester, answer, notify))
      // Even an approved start can be answered with a need for approval, for example when another
      // mode is needed by now. This is thrown and not filed again, so the agent has to ask anew.
      throw new Error(
        answer.mode
          ? `The mode needed for this start changed to ${answer.mode}. Ask again.`
          : 'This start needs a new approval. Ask again.',
      )
    },
  })

  return { tool, executor }
}
