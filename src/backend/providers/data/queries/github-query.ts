/*
 * Searches GitHub for issues and pull requests a page at a time, and finds out on demand whether
 * the signed-in user or somebody else has changed one since a given time. A page holds items whose
 * `findChangeAuthor` keeps the request and the node's id, so the second query is sent when a
 * caller asks for it. That query's edits, events and commits are brought into one shape of time
 * and person, filtered by time and summed up as one answer. Failed lookups throw, apart from an
 * item that is absent, which gives `unknown`.
 */
import { lookUp, lookUpAll, unlessCutShort, type Found } from '#backend/providers/clients/github/host/read.ts'
import { nodesOf, type Connection, type PagedConnection } from '#backend/providers/clients/github/model/nodes.ts'
import { pageInfoFields } from '#backend/providers/clients/github/model/selections.ts'
import type { ApiRequest } from '../comments/api-requests.ts'
import { askGitHub } from '../comments/ask-github.ts'
import { toChangeAuthor, type ChangeAuthor } from './change-author.ts'
import type { ItemPage } from './item-search.ts'

interface FoundNode {
  __typename: 'Issue' | 'PullRequest'
  id: string
  number: number
  url: string
  createdAt: string
  updatedAt: string
  repository: { nameWithOwner: string }
}

const itemFields = 'id number url createdAt updatedAt repository { nameWithOwner }'

const readPage = (query: string, after: string | undefined) =>
  lookUp<PagedConnection<FoundNode>>(
    'automationSearch',
    { query: ['String!', query], after: ['String', after] },
    ['search(type: ISSUE, query: $query, first: 100, after: $after)'],
    () => `${pageInfoFields} nodes { __typename ... on Issue { ${itemFields} } ... on PullRequest { ${itemFields} } }`,
  )

type Person = { login: string } | null
type Commit = { committedDate: string; author: { user: Person } | null }

interface ChangedNode {
  lastEditedAt: string | null
  editor: Person
  author: Person
  /** The events that the query asks for. Others are left out of the answer. */
  timelineItems: Connection<{ at?: string; by?: Person; commit?: Commit }>
}

/**
 * `byActor('Closed')` gives `... on ClosedEvent { at: createdAt by: actor { login } }`. The
 * aliases `at` and `by` give events, comments and reviews the same shape, so they need no handling
 * by type later.
 */
const byActor = (names: string) =>
  names
    .split(' ')
    .map((name) => `... on ${name}Event { at: createdAt by: actor { login } }`)
    .join(' ')
/**
 * Comments are dated by `updatedAt`, so editing an old comment counts as a change too.
 */
const issueEntries = `... on IssueComment { at: updatedAt by: author { login } }
  ${byActor('Labeled Unlabeled Assigned Unassigned Milestoned Demilestoned RenamedTitle Closed Reopened')}`
const pullRequestEntries = `${issueEntries}
  ... on PullRequestReview { at: updatedAt by: author { login } }
  ... on PullRequestCommit { commit { committedDate author { user { login } } } }
  ${byActor('Merged HeadRefForcePushed ReviewRequested ReadyForReview ConvertToDraft BaseRefChanged')}`
const changesOf = (entries: string) =>
  `lastEditedAt editor { login } author { login } timelineItems(since: $since, last: 100) { nodes { ${entries} } }`

/**
 * The answers come in the order of the steps: the viewer's login, then the node. Asking for both
 * together saves a request for the login.
 */
const readChanges = (id: string, since: string) =>
  lookUpAll<[string, ChangedNode]>(
    'automationChanges',
    [
      { steps: ['viewer', 'login'] },
      {
        steps: ['node(id: $id)'],
        fields: () =>
          `... on Issue { ${changesOf(issueEntries)} } ... on PullRequest { ${changesOf(pullRequestEntries)} }`,
      },
    ],
    { variables: { id: ['ID!', id], since: ['DateTime!', since] } },
  )

function required<Value>(found: Found<Value>): Value {
  if (found.is === 'found') return found.value
  throw new Error(found.because.message || "GitHub's answer can't be read.")
}

/**
 * Splits a query into one for each repository or owner that it names. GitHub's newer search finds nothing in several of
 * them at once. A query with `OR` stays whole, because its author says how they are meant.
 */
export function splitByScope(query: string): string[] {
  // A quoted part stays in its term, spaces included, so `label:"help wanted"` is one term.
  const terms = query.match(/(?:"[^"]*"|[^\s"])+/g) ?? []
  const scopes = terms.filter((term) => /^(?:repo|org|user):/i.test(term))
  // An empty list means that the query isn't to be split: it names fewer than two scopes, or has
  // `OR` or an opening parenthesis.
  if (scopes.length < 2 || terms.some((term) => /^\(|^OR$/.test(term))) return []
  const others = terms.filter((term) => !scopes.includes(term))
  // `is:open repo:a/b repo:a/c` becomes `is:open repo:a/b` and `is:open repo:a/c`.
  return scopes.map((scope) => [...others, scope].join(' '))
}

export async function searchGitHubPage(request: ApiRequest, text: string, after?: string): Promise<ItemPage> {
  // The query's own sorting is replaced, so that pages begin with the latest changes whatever the
  // text asked for. The lookbehind matches `sort:` at the start of a term, not inside one.
  const query = `${text.replace(/(?<!\S)sort:\S+/g, '').trim()} sort:updated-desc`
  const { nodes, pageInfo } = required(unlessCutShort((await askGitHub(request, readPage(query, after))).answer))
  return {
    next: (pageInfo.hasNextPage && pageInfo.endCursor) || undefined,
    items: nodesOf({ nodes }).map(({ __typename, id, number, url, createdAt, updatedAt, repository }) => ({
      kind: __typename === 'PullRequest' ? 'pr' : 'issue',
      ref: `${repository.nameWithOwner}#${number}`,
      url,
      createdAt: new Date(createdAt).toISOString(),
      changedAt: new Date(updatedAt).toISOString(),
      findChangeAuthor: (since) => findChangeAuthor(request, id, since),
    })),
  }
}

async function findChangeAuthor(request: ApiRequest, id: string, since: string): Promise<ChangeAuthor> {
  const [viewer, node] = (await askGitHub(request, readChanges(id, since))).answer
  const me = required(viewer)
  // Has to come before `required`, which would throw for an absent node.
  if (node.is === 'absent') return 'unknown'
  const { lastEditedAt, editor, author, timelineItems } = required(node)
  // A commit whose address belongs to no account is the person's on their own pull request, and else nobody's.
  const unnamed = author?.login === me ? author : null
  // The time is checked here as well, because `lastEditedAt` isn't limited by `since` in the
  // query. Entries without a time parse to NaN, fail the comparison and drop out. A change at
  // exactly `since` doesn't count.
  const changes = [
    { at: lastEditedAt, by: editor },
    ...nodesOf(timelineItems).map((each) =>
      each.commit ? { at: each.commit.committedDate, by: each.commit.author?.user ?? unnamed } : each,
    ),
  ].filter(({ at }) => Date.parse(at ?? '') > Date.parse(since))
  // A change without a person becomes undefined. With `me` and undefined the result is `unknown`,
  // but one other login is enough for `others`.
  const authors = changes.map(({ by }) => by?.login)
  // What GitHub kept back may be anybody's.
  return toChangeAuthor(node.is === 'found' && node.withheld.length > 0 ? [...authors, undefined] : authors, me)
}
