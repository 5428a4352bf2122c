/*
 * Offers four tools that regroup changes into commits, split them off, or undo that, and the
 * executors that do the work once the person agrees. A handler only describes the step: it goes
 * through `ask`, which checks names and place and then queues an approval with the call stored in
 * it. The matching executor later reads that stored call and runs the compose service. The one
 * exception is compose_run with planOnly, which calls the service at once, and whose applyPayload
 * then feeds compose_apply.
 */
import { z } from 'zod'
import type { GitApprovalFacts } from '#common/approvals/facts.ts'
import { parseJson, recordOf, textOf, textsOf } from '#common/json/read.ts'
import { checkBranchName } from '#backend/tasks/places/branch-names.ts'
import type { ComposeWish } from '#backend/sync/compose/compose-wish.ts'
import { composeDepths } from '#backend/sync/compose/plan-compose.ts'
import { recordAnswer } from '../server/answers.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolCaller, type ToolFamily } from '../server/tool.ts'
import {
  askForGitAction,
  defineGitExecutor,
  placeArgument,
  resolveGitTarget,
  textField,
  withFollowUp,
  type GitCall,
  type GitPorts,
} from './git-approvals.ts'

/**
 * Ends the message of a failed step, so that the agent has a way on without these tools.
 */
const gitFollowUp = 'Commit with git yourself.'

/**
 * The two omitted facts are filled in by askForGitAction, which looks them up in the working copy.
 */
type ComposeFacts = Omit<GitApprovalFacts, 'placeName' | 'branch'>

const instructionsArgument = z.string().optional().describe('How the changes should be grouped and worded.')

interface Operation {
  /** The branch whose commits are regrouped, when the call names one. */
  source: string | undefined
  ofCommits: boolean
  ofChanges: boolean
  /**
   * Undefined means that the result stays in place.
   */
  target: string | undefined
  keepOriginal: boolean
}

/**
 * Turns an operation into the facts that the person is shown, and sets only those that hold. Plain
 * uncommitted changes without a target give just workingDirectory. Commits of a branch with the
 * target "tidy" give newBranch "tidy", and with keepOriginal false also replacesOriginal.
 */
const operationOf = ({ ofCommits, ofChanges, target, keepOriginal }: Operation) => ({
  ...(ofChanges && { workingDirectory: true }),
  ...(target === undefined ? ofCommits && { inPlace: true } : { newBranch: target }),
  ...(!keepOriginal && { replacesOriginal: true }),
})

/** Reads from a payload what applying it would do. Undefined when it is no valid payload. */
function operationOfPayload(applyPayload: string): Operation | undefined {
  // The facts for the approval are taken from the payload itself, so what the person reads matches
  // what will be applied, whatever the agent says about it. Text that yields no record, or a
  // record without a source, ends as undefined.
  const payload = recordOf(parseJson(applyPayload))
  // A missing target is no error: the result then counts as in place, with the original kept.
  const [source, target] = [recordOf(payload?.source), recordOf(payload?.target)]
  return (
    source && {
      source: textOf(source.type === 'branch' ? source.name : source.branch),
      ofCommits: source.type !== 'workdir',
      ofChanges: source.type === 'workdir' || source.includeWorkdir !== undefined,
      target: target?.type === 'branch' ? textOf(target.name) : undefined,
      keepOriginal: target?.preserveOriginal !== false,
    }
  )
}

/**
 * Serves both the direct plan and the executor. The executor gets a stored call whose fields have
 * no known types, so each is read afresh with the default of the input schema: only a true
 * withChanges counts, only a false keepOriginal does, and an unknown depth becomes full.
 */
const wishOf = (call: GitCall): ComposeWish => ({
  source: textField(call, 'source'),
  from: textField(call, 'from'),
  withChanges: call.withChanges === true,
  target: textField(call, 'target'),
  keepOriginal: call.keepOriginal !== false,
  exclude: textsOf(call.exclude),
  instructions: textField(call, 'instructions'),
  depth: composeDepths.find((depth) => depth === call.depth) ?? 'full',
})

/** The tools that regroup changes into commits with a model. Each step is put to the person. */
export function createComposeTools(ports: GitPorts): ToolFamily {
  // Takes the path of the working copy, so the same function serves the handlers now and the
  // executors later.
  const serviceFor = (path: string) => ports.gitServices.createComposeService(path)

  // The common way of the tools to an approval. `place` is taken out of the call because the
  // resolved target is stored instead, and the executor works with that path. `branch` is the
  // branch the step is about; without it, the checked-out one is shown.
  async function ask(
    caller: ToolCaller,
    { place, ...call }: GitCall & { place?: string | undefined },
    facts: ComposeFacts,
    branch?: string,
  ) {
    // newBranch is read as a list, so "one, two" is checked as two names. All names are checked
    // before the working copy is read or anybody is asked.
    const names = [branch, ...(facts.newBranch?.split(', ') ?? []), facts.baseBranch]
    for (const name of names) if (name !== undefined) checkBranchName(name)
    const target = resolveGitTarget(ports, caller, place)
    // Nobody should approve what cannot run.
    if (facts.kind === 'compose' || facts.kind === 'compose-split')
      await withFollowUp(gitFollowUp, () => serviceFor(target.path).requireModel())
    // Answers with the result of the approval request. The work itself is left to the executor of
    // the same kind.
    return askForGitAction(ports, caller.callerSessionId, { target, call, branch }, facts)
  }

  const run = defineTool({
    name: 'compose_run',
    description:
      "Asks the user to let a model regroup your uncommitted changes, or a branch's commits, into clean commits. compose_undo takes it back.",
    feature: 'compose',
    inputSchema: {
      place: placeArgument,
      source: z.string().optional().describe('A branch whose commits to regroup. Default: the uncommitted changes.'),
      from: z.string().optional().describe("The first commit to regroup. Default: the branch's first."),
      withChanges: z.boolean().default(false).describe('true regroups commits and uncommitted changes together.'),
      target: z
        .string()
        .optional()
        .describe('A new branch for the result, perhaps on top of a stack of others. Default: in place.'),
      keepOriginal: z
        .boolean()
        .default(true)
        .describe('false puts the new branches in the place of what they are made from.'),
      exclude: z.array(z.string().min(1)).default([]).describe('Files and folders to leave as they are.'),
      instructions: instructionsArgument,
      depth: z.enum(composeDepths).default('full').describe('quick only groups the changes.'),
      planOnly: z
        .boolean()
        .default(false)
        .describe('true changes nothing, so it asks nobody. compose_apply takes the applyPayload of its answer.'),
      intoBranches: z
        .boolean()
        .default(false)
        .describe('With planOnly: true sorts the changes into new branches, one for each concern.'),
    },
    // planOnly and intoBranches are split off here, so they never get into a stored call. A call
    // that waits for approval is always one to carry out.
    async handler({ planOnly, intoBranches, ...args }, caller) {
      const { source, from, target, keepOriginal } = args
      // Naming a source or a first commit means commits; naming nothing means the uncommitted
      // changes. So `from` alone regroups commits only, no argument at all regroups changes only,
      // and withChanges covers both.
      const ofCommits = source !== undefined || from !== undefined || args.withChanges
      const ofChanges = args.withChanges || !ofCommits
      if (!planOnly) {
        // The facts have to name the new branches, and here the names would come only from the
        // plan.
        if (intoBranches)
          throw badArgument('Nobody can approve branches without a name. Plan them first, with planOnly.')
        return ask(
          caller,
          args,
          { kind: 'compose', ...operationOf({ source, ofCommits, ofChanges, target, keepOriginal }) },
          source,
        )
      }
      // A plan does not pass through `ask`, so the names and the place are checked here.
      for (const name of [source, target]) if (name !== undefined) checkBranchName(name)
      const { path } = resolveGitTarget(ports, caller, args.place)
      // intoBranches is added only for a plan. The executor builds its wish from wishOf alone.
      const wish = { ...wishOf(args), intoBranches }
      // The caller's signal goes along, since the planning runs while the tool call is still open.
      return recordAnswer(await withFollowUp(gitFollowUp, () => serviceFor(path).plan(wish, caller.signal)))
    },
  })

  const apply = defineTool({
    name: 'compose_apply',
    description: 'Asks the user to apply what compose_run planned.',
    feature: 'compose',
    inputSchema: {
      place: placeArgument,
      applyPayload: z.string().describe('The applyPayload of a planOnly answer of compose_run, unchanged.'),
      commits: z.array(z.string()).min(1).optional().describe('Only these commit ids of the plan. Default: all.'),
    },
    handler({ place, applyPayload: planned, commits }, caller) {
      // Read before anything else, so an unusable payload is refused without asking the person.
      const operation = operationOfPayload(planned)
      if (!operation)
        throw badArgument('That is no applyPayload. Pass the one from the answer of compose_run, unchanged.')
      // The chosen ids replace applyCommitIds and the rest of the payload is kept. Without a
      // choice the text goes on exactly as it came. Source and target are not touched, so the
      // operation read above still fits.
      const applyPayload = commits
        ? JSON.stringify({ ...recordOf(parseJson(planned)), applyCommitIds: commits })
        : planned
      // The source is passed as the branch, so its commit is noted too, and a move of it before
      // the answer stops the step.
      return ask(
        caller,
        { place, applyPayload },
        { kind: 'compose-apply', ...operationOf(operation) },
        operation.source,
      )
    },
  })

  const split = defineTool({
    name: 'compose_split',
    description: "Asks the user to split part of your branch's commits off into a new branch, stacked with it.",
    feature: 'compose',
    inputSchema: {
      place: placeArgument,
      branchName: z.string().describe('The name of the new branch.'),
      baseBranch: z.string().optional().describe("Where the commits begin. Default: the branch's merge target."),
      instructions: z.string().optional().describe('Which changes go to the new branch.'),
    },
    // No branch is passed, so the approval is about the checked-out one. Both names go into the
    // facts, where `ask` finds and checks them.
    handler: (args, caller) =>
      ask(caller, args, { kind: 'compose-split', newBranch: args.branchName, baseBranch: args.baseBranch }),
  })

  const undo = defineTool({
    name: 'compose_undo',
    description: 'Asks the user to undo a composition or a split.',
    feature: 'compose',
    inputSchema: {
      place: placeArgument,
      undoId: z.string().min(1).describe('The undoId of its outcome.'),
      force: z.boolean().default(false).describe('true undoes it even when later work would be lost.'),
    },
    // The undoId travels in the stored call; the facts tell the person only whether the undo is
    // forced.
    handler: (args, caller) => ask(caller, args, { kind: 'compose-undo', force: args.force }),
  })

  // One executor for each kind that the handlers ask for. A kind without its partner here could be
  // asked for but not carried out. The status stands before the spread, so a status in the
  // service's own answer would take its place.
  const executors = [
    defineGitExecutor(ports, 'compose', serviceFor, async (service, call) => ({
      status: 'applied',
      ...(await service.compose(wishOf(call))),
    })),
    defineGitExecutor(ports, 'compose-apply', serviceFor, async (service, call) => ({
      status: 'applied',
      ...(await service.apply(textField(call, 'applyPayload') ?? '')),
    })),
    defineGitExecutor(ports, 'compose-split', serviceFor, async (service, call) => ({
      status: 'split',
      ...(await service.split({
        branchName: textField(call, 'branchName') ?? '',
        baseBranch: textField(call, 'baseBranch'),
        instructions: textField(call, 'instructions'),
      })),
    })),
    defineGitExecutor(ports, 'compose-undo', serviceFor, async (service, call) => ({
      status: 'undone',
      ...(await service.undo(textField(call, 'undoId') ?? '', call.force === true)),
    })),
  ]
  return { tools: [run, apply, split, undo], executors }
}
