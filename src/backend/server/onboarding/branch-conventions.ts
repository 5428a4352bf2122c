import { clipText } from '#common/text/clip-text.ts'
import { summarizeBranchNames } from '#backend/onboarding/conventions/branch-names.ts'
import { collectRulesFiles } from '#backend/onboarding/conventions/rules-files.ts'
import { branchPrefixOf } from '#backend/tasks/places/branch-names.ts'
import { findRepo, type TaskParts } from '#backend/tasks/service/task-parts.ts'

/**
 * How much of the rules a model reads. A name is requested again and again while a prompt is being written, so it gets
 * no more than it needs.
 */
const maxRulesLength = 2000

/**
 * Reads how a repository names its branches, as an instruction for a model. Null when that can't be told. Never fails.
 */
export async function readBranchConventions(
  { db, git, logger }: Pick<TaskParts, 'db' | 'git' | 'logger'>,
  repoId: string,
): Promise<string | null> {
  const repo = findRepo(db, repoId)
  if (!repo?.trusted) return null
  try {
    const [branches, rules] = await Promise.all([git.branchList(repo.path), collectRulesFiles(repo.path)])
    const summary = summarizeBranchNames(branches, branchPrefixOf(db, repoId))
    const ofBranches = (rules?.content ?? '').split('\n').filter((line) => /\bbranch/i.test(line))
    const parts = [
      summary && `Common prefixes: ${summary.commonPrefixes.join(', ')}`,
      summary && `${summary.prefixedCount} of ${summary.branchCount} branches have a prefix. Recent branches:`,
      ...(summary?.examples ?? []).map((example) => `- ${example}`),
      ofBranches.length > 0 && `Rules of the repository:\n${clipText(ofBranches.join('\n'), maxRulesLength)}`,
    ].filter(Boolean)
    return parts.length > 0 ? parts.join('\n') : null
  } catch (err) {
    logger.debug('the branch conventions of a repository could not be read', { repoId, err })
    return null
  }
}
