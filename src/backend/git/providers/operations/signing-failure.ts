import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { SigningError } from '#backend/git/errors/commit-errors.ts'
import type { GitCommandLine } from '#backend/git/errors/git-operation-error.ts'
import type { SubProviderContext } from '../context.ts'

/** Git follows a failed signature with the words of any other stop, so this test goes before the operation's own. */
export async function throwIfSigningError(
  { provider }: SubProviderContext,
  gitCommand: GitCommandLine,
  failure: unknown,
  sign = false,
): Promise<void> {
  const reason = findFailureReason('signing', failure)
  if (!reason) return
  if (!sign && !(await provider.config.getSigningConfig(gitCommand.repoPath)).enabled) return
  throw new SigningError({ reason, gitCommand }, failure)
}
