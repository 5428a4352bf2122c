/*
 * Puts a git step to the person and runs it only if nothing has moved in the meantime. When asked,
 * askForGitAction reads the branch and commit of the working copy and stores them with the target
 * and the call in the approval. Later the executor built by defineGitExecutor checks that the
 * working copy still belongs to the task and that its state equals the stored one, and only then
 * does it act. In the checks, null means go on and a text is the reason to stop.
 */
import { basename } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import type { GitApprovalFacts } from '#common/approvals/facts.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ApprovalExecutor } from '#backend/agents/sessions/approvals/approval-executor.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { listTaskPlaces } from '#backend/tasks/places/task-places.ts'
import { placeName, readRepoNames } from '../ports/creation/place-names.ts'
import type { PlacesPort } from '../ports/places/places-port.ts'
import { recordText, type ToolAnswer } from '../server/answers.ts'
import { approvalToolResult, defineExecutor } from '../server/gated.ts'
import { notAttached } from '../server/refusals.ts'
import type { ToolCaller } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import type { GitToolServices, ObservedHead } from './git-services.ts'

export interface GitPorts {
  db: AppDatabase
  approvals: Pick<ApprovalQueue, 'request'>
  places: Pick<PlacesPort, 'resolvePlaceArg'>
  gitServices: GitToolServices
}

const shaSchema = z.string().nullable()
/**
 * The shape in which a request waits for its answer, and which the executor gets back.
 * askForGitAction fills it, so both have to change together. `call` stays open because each tool
 * stores its own fields there; textField and similar reads narrow them later.
 */
const argsSchema = z.object({
  target: z.object({ path: z.string(), worktreeId: z.string().optional() }),
  call: z.record(z.string(), z.unknown()),
  observed: z.object({
    branch: z.string().nullable(),
    headSha: shaSchema,
    named: z.object({ branch: z.string(), sha: shaSchema }).optional(),
  }),
})
export type GitApprovalArgs = z.infer<typeof argsSchema>
export type GitTarget = GitApprovalArgs['target']
export type GitCall = GitApprovalArgs['call']

export const placeArgument = z
  .string()
  .optional()
  .describe('A worktree of your task, from task_get. Default: the one you work in.')

/** A field of a stored call. A field that holds no text counts as absent. */
export const textField = (call: GitCall, field: string): string | undefined =>
  typeof call[field] === 'string' ? call[field] : undefined

/**
 * A named place is resolved for the calling session. Without a name, its own worktree is meant,
 * and a caller that has none is refused.
 */
export function resolveGitTarget({ places }: GitPorts, caller: ToolCaller, place: string | undefined): GitTarget {
  if (place !== undefined) {
    const { path, worktreeId } = places.resolvePlaceArg(caller.callerSessionId, place)
    return { path, worktreeId }
  }
  if (!caller.worktreePath) throw notAttached()
  return { path: caller.worktreePath }
}

/** Does some work, and turns its failure into a refusal that says what to do next. */
export async function withFollowUp<Result>(followUp: string, work: () => Result | Promise<Result>): Promise<Result> {
  try {
    // The await is needed: a promise returned without it would fail outside this try, and its
    // error would miss the follow-up.
    return await work()
  } catch (err) {
    // Such an error is already worded for the agent, so it passes unchanged.
    if (err instanceof ToolError) throw err
    const message = errorMessage(err).trim()
    // Adds a full stop only where the message lacks an end. "No model" becomes "No model. Commit
    // with git yourself.", while "No model!" keeps its own mark.
    throw new ToolError(`${/[.!?]$/.test(message) ? message : `${message}.`} ${followUp}`, 'failed')
  }
}

/** Reads what is checked out in a working copy, and refuses one in which nothing can run. */
export async function readHead({ gitServices }: GitPorts, path: string, branch?: string): Promise<ObservedHead> {
  const head = await gitServices.readHead(path, branch).catch((err: unknown) => {
    throw new ToolError(
      `Orvane was unable to read the working copy (${errorMessage(err)}), so it can't ask for approval. Call this tool again, or check the worktree with task_get.`,
    )
  })
  const nothingToRunIn = 'so there is nothing to run in. Check your worktrees with task_get.'
  if (!head) throw new ToolError(`The working copy at ${path} is no longer on disk, ${nothingToRunIn}`)
  if (head === 'not-a-repository') {
    throw new ToolError(`The folder at ${path} is no longer a git repository, ${nothingToRunIn}`)
  }
  // Only null stands for a branch that was named but does not exist. When no branch was named, the
  // value is undefined, which passes as well.
  if (head.named?.sha !== null) return head
  throw new ToolError(
    `The repository at ${path} has no branch ${branch}, so there is nothing to change. Check the branch name, then call this tool again.`,
  )
}

/**
 * Finds the place of the session's task at this path, or undefined when the session has no task.
 * Paths are compared by their location keys, not as plain text.
 */
function findPlaceAt({ db }: GitPorts, sessionId: string, path: string) {
  const taskId = db.getSessionMetadata(sessionId)?.taskId
  const places = taskId ? listTaskPlaces(db, taskId) : []
  return places.find((place) => place.kind === 'repo' && place.path && locationKey(place.path) === locationKey(path))
}

export async function askForGitAction(
  ports: GitPorts,
  sessionId: string,
  request: { target: GitTarget; call: GitCall; branch?: string | undefined },
  facts: Omit<GitApprovalFacts, 'placeName' | 'branch'>,
): Promise<ToolAnswer> {
  const { target, call, branch } = request
  // The state is noted before the person is asked, and later compared with what the executor
  // finds. A working copy that can't be used is refused here, so no request is made for it.
  const observed = await readHead(ports, target.path, branch)
  const place = findPlaceAt(ports, sessionId, target.path)
  // A working copy that is not among the places of the task is shown by the name of its folder.
  const name = place ? placeName(place, readRepoNames(ports.db)) : basename(target.path)
  // The noted state travels in args, so preconditions stay empty. The branch shown is the one the
  // call is about, or else the checked-out one.
  return approvalToolResult(
    ports.approvals.request({
      requesterSessionId: sessionId,
      kind: facts.kind,
      args: { target, call, observed },
      preconditions: {},
      facts: { ...facts, placeName: name, branch: branch ?? observed.branch },
    }),
  )
}

function checkTarget(ports: GitPorts, sessionId: string, { path }: GitTarget): string | null {
  const own = ports.db.getSessionMetadata(sessionId)?.worktreePath
  // The session's own worktree is enough by itself; any other path must still be a place of its
  // task. Both are read anew, since either may have changed while the request was waiting.
  if ((own && locationKey(own) === locationKey(path)) || findPlaceAt(ports, sessionId, path)) return null
  return `The working copy at ${path} is no longer a place of your task, so nothing ran.`
}

async function checkHead({ gitServices }: GitPorts, { target, observed }: GitApprovalArgs): Promise<string | null> {
  // Asks for the same named branch as before, so that both states can be compared. The port is
  // called directly because a vanished working copy should give a reason here, not an error.
  const head = await gitServices.readHead(target.path, observed.named?.branch)
  if (!head || head === 'not-a-repository') return `The working copy at ${target.path} is gone, so nothing ran.`
  // Branch, commit and the commit of the named branch must all be equal. If the person is asked at
  // one commit and another is added before the answer, headSha differs and the step is dropped. A
  // named branch deleted since then has a null sha, which differs too.
  const stateOf = ({ branch, headSha, named }: ObservedHead) => [branch, headSha, named?.sha]
  if (isDeepStrictEqual(stateOf(head), stateOf(observed))) return null
  return 'The branch moved since the user was asked, so nothing ran. Ask again if it is still needed.'
}

/**
 * Ties a kind of approval to its work. `serviceFor` makes the engine for the stored path, `action`
 * runs it, and `check` can add a last test of its own; by default there is none.
 */
export function defineGitExecutor<Service>(
  ports: GitPorts,
  kind: GitApprovalFacts['kind'],
  serviceFor: (path: string) => Service,
  action: (service: Service, call: GitCall) => Promise<object>,
  check: (service: Service, call: GitCall) => Promise<string | null> | null = () => null,
): ApprovalExecutor {
  return defineExecutor({
    kind,
    args: argsSchema,
    preconditions: z.unknown(),
    async recheck(args, _preconditions, requesterSessionId) {
      // The service is made first, so an engine that can't be had fails before the other checks.
      const service = serviceFor(args.target.path)
      // The first reason found ends the checks. The place comes before the state, so a working
      // copy that left the task is not read at all.
      return (
        checkTarget(ports, requesterSessionId, args.target) ??
        (await checkHead(ports, args)) ??
        check(service, args.call)
      )
    },
    // The engine is made again for the run. The kind opens the answer, followed by whatever the
    // action returned.
    execute: async ({ target, call }) => recordText({ kind, ...(await action(serviceFor(target.path), call)) }),
  })
}
