import type { HookOutput } from '#common/git/error-codes.ts'
import { GitCommandError, hasGitErrorCode } from './git-command-error.ts'
import { toGitCommandError } from './to-git-command-error.ts'

/** Whoever follows it has others stage into the commit. */
const gitsAdvice = /Another git process seems to be running[^]*?remove the file manually to continue\.?/g

const explanation =
  'Orvane keeps the index locked while hooks run, so that nothing that others stage gets into your commit. This hook passes over the index that git gives it in GIT_INDEX_FILE. Change the hook, or commit in a terminal.'

/** For the failure of a command during which `lock` is ours: a hook whose git has met it is told of in our words. */
export function explainLockInHook(err: unknown, repoPath: string, lock: string): unknown {
  const refusal = toGitCommandError(err, repoPath)
  if (!hasGitErrorCode(refusal, 'COMMIT_HOOK_FAILED')) return err
  const { output, truncated } = refusal.data as HookOutput
  if (!output.includes(`'${lock}'`)) return err
  const data: HookOutput = { output: `${output.replaceAll(gitsAdvice, '').trim()}\n\n${explanation}`, truncated }
  return new GitCommandError('COMMIT_HOOK_FAILED', explanation, { data, cause: err })
}
