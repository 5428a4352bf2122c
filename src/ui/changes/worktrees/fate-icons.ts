import {
  CircleCheck,
  CloudUpload,
  FilePen,
  GitBranch,
  GitCommitHorizontal,
  GitMerge,
  GitPullRequest,
  TriangleAlert,
} from 'lucide-react'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { WorktreeFate } from './deletion-plan.ts'

/** What becomes of a worktree's work has the same icon wherever it is told. */
export const fateIcons: Readonly<Record<WorktreeFate['kind'], IconComponent>> = {
  uncommitted: FilePen,
  detached: GitCommitHorizontal,
  statusUnavailable: TriangleAlert,
  branchUnpublished: GitCommitHorizontal,
  branchLoss: GitCommitHorizontal,
  branchCoveredByPullRequest: GitPullRequest,
  branchMergedByPullRequest: GitMerge,
  branchPushed: CloudUpload,
  branchLocalSafe: CircleCheck,
  branchLanded: GitMerge,
  branchKept: GitBranch,
  clean: CircleCheck,
}
