/*
 * Filters and sorts issues and pull requests by a query in GitHub's search syntax. The query is
 * cut into tokens, `testOf` turns a qualifier or bare word into a predicate, and the items that
 * pass are sorted by one value. Items in repositories hidden from the viewer never appear.
 */
import type { GitHubIssue, GitHubPullRequest } from './github-records.ts'
import { pathOf, permissionOf, type GitHubState, type GitHubViewer } from './github-state.ts'

type Item = GitHubIssue | GitHubPullRequest

const sameName = (a: string | null, b: string) => a?.toLowerCase() === b.toLowerCase()

const sortValues: Record<string, (item: Item) => number> = {
  created: (item) => Date.parse(item.createdAt),
  updated: (item) => Date.parse(item.updatedAt),
  comments: (item) => item.comments.length,
  'reactions-+1': (item) => item.thumbsUp,
}

/** GitHub's search of issues and pull requests. A qualifier that it doesn't know fails, so that a slip shows. */
export function searchItems(state: GitHubState, viewer: GitHubViewer, query: string): Item[] {
  const tests: ((item: Item) => boolean)[] = []
  const scopes: ((item: Item) => boolean)[] = []
  let sort = 'created-desc'
  // Two bounds on one date have to be written as a range, such as
  // `created:2024-01-01..2024-02-01`.
  if (/\b(created|updated):.* \1:/.test(query)) throw new Error(`Two conditions on one date: ${query}`)
  // Each match splits into minus, key and value: `-label:"good first"` gives `-`, `label` and
  // `good first`, while a bare word has no key.
  for (const [, minus, key, quoted, bare] of query.matchAll(/(-?)(?:([a-z-]+):)?(?:"([^"]*)"|(\S+))/g)) {
    const value = quoted ?? bare ?? ''
    if (key === 'sort') sort = value
    // In the older search several scopes widen it, where all other qualifiers narrow it.
    else if (key === 'repo' && !minus) scopes.push((item) => sameName(pathOf(item.repository), value))
    else if ((key === 'org' || key === 'user') && !minus) scopes.push((item) => sameName(item.repository.owner, value))
    else {
      const test = testOf(key, value === '@me' ? viewer.login : value)
      tests.push(minus ? (item) => !test(item) : test)
    }
  }
  // `splice(0)` moves the scopes over and empties their list, so the later check of
  // `scopes.length` lets items through. Two different repositories then match nothing, where
  // otherwise an item of either would do.
  if (state.narrowsByScope) tests.push(...scopes.splice(0))
  // The lazy group leaves the direction to the end of the word: `reactions-+1-asc` gives
  // `reactions-+1` and `asc`. Without a direction the order is descending.
  const [, field = '', direction] = /^(.*?)(?:-(asc|desc))?$/.exec(sort) ?? []
  const valueOf = sortValues[field]
  if (!valueOf) throw new Error(`The stand-in doesn't know sort:${sort}`)
  // Items with equal values are ordered by `databaseId`, which keeps the result steady; the
  // direction turns this tie-break round as well.
  return state
    .items()
    .filter((item) => permissionOf(item.repository, viewer) !== 'hidden')
    .filter((item) => tests.every((test) => test(item)) && (!scopes.length || scopes.some((test) => test(item))))
    .sort((a, b) => (valueOf(a) - valueOf(b) || a.databaseId - b.databaseId) * (direction === 'asc' ? 1 : -1))
}

/**
 * Runs while the query is read, so an unknown qualifier throws even if there are no items to
 * search.
 */
function testOf(key: string | undefined, value: string): (item: Item) => boolean {
  const names = (logins: (string | null)[]) => logins.some((login) => sameName(login, value))
  const mentions = (item: Item) => [item, ...item.comments].some(({ body }) => body.includes(`@${value}`))
  switch (key) {
    // Several bare words make one test each, so all of them must occur, in any order and without
    // regard to case.
    case undefined:
      return (item) => `${item.title} ${item.body}`.toLowerCase().includes(value.toLowerCase())
    case 'is':
    case 'type':
      return stateTest(value)
    case 'repo':
      return (item) => sameName(pathOf(item.repository), value)
    case 'org':
    case 'user':
      return (item) => sameName(item.repository.owner, value)
    case 'archived':
      return (item) => String(item.repository.isArchived) === value
    // `draft:false` leaves out issues, whereas `-draft:true` lets them in, as it negates the whole
    // test.
    case 'draft':
      return (item) => item.kind === 'PullRequest' && String(item.isDraft) === value
    case 'author':
      return (item) => names([item.author])
    case 'assignee':
      return (item) => (value === '*' ? item.assignees.length > 0 : names(item.assignees))
    case 'no':
      return (item) => item.assignees.length === 0
    case 'mentions':
      return mentions
    case 'involves':
      return (item) =>
        names([item.author, ...item.assignees, ...item.comments.map(({ author }) => author)]) || mentions(item)
    case 'review-requested':
      return (item) => item.kind === 'PullRequest' && names([...item.reviewRequests, ...item.teamReviewRequests])
    case 'reviewed-by':
      return (item) => item.kind === 'PullRequest' && names(item.reviews.map(({ author }) => author))
    case 'label':
      return (item) => names(item.labels)
    case 'milestone':
      return (item) => names([item.milestone])
    case 'linked':
      return (item) => item.kind === 'Issue' && item.hasLinkedPullRequest
    case 'updated':
      return (item) => isInTime(item.updatedAt, value)
    case 'created':
      return (item) => isInTime(item.createdAt, value)
    default:
      throw new Error(`The stand-in doesn't know the qualifier ${key}:${value}`)
  }
}

function stateTest(word: string): (item: Item) => boolean {
  const tests: Record<string, (item: Item) => boolean> = {
    issue: (item) => item.kind === 'Issue',
    pr: (item) => item.kind === 'PullRequest',
    open: (item) => item.state === 'OPEN',
    // A merged pull request counts as closed too, since anything but OPEN passes.
    closed: (item) => item.state !== 'OPEN',
    merged: (item) => item.state === 'MERGED',
    unmerged: (item) => item.kind === 'PullRequest' && item.state !== 'MERGED',
  }
  const test = tests[word]
  if (!test) throw new Error(`The stand-in doesn't know is:${word}`)
  return test
}

function isInTime(time: string, condition: string): boolean {
  const [from, to] = condition.split('..')
  // Both ends of a range belong to it.
  if (to) return isInTime(time, `>=${from}`) && isInTime(time, `<=${to}`)
  const [, operator, bound = ''] = /^([<>]=?)(.*)$/.exec(condition) ?? []
  const difference = Date.parse(time) - Date.parse(bound)
  // A condition without an operator, such as a plain date, also ends here, because it yields no
  // bound.
  if (Number.isNaN(difference)) throw new Error(`The stand-in can't read the time condition ${condition}`)
  // Equal times pass only with `>=` or `<=`, so the last line has just earlier and later to tell
  // apart.
  if (difference === 0) return operator?.endsWith('=') === true
  return operator?.startsWith('>') ? difference > 0 : difference < 0
}
