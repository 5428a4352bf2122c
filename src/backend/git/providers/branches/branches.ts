/*
 * Joins the groups of branch reads and writes into one object over a shared context. The groups
 * reach each other through provider.branches when called, not while being built. Of two members
 * with the same name, the later spread would win.
 */
import { createBranchBases } from '../bases/bases.ts'
import type { SubProviderContext } from '../context.ts'
import { createBranchActivity } from './activity.ts'
import { createBranchListReads } from './branch-list.ts'
import { createBranchWrites } from './branch-writes.ts'
import { createCurrentBranchReads } from './current-branch.ts'
import { createDefaultBranchReads } from './default-branch.ts'
import { createBranchRenames } from './renames.ts'
import type { BranchesGitSubProvider } from './types.ts'

export const createBranchesSubProvider = (context: SubProviderContext): BranchesGitSubProvider => ({
  ...createCurrentBranchReads(context),
  ...createBranchListReads(context),
  ...createDefaultBranchReads(context),
  ...createBranchActivity(context),
  ...createBranchWrites(context),
  ...createBranchRenames(context),
  ...createBranchBases(context),
})
