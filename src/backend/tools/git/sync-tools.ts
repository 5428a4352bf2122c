/*
 * Offers an agent the tools to prepare, inspect, apply, undo and drop a sync of a branch with its
 * target. Reading the status answers at once. The other tools only validate, gather what the
 * person should see and file a request through askForGitAction; the executors at the end hold the
 * code that does the work. A request and its executor meet through the kind, such as 'sync-apply',
 * and through the call object, which carries what was approved. For apply and abort, checkPrepared
 * compares that call with the sync as it stands then.
 */
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { errorMessage } from '#common/text/error-message.ts'
import { shortRefName } from '#backend/git/records/ref-names.ts'
import { checkBranchName } from '#backend/tasks/places/branch-names.ts'
import { recordAnswer } from '../server/answers.ts'
import { badArgumentsSentence } from '../server/gated.ts'
import { defineTool, type ToolCaller, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import {
  askForGitAction,
  defineGitExecutor,
  placeArgument,
  readHead,
  resolveGitTarget,
  textField,
  withFollowUp,
  type GitCall,
  type GitPorts,
} from './git-approvals.ts'
import { syncRiskOf, type SyncService } from './git-services.ts'

const branchArguments = {
  place: placeArgument,
  branch: z.string().optional().describe('The branch. Default: the one that is checked out.'),
}
type BranchArguments = z.output<z.ZodObject<typeof branchArguments>>

/** The tools that bring a branch up to date with its target. Everything but reading is put to the person. */
export function createSyncTools(ports: GitPorts): ToolFamily {
  // Tools and executors both get their service here, from the path of a working copy, so a request
  // is checked and carried out by the same kind of service.
  const serviceFor = (path: string) => ports.gitServices.createSyncService(path)

  /**
   * Opens the sync service of the call's working copy. This comes before the approval, so that nobody approves what
   * can't run.
   */
  async function open(caller: ToolCaller, { place, branch }: BranchArguments) {
    // An undefined branch stands for the checked-out one and has no name to check. A given name is
    // checked before the working copy is looked up.
    if (branch !== undefined) checkBranchName(branch)
    const target = resolveGitTarget(ports, caller, place)
    return { target, service: await withFollowUp('Use git yourself.', () => serviceFor(target.path)) }
  }

  // Finds the target to update from when the agent passed none. The answer of readHead isn't used,
  // but an error from it ends the call before detection. A branch without a detected target is
  // refused, with the hint to pass onto.
  async function findOwnTarget(path: string, service: SyncService): Promise<string> {
    await readHead(ports, path)
    const { target } = await withFollowUp('Pass onto.', () => service.detect())
    if (target) return target
    throw new ToolError('This branch has no target to be updated from. Pass one in onto.')
  }

  const run = defineTool({
    name: 'sync_run',
    description:
      'Asks the user to bring your branch up to date with its target, resolving conflicts with a model if one is set up. The result is only prepared, for sync_apply, unless autoApply.',
    feature: 'sync',
    inputSchema: {
      place: placeArgument,
      type: z.enum(['rebase', 'merge']).default('rebase').describe('How: rebase (default) or merge.'),
      onto: z.string().optional().describe("The branch to update from. Default: the branch's merge target."),
      autoApply: z
        .boolean()
        .default(false)
        .describe('true moves the branch at once, unless a resolved conflict needs a review.'),
      pushAfterUpdate: z.boolean().default(false).describe('true pushes the branch once it is applied.'),
      guidance: z.string().optional().describe('How conflicts should be decided.'),
    },
    // The name onto is taken out of the options because the resolved value replaces it. If the
    // agent passes none and detection finds 'main', the call holds onto 'main', and the executor
    // uses that without detecting again. A target that changes in the meantime therefore doesn't
    // alter an approved request.
    async handler({ place, onto: named, ...options }, caller) {
      if (named) checkBranchName(named)
      const { target, service } = await open(caller, { place })
      // What the person is told of an update begins with its target, and they approve that one alone.
      const onto = named || (await findOwnTarget(target.path, service))
      const { type: syncType, autoApply, pushAfterUpdate } = options
      const facts = { kind: 'sync-operation', syncType, onto: shortRefName(onto), autoApply, pushAfterUpdate } as const
      return askForGitAction(ports, caller.callerSessionId, { target, call: { ...options, onto } }, facts)
    },
  })

  const status = defineTool({
    name: 'sync_status',
    description: 'Tells whether a sync of a branch is prepared or applied, and how its conflicts were resolved.',
    feature: 'sync',
    readOnly: true,
    inputSchema: branchArguments,
    async handler(args, caller) {
      const { service } = await open(caller, args)
      const prepared = await withFollowUp('Check the worktree with task_get.', () => service.status(args.branch))
      // The risk describes what applying would do, so it is left out once the sync is applied.
      return recordAnswer({ ...prepared, risk: prepared.applied ? undefined : syncRiskOf(prepared, 'apply') })
    },
  })

  // Files the request for a prepared sync. Both actions try to show its risk and pin its
  // resultSha, but they differ when it can't be read: apply is refused, while abort is still put
  // to the person, so that an unreadable sync can be dropped.
  async function askAboutPrepared(action: 'apply' | 'abort', args: BranchArguments, caller: ToolCaller) {
    const { branch } = args
    const { target, service } = await open(caller, args)
    const ask = (call: GitCall, facts = {}) =>
      askForGitAction(ports, caller.callerSessionId, { target, call, branch }, { kind: `sync-${action}`, ...facts })
    // A failed status read becomes undefined instead of ending the call, since abort must be able
    // to go on without it.
    const prepared = await service.status(branch).catch(() => undefined)
    if (action === 'apply' && prepared?.applied)
      throw new ToolError(`The update of '${prepared.branch}' was applied already. sync_rollback undoes it.`)
    const risk = prepared && syncRiskOf(prepared, action)
    // This is reached by a failed read, by a sync without a risk and by one without a resultSha.
    // The abort request then carries the branch alone, and the missing risk tells checkPrepared
    // that there is nothing to compare.
    if (!risk || !prepared.resultSha) {
      if (action === 'abort') return ask({ branch })
      throw new ToolError(
        'Orvane could not read the prepared sync result and its push intent. Run sync_status, then ask to apply again.',
      )
    }
    // The same values go into the facts and into the call, so what the person is shown is also
    // what checkPrepared compares later. An unset push intent becomes false here, because
    // applyPrepared and checkPrepared accept nothing but a boolean.
    const shown = { risk, ...(action === 'apply' && { pushAfterUpdate: prepared.pushAfterUpdate ?? false }) }
    return ask({ branch, resultSha: prepared.resultSha, ...shown }, shown)
  }

  const apply = defineTool({
    name: 'sync_apply',
    description: 'Asks the user to move the branch to the result that sync_run prepared.',
    feature: 'sync',
    inputSchema: branchArguments,
    handler: (args, caller) => askAboutPrepared('apply', args, caller),
  })

  const abort = defineTool({
    name: 'sync_abort',
    description: 'Asks the user to drop a prepared sync. The branch stays where it is.',
    feature: 'sync',
    inputSchema: branchArguments,
    handler: (args, caller) => askAboutPrepared('abort', args, caller),
  })

  const rollback = defineTool({
    name: 'sync_rollback',
    description: 'Asks the user to move the branch back to where it was before its last applied sync.',
    feature: 'sync',
    inputSchema: branchArguments,
    async handler(args, caller) {
      const { branch } = args
      const { target } = await open(caller, args)
      const request = { target, call: { branch }, branch }
      return askForGitAction(ports, caller.callerSessionId, request, { kind: 'sync-rollback' })
    },
  })

  // Each kind must equal the one that a tool puts in its facts. Values are read from the call
  // again with strict tests: a type other than 'merge' runs as a rebase, and a flag counts only
  // when it is exactly true. Apply and abort also pass a check that can refuse a stale request.
  const executors = [
    defineGitExecutor(ports, 'sync-operation', serviceFor, (service, call) =>
      service.run({
        type: call.type === 'merge' ? 'merge' : 'rebase',
        onto: textField(call, 'onto') ?? '',
        autoApply: call.autoApply === true,
        pushAfterUpdate: call.pushAfterUpdate === true,
        guidance: textField(call, 'guidance'),
      }),
    ),
    defineGitExecutor(ports, 'sync-apply', serviceFor, applyPrepared, checkPrepared('apply')),
    defineGitExecutor(ports, 'sync-rollback', serviceFor, async (service, call) => {
      await service.rollback(textField(call, 'branch'))
      return { status: 'rolled-back' }
    }),
    defineGitExecutor(ports, 'sync-abort', serviceFor, abortPrepared, checkPrepared('abort')),
  ]
  return { tools: [run, status, apply, rollback, abort], executors }
}

async function applyPrepared(service: SyncService, call: GitCall) {
  const { resultSha, pushAfterUpdate } = call
  // The call is loosely typed here, so both values are tested before they reach the service. This
  // also narrows them for the compiler.
  if (typeof resultSha !== 'string' || typeof pushAfterUpdate !== 'boolean') throw new Error(badArgumentsSentence)
  const pushed = await service.apply(textField(call, 'branch'), resultSha, pushAfterUpdate)
  // What the service reports is added to the answer only when a push was part of the approval.
  return { status: 'applied', ...(pushAfterUpdate && pushed) }
}

async function abortPrepared(service: SyncService, call: GitCall) {
  await service.abort(textField(call, 'branch'))
  return { status: 'aborted' }
}

/** Refuses a result other than the one that the person approved, with its risk and its push. */
const checkPrepared =
  (action: 'apply' | 'abort') =>
  async (service: SyncService, call: GitCall): Promise<string | null> => {
    // One sentence serves for a call that lacks its details and for a sync that differs. A
    // returned string is a refusal, while null lets the action go ahead.
    const changed = `The prepared sync changed since the user was asked, so nothing ran. Run sync_status, then call sync_${action} again.`
    const { resultSha, pushAfterUpdate, risk } = call
    // An abort was requested without a risk when the sync couldn't be read, so there is no earlier
    // state to hold it against.
    if (action === 'abort' && !risk) return null
    if (action === 'apply' && !(resultSha && risk && typeof pushAfterUpdate === 'boolean')) return changed
    try {
      const now = await service.status(textField(call, 'branch'))
      // The push intent matters only to apply. An unset one counts as false, as it did when the
      // request was filed.
      const isSamePush = action === 'abort' || (now.pushAfterUpdate ?? false) === pushAfterUpdate
      // The risk is computed afresh, so it is compared by content and not by reference. A sync
      // prepared again with another resultSha is refused even if its risk is equal.
      const isSame = now.resultSha === resultSha && isSamePush && isDeepStrictEqual(syncRiskOf(now, action), risk)
      return isSame ? null : changed
    } catch (err) {
      // A failed read is a refusal too, because an unverified result must not be applied or
      // dropped.
      return `Orvane was unable to read the sync result: ${errorMessage(err)}`
    }
  }
