import type { ListedRepository, RepositoryListOutcome } from '#common/providers/read-answers.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** A list of a repository that is left out because it is so long. */
export interface SkippedList extends ListedRepository {
  list: 'pullRequests' | 'issues'
  openCount: number
}

type LongLists = 'skippedRepos' | 'cappedRepos'
type Outcome = Pick<RepositoryListOutcome, LongLists> | undefined

/** The lists that are left out, or those of which only the newest items are there. */
export const longListsOf = (name: LongLists, pullRequests: Outcome, issues: Outcome): SkippedList[] => [
  ...(pullRequests?.[name] ?? []).map((each) => ({ ...each, list: 'pullRequests' as const })),
  ...(issues?.[name] ?? []).map((each) => ({ ...each, list: 'issues' as const })),
]

/** Says above the list what is missing from it. Whoever has chosen repositories misses only what is skipped of those. */
export function skippedListsNoteText(
  t: Translator,
  all: readonly SkippedList[],
  chosen: readonly string[],
): string | undefined {
  const skipped = chosen.length > 0 ? all.filter(({ key }) => chosen.includes(key)) : all
  const [first, ...others] = skipped
  if (!first) return undefined
  if (others.length > 0) return t('dashboard.todo.skippedNote.many', { count: skipped.length })
  const { list, openCount: count, repo } = first
  const facts = { repo, count, countText: count.toLocaleString(t.locale) }
  return t(list === 'pullRequests' ? 'dashboard.todo.skippedNote.onePr' : 'dashboard.todo.skippedNote.oneIssue', facts)
}
