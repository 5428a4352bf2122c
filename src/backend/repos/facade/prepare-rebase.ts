import type { OperationResult, RebaseOptions, WriteRunOptions } from '#backend/git/providers/operations/types.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

export interface PreparedRebase {
  /** Where the branch left a target that was rewritten since. */
  fork: string | undefined
  /** Somebody has changed something in the branch's merge commits, which git's own rebase would lose. */
  hasMergeChanges: boolean
  /** In the checkout, or in a replica of it. */
  begin: (where: RepositoryHandle, options: RebaseOptions, run: WriteRunOptions) => Promise<OperationResult>
}

/** For the branch that is checked out. */
export async function prepareRebase(
  repo: RepositoryHandle,
  onto: string,
  {
    env,
    mayHaveLanded = false,
  }: {
    env: NodeJS.ProcessEnv | undefined
    /** The branch is merged into what it is rebased onto, which may have some of its commits in another form. */
    mayHaveLanded?: boolean
  },
): Promise<PreparedRebase> {
  const { fork, upstream, mergeChanges } = await repo.landed.planReplay('HEAD', onto, { mayHaveLanded, env })
  // Nobody is there to edit the steps, or to be asked what becomes of a commit that has nothing new.
  const replayed = mergeChanges && {
    interactive: true,
    programmaticEditor: true,
    dropEmpty: true,
    editor: mergeChanges.editor,
  }
  return {
    fork,
    hasMergeChanges: mergeChanges !== undefined,
    begin: (where, options, run) =>
      where.operations.rebase(
        upstream ?? onto,
        { ...options, ...replayed, ...(upstream && { onto }) },
        { ...run, ...(mergeChanges && { stdin: mergeChanges.steps }) },
      ),
  }
}
