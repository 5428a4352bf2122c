/*
 * Builds the object through which agents attach, create and detach the places a task works in, and
 * name the worktree to act on. The methods look records up first and throw an error that tells the
 * agent what to pass instead, then let the task service make the change. After a worktree is made
 * or attached, its row is read back from the task's resources, so the answer shows what the task
 * holds by then. Repository listing and worktree deletion come from their own factories and are
 * spread into the same object.
 */
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { createWorktreeDiscovery } from '#backend/repos/discovery/discovery.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { findAtPath } from '#backend/repos/worktrees/worktree-entry.ts'
import { wasDeleted } from '#backend/foundation/files/is-gone.ts'
import type { LaunchParts } from '#backend/tasks/launch/launch-parts.ts'
import { checkPlaceBranchRequest } from '#backend/tasks/launch/task-request-checks.ts'
import { checkBranchName } from '#backend/tasks/places/branch-names.ts'
import { findRepo } from '#backend/tasks/service/task-parts.ts'
import { badArgument, notAttached, unknownId } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { ToolError } from '#backend/tools/tool-error.ts'
import { changeSourceOf } from '../content/task-content-port.ts'
import { findPlace, plannedPlaceName, readRepoNames, unknownPlace, worktreePlaceName } from '../creation/place-names.ts'
import { placeListing, toWorktreeRow } from './place-rows.ts'
import { createRepoListing } from './repo-listing.ts'
import { createWorktreeDeletion } from './worktree-deletion.ts'
import { lookUpWorktree } from './worktree-lookup.ts'

interface PlaceServices {
  launchParts: LaunchParts
  lib: GitLibrary
  discovery: Pick<ReturnType<typeof createWorktreeDiscovery>, 'followRenamedBranches'>
  listTaskResources: (taskId: string) => TaskResourceRecord[]
}

/**
 * The forms are told apart by which key is present. findToAttach takes whatever is neither a place
 * nor a worktreeId for a repoId with a path, so a new form needs its own test before that.
 */
export type AttachTarget =
  | { folderId: string }
  | { worktreeId: string }
  | { place: string }
  | { repoId: string; path: string }

export type PlacesPort = ReturnType<typeof createPlacesPort>

/** How agents find repositories, and change where a task works. It takes raw ids and answers typed ones. */
export function createPlacesPort({ launchParts: parts, lib, discovery, listTaskResources }: PlaceServices) {
  const { db, git, tasks } = parts
  // Asks for the names on each call instead of holding one map for the life of the port. A
  // repository with no name there goes by its id.
  const repoNameOf = (repoId: string) => readRepoNames(db).get(repoId) ?? repoId

  function requireRepo(repoId: string) {
    const repo = findRepo(db, repoId)
    if (!repo) throw unknownId('repo', repoId, 'repo_list')
    return repo
  }

  function requireWorktree(worktreeId: string) {
    const worktree = db.getWorktree(worktreeId)
    if (!worktree) throw unknownId('worktree', worktreeId, placeListing)
    return worktree
  }

  // Searches the task's own resources, not the worktree table, so the result is undefined when the
  // task doesn't list the worktree. Both callers have a fallback for that. The kind is tested
  // again after the find because the find doesn't narrow the type.
  function findWorktreeRow(taskId: string, worktreeId: string) {
    const record = listTaskResources(taskId).find((one) => one.kind === 'worktree' && one.worktreeId === worktreeId)
    return record?.kind === 'worktree' ? toWorktreeRow(record, readRepoNames(db)) : undefined
  }

  // Reduces the three worktree forms to an id and a repoId, which is all that addTaskWorktree
  // needs. Folders are excluded by type, since worktreeAttach deals with them before it calls
  // this.
  async function findToAttach(taskId: string, target: Exclude<AttachTarget, { folderId: string }>) {
    if ('place' in target) return requireWorktree(lookUpWorktree(db, taskId, target.place))
    if ('worktreeId' in target) {
      const worktree = requireWorktree(target.worktreeId)
      // A record can outlast its folder, so having found it is not enough to attach it.
      if (worktree.goneAt)
        throw new ToolError(
          `${typedId('worktree', worktree.id)} is gone from disk. Make a new one with worktree_create.`,
        )
      return worktree
    }
    const { repoId, path } = target
    // This form is for a worktree the database may not know yet, so Git is asked for a fresh list
    // and no record is required. The id comes from the entry that Git's list gives.
    const found = await findAtPath(await git.worktreeDiscover(requireRepo(repoId).path, repoId, { fresh: true }), path)
    if (found) return { id: found.id, repoId }
    throw new ToolError(
      `Git reports no worktree at ${path} in ${repoNameOf(repoId)}. List them with git worktree list, then pass that exact path.`,
    )
  }

  return {
    ...createRepoListing(db),
    ...createWorktreeDeletion(parts, lib),

    // Everything that can be refused is checked before createTaskWorktree runs. For branchName
    // "fix", the strategy is new-branch when no local branch "fix" exists, and branch when it
    // exists, is free and no baseBranch was given. Without a branchName it stays new-branch.
    async worktreeCreate(
      callerSessionId: string,
      taskId: string,
      { repoId, branchName, baseBranch }: { repoId: string; branchName?: string; baseBranch?: string },
    ) {
      const repo = requireRepo(repoId)
      const refusal = await checkPlaceBranchRequest(git, repo, { branchName, baseBranch })
      if (refusal) throw badArgument(refusal)
      const at = { repoId, repoPath: repo.path }
      let config: RepoConfig = { ...at, strategy: 'new-branch', upstreamRemote: 'origin', branchName, baseBranch }

      // The full ref limits the test to local branches: a tag or a remote branch of the same name
      // doesn't count as existing.
      if (branchName !== undefined && (await git.resolveRef(repo.path, `refs/heads/${branchName}`))) {
        const worktrees = await git.worktreeDiscover(repo.path, repoId, { fresh: true })
        // Git goes on listing a locked worktree whose folder was deleted. The strategy below makes that one again.
        const holder = worktrees.find(({ branch, path }) => branch === branchName && !wasDeleted(path))
        // Git by default won't check out one branch in two worktrees, so the error names the one
        // that has it and how to attach it.
        if (holder) {
          throw new ToolError(
            `Branch ${branchName} is already checked out at ${holder.path}. Attach that worktree with worktree_attach place:"${typedId('worktree', holder.id)}", or pick another branchName.`,
          )
        }
        // A base matters only when a branch is forked. Ignoring it here would let the agent
        // believe that the branch starts from that base.
        if (baseBranch !== undefined) {
          throw new ToolError(
            `Branch ${branchName} already exists in ${repoNameOf(repoId)}, so baseBranch has nothing to fork. Drop baseBranch to check it out, or pick another branchName.`,
          )
        }
        config = { ...at, strategy: 'branch', branch: branchName }
      }

      const { worktreeId } = await tasks.createTaskWorktree(taskId, config, changeSourceOf(callerSessionId))
      // Stands in when the task's resources don't list the new worktree at this moment. The path
      // is then null and the name is that of the repository alone, without a branch.
      const row = findWorktreeRow(taskId, worktreeId) ?? {
        id: typedId('worktree', worktreeId),
        name: repoNameOf(repoId),
        repoId: typedId('repo', repoId),
        path: null,
        gone: false,
      }
      return { ...row, ...(config.strategy === 'branch' && { existingBranch: true }) }
    },

    async worktreeAttach(callerSessionId: string, taskId: string, target: AttachTarget) {
      const source = changeSourceOf(callerSessionId)
      if ('folderId' in target) {
        const folder = db.getFsResource(target.folderId)
        // Covers both an unknown id and a resource of another kind, which get the same answer.
        if (folder?.kind !== 'folder') throw unknownId('folder', target.folderId, 'repo_list')
        const { id, kind, name, path } = folder
        const binding = db.getTaskFsResourceBindings(taskId).find(({ resourceId }) => resourceId === id)
        // A live binding is left alone, so attaching the same folder twice changes nothing the
        // second time. A missing binding, or one in another state, is bound again.
        if (binding?.bindingState !== 'live') await tasks.bindTaskFsResource(taskId, id, source)
        return { id: typedId('folder', id), action: 'attach', kind, name, branch: null, path }
      }
      const { id, repoId } = await findToAttach(taskId, target)
      await tasks.addTaskWorktree(taskId, repoId, id, source)
      // The defaults apply when no row was found. A null path in a row that was found stays null.
      const { name = repoNameOf(repoId), branch = null, path = null } = findWorktreeRow(taskId, id) ?? {}
      return { id: typedId('worktree', id), action: 'attach', name, branch, path }
    },

    async worktreeDetach(callerSessionId: string, taskId: string, worktreeId: string) {
      const report = await tasks.detachTaskWorktree(taskId, worktreeId, { callerSessionId })
      const { repoId, branch, path, gone, liveSessionCount, message } = report
      const name = worktreePlaceName(repoNameOf(repoId), branch)
      // A worktree that is gone is reported as such in place of the hint. A count of 0 becomes
      // undefined, so JSON output leaves the field out.
      const state = { ...(gone ? { gone } : { hint: message }), liveSessions: liveSessionCount || undefined }
      return { id: typedId('worktree', worktreeId), action: 'detach', name, branch, path, ...state }
    },

    async folderDetach(callerSessionId: string, taskId: string, folderId: string) {
      const { name, path, liveSessionCount } = await tasks.detachTaskFolder(taskId, folderId, { callerSessionId })
      const liveSessions = liveSessionCount || undefined
      return { id: typedId('folder', folderId), action: 'detach', kind: 'folder', name, path, liveSessions }
    },

    plannedPlaceDetach(taskId: string, repoId: string) {
      // The branch is read before the removal, because the answer needs it and the planned place
      // is no longer listed afterwards.
      const branch = db.listTaskPlannedPlaces(taskId, repoId)[0]?.config.branchName ?? null
      const [id, task] = [typedId('repo', repoId), typedId('task', taskId)]
      if (!tasks.removeTaskPlannedPlace(taskId, repoId)) {
        throw new ToolError(
          `${id} has no planned worktree on ${task}; it may have been made or removed just now. List its places with task_get (taskId:"${task}", detail:"full").`,
        )
      }
      return { id, action: 'detach', name: plannedPlaceName(repoNameOf(repoId), branch), branch }
    },

    async worktreeRecordMergeTarget(worktreePath: string, reportedTarget: string) {
      // The result isn't used, so a bad name can be refused only by throwing, and that happens
      // before anything is recorded.
      checkBranchName(reportedTarget)
      await discovery.followRenamedBranches(worktreePath)
      const report = await git.recordReportedMergeTarget(worktreePath, reportedTarget)
      const { branch, target: mergeTarget } = report
      // Here the saved target stays in force, so the answer carries both the reported one and the
      // saved one and ends before the effective target is read.
      if (report.kind === 'saved-target-wins') return { kind: report.kind, branch, mergeTarget, saved: report.saved }
      // Read after the recording, so that it takes the new report into account. The field is left
      // out when there is none.
      const effective = await git.readEffectiveMergeTarget(worktreePath)
      const outcome = report.kind === 'recorded' ? { recorded: true, previous: report.previous } : { recorded: false }
      return { kind: 'ok' as const, branch, mergeTarget, ...outcome, ...(effective !== undefined && { effective }) }
    },

    /** Finds the worktree of the caller's task that an argument names. It must be one in which work can begin now. */
    resolvePlaceArg(callerSessionId: string, argument: string): { worktreeId: string; path: string; name: string } {
      const taskId = db.getSessionMetadata(callerSessionId)?.taskId
      if (!taskId) throw notAttached()
      const text = argument.trim()
      const place = findPlace(db, taskId, text, 'place')
      if (!place) throw unknownPlace(db, taskId, text, 'place')
      // Of the kinds of place that findPlace can give, only this one has a worktree id. Folders
      // and planned places are refused with the reason in words.
      if (place.kind !== 'repo') {
        const what = place.kind === 'folder' ? 'a folder' : 'only planned'
        throw new ToolError(
          `${JSON.stringify(text)} is ${what}, which has no branch or worktree to act on. Pass a worktree: its id, repo@branch name or path from ${placeListing}.`,
        )
      }
      const { id: worktreeId, repoId, branch, path } = requireWorktree(place.worktreeId)
      const name = worktreePlaceName(repoNameOf(repoId), branch)
      const named = `${typedId('worktree', worktreeId)} (${name})`
      // Tested before the path, since a worktree that is gone may still have a recorded path, and
      // returning it would send the tool to a folder that isn't there.
      if (place.gone) {
        throw new ToolError(
          `${named} is gone from disk. Remove it from the task with worktree_detach, or ask the user.`,
        )
      }
      if (path) return { worktreeId, path, name }
      throw new ToolError(
        `${named} has no recorded path yet. Retry shortly, or run the tool from a session in that worktree.`,
      )
    },
  }
}
