/*
 * Builds plain objects that describe what git can be pointed at: a branch, a stash, a tag or a
 * bare revision. The `refType` field tells the four shapes apart. `createReference` switches on
 * the `refType` of its options, and its overloads give the caller the matching type back. Branches
 * and tags also carry an id, made from the repository path and the name unless the caller passes
 * one.
 */
import { shortenRevision } from '#common/git/revisions.ts'
import type { GitBranchUpstream, GitBranchWorktree } from './branch.ts'
import { getBranchId, getTagId } from './ref-names.ts'

interface ReferenceBase {
  repoPath: string
  /** What to hand to git. */
  ref: string
  name: string
}

export interface GitBranchReference extends ReferenceBase {
  refType: 'branch'
  id: string
  remote: boolean
  sha?: string
  upstream?: GitBranchUpstream
  worktree?: GitBranchWorktree
}

export interface GitStashReference extends ReferenceBase {
  refType: 'stash'
  sha: string
  stashNumber?: string
  message?: string
  stashOnRef?: string
}

export interface GitTagReference extends ReferenceBase {
  refType: 'tag'
  id: string
  sha?: string
}

export interface GitRevisionReference extends ReferenceBase {
  refType: 'revision'
  sha: string
  message?: string
}

export type GitReference = GitBranchReference | GitStashReference | GitTagReference | GitRevisionReference

type BranchOptions = Omit<GitBranchReference, 'repoPath' | 'ref' | 'id'> & { id?: string }
type StashOptions = Pick<GitStashReference, 'refType' | 'name' | 'message' | 'stashOnRef'> & { number?: string }
type TagOptions = Pick<GitTagReference, 'refType' | 'name' | 'sha'> & { id?: string }
type RevisionOptions = Partial<Pick<GitRevisionReference, 'refType' | 'name' | 'message'>>

export function createReference(ref: string, repoPath: string, options: BranchOptions): GitBranchReference
export function createReference(ref: string, repoPath: string, options: StashOptions): GitStashReference
export function createReference(ref: string, repoPath: string, options: TagOptions): GitTagReference
export function createReference(ref: string, repoPath: string, options?: RevisionOptions): GitRevisionReference
/**
 * Options without a `refType`, or no options at all, give a revision.
 */
export function createReference(
  ref: string,
  repoPath: string,
  options: BranchOptions | StashOptions | TagOptions | RevisionOptions = {},
): GitReference {
  switch (options.refType) {
    case 'branch': {
      // `name` and `remote` must stand before `id`, because its default reads them. A local `main`
      // in `/repo` gets `/repo|heads/main`.
      const { name, remote, id = getBranchId(repoPath, remote, name), sha, upstream, worktree } = options
      return { refType: 'branch', repoPath, ref, name, id, remote, sha, upstream, worktree }
    }
    case 'stash': {
      const { name, number, message, stashOnRef } = options
      // Whatever is passed as `ref` also becomes `sha`, so a name such as `stash@{0}` would end up
      // there unchanged.
      return { refType: 'stash', repoPath, ref, sha: ref, name, stashNumber: number, message, stashOnRef }
    }
    case 'tag': {
      const { name, id = getTagId(repoPath, name), sha } = options
      // Unlike a stash or revision, a tag gets no `sha` from its ref: it stays undefined unless
      // the caller knows it.
      return { refType: 'tag', repoPath, ref, name, id, sha }
    }
    default: {
      const { name = shortenRevision(ref), message } = options
      return { refType: 'revision', repoPath, ref, sha: ref, name, message }
    }
  }
}
