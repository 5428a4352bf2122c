/** Where an automation or a tool starts work. */
export type WorkspaceTarget =
  | { kind: 'folder'; baseBranch?: string }
  | {
      kind: 'worktree'
      startsAt: string
      pullRequest?: boolean
      headBranch?: string
      remote?: string
      forkHeadRef?: string
    }
