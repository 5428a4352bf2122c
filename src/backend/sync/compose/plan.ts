import type { PlannedCommit } from './build-commits.ts'

/** A branch of a stack: a run of commits that is reviewed and merged by itself. */
export interface StackPartition {
  branchName: string
  title: string
  description: string
  /** The ids of the commits: those of the plan, and once they are made, those of the repository. */
  commitIds: string[]
}

export interface ComposedCommit extends PlannedCommit {
  /** One sentence. */
  explanation: string
}

export interface ComposedBranch {
  id: string
  /** Empty when the commits go to a branch that has its name. */
  name: string
  title: string
  description: string
  /** In their final order. */
  commits: ComposedCommit[]
  /** Absent when the branch is not split into a stack. */
  partitions?: StackPartition[]
}

/** Every captured hunk is in exactly one commit. */
export interface ComposePlan {
  branches: ComposedBranch[]
}

export interface WorkdirLayers {
  includeStaged: boolean
  includeUnstaged: boolean
  includeUntracked: boolean
}

/** What is regrouped. */
export type ComposeSource =
  | { type: 'workdir'; stagedOnly: boolean; noUntracked: boolean }
  /** The branch's commits since it left `mergeTarget`. */
  | { type: 'branch'; name: string; mergeTarget: string }
  /** From the first of these commits to the last, both included, and the changes on top of it where they are asked for. */
  | { type: 'commit-range'; branch: string; from: string; to: string; includeWorkdir?: Partial<WorkdirLayers> }

/** Where the result goes. */
export type ComposeTarget =
  /** The commits go onto the branch that is checked out. */
  | { type: 'head' }
  /** To new branches. */
  | { type: 'branch'; preserveOriginal: boolean }
  /** Where the source is. */
  | { type: 'auto' }
  /** The commits of the range are replaced, and what is built on them follows. */
  | { type: 'rewrite-range'; branch: string; rangeFrom: string; rangeTo: string }
