/*
 * Builds an "or" of relationship filters by opening separate lists for each filter, paging through
 * all of them together with `readScopesPage`, and merging issues that several lists contain.
 */
import type { IssueListInput } from '#backend/providers/clients/facade/descriptor.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { IssueListOptions, RepositoryIssuesPage } from './hook-types.ts'
import { readScopesPage, type ScopeReader } from './scope-pages.ts'

/**
 * Reads a page of issues, for a host whose lists take user names and can't combine filters with "or". `openLists`
 * answers the lists to read for one filter.
 */
export async function readIssuesByFilter(
  { state = 'open', filters = [], includeAllAssignees, sort, cursor, pageSize }: IssueListOptions,
  findViewer: () => Promise<ItemAccount | undefined>,
  openLists: (input: IssueListInput) => ScopeReader<ProviderIssueRecord>[],
): Promise<RepositoryIssuesPage> {
  const viewer = await findViewer()
  // When any assignee is accepted, the other filters are dropped too, and the lists are opened
  // once without a person.
  const wanted = includeAllAssignees && filters.includes('assignee') ? [] : [...new Set(filters)]
  const login = viewer?.username ?? ''
  if (wanted.length > 0 && !login) throw new Error('The current user could not be read, so their issues cannot be told')

  const shared: IssueListInput = { states: state === 'all' ? ['open', 'closed'] : [state], sort, pageSize }
  const people = {
    author: { authorLogin: login },
    assignee: { assigneeLogins: [login] },
    mention: { mentionLogin: login },
  }
  // The filter becomes part of the key, because two filters can open lists with the same key and
  // the cursor must tell them apart.
  const readers = wanted.flatMap((filter) =>
    openLists({ ...shared, ...people[filter] }).map((reader) => ({ ...reader, key: `${filter} ${reader.key}` })),
  )
  const page = await readScopesPage(wanted.length > 0 ? readers : openLists(shared), cursor)
  // Removes duplicates within this page only. An issue keeps its first position but takes the
  // record that came last.
  const values = [...new Map(page.values.map((issue) => [issue.id, issue])).values()]
  // Built from the merged values, so that both arrays have the same length.
  return { ...page, values, viewers: values.map(() => viewer ?? null) }
}
