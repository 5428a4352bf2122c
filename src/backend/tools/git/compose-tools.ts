import { z } from 'zod'
import type { GitApprovalFacts } from '#common/approvals/facts.ts'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { checkBranchName } from '#backend/tasks/places/branch-names.ts'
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
import { composeDepths } from './git-services.ts'

type ComposeFacts = Omit<GitApprovalFacts, 'placeName' | 'branch'>

const instructionsArgument = z.string().optional().describe('How the changes should be grouped and worded.')

const operationOf = (source: string | undefined, target: string | undefined) => ({
  ...(source === undefined && { workingDirectory: true }),
  ...(target === undefined || target === source ? { inPlace: true } : { newBranch: target }),
})

/** The branches that a payload moves. Undefined when it is no payload. */
function branchesOf(applyPayload: string): { source: string | undefined; target: string | undefined } | undefined {
  const { source, target } = recordOf(parseJson(applyPayload)) ?? {}
  const nameOf = (side: unknown) => (recordOf(side)?.type === 'branch' ? textOf(recordOf(side)?.name) : undefined)
  return recordOf(source) && { source: nameOf(source), target: nameOf(target) }
}

/** Regrouping changes into commits with a model. Each step is put to the person. */
export function createComposeTools(ports: GitPorts): ToolFamily {
  const serviceFor = (path: string) => ports.gitServices.createComposeService(path)

  async function ask(
    caller: ToolCaller,
    { place, ...call }: GitCall & { place?: string | undefined },
    facts: ComposeFacts,
    branch?: string,
  ) {
    for (const name of [branch, facts.newBranch, facts.baseBranch]) if (name !== undefined) checkBranchName(name)
    const target = resolveGitTarget(ports, caller, place)
    // Nobody should approve what cannot run.
    await withFollowUp('Commit with git yourself.', () => serviceFor(target.path))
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
      target: z.string().optional().describe('A new branch for the result. Default: in place.'),
      instructions: instructionsArgument,
      depth: z.enum(composeDepths).optional().describe('How hard the model looks. Default balanced.'),
    },
    handler: (args, caller) =>
      ask(caller, args, { kind: 'compose', ...operationOf(args.source, args.target) }, args.source),
  })

  const apply = defineTool({
    name: 'compose_apply',
    description: 'Asks the user to apply a composed result that has not been applied.',
    feature: 'compose',
    inputSchema: {
      place: placeArgument,
      applyPayload: z.string().describe('The applyPayload of an outcome of compose_run, unchanged.'),
    },
    handler(args, caller) {
      const branches = branchesOf(args.applyPayload)
      if (!branches)
        throw badArgument('That is no applyPayload. Pass the one from the outcome of compose_run, unchanged.')
      const { source, target } = branches
      return ask(caller, args, { kind: 'compose-apply', ...operationOf(source, target) }, source)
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
    handler: (args, caller) => ask(caller, args, { kind: 'compose-undo', force: args.force }),
  })

  const executors = [
    defineGitExecutor(ports, 'compose', serviceFor, async (service, call) => ({
      status: 'applied',
      ...(await service.compose({
        source: textField(call, 'source'),
        target: textField(call, 'target'),
        instructions: textField(call, 'instructions'),
        depth: composeDepths.find((depth) => depth === call.depth) ?? 'balanced',
      })),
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
