/*
 * Holds the coded error with which branch operations refuse, and the check they share before
 * judging a branch: a usable name first, then a base to measure it against.
 */
import type { BranchRefusalCode } from '#common/git/branch-inventory.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { findInventoryBase, type InventoryBase } from './inventory-base.ts'
import type { InventoryParts } from './parts.ts'

export class BranchInventoryError extends CodedError {
  override name = 'BranchInventoryError'

  constructor(code: BranchRefusalCode, message: string, data?: { worktreePath: string }) {
    // Every refusal is of the kind `conflict`; the code tells them apart.
    super(code, message, { kind: 'conflict', data })
  }
}

/** The base against which the branch is judged; fails for what is no branch name, and without a base. */
export async function requireBaseFor(
  parts: Pick<InventoryParts, 'lib' | 'logger'>,
  repo: RepositoryHandle,
  branch: string,
): Promise<InventoryBase> {
  // A name with a leading dash could be read by git as an option, so it is turned away before any
  // git command sees it.
  if (branch.startsWith('-') || !isValidRefName(branch)) throw invalidRequest(`'${branch}' is not a valid branch name`)
  const base = await findInventoryBase(parts, repo)
  if (base) return base
  throw new BranchInventoryError('base-unresolvable', 'The default branch of this repository could not be found')
}
