import { z } from 'zod'
import { recordOf, textOf } from '#common/json/read.ts'
import type { ApiRequest } from '../comments/api-requests.ts'
import { toChangeAuthor, type ChangeAuthor } from './change-author.ts'
import type { ItemPage } from './item-search.ts'

const itemFields = 'id number url createdAt updatedAt repository { nameWithOwner }'
const searchQuery = `query automationSearch($query: String!, $after: String) {
  search(type: ISSUE, query: $query, first: 100, after: $after) {
    pageInfo { hasNextPage endCursor }
    nodes { __typename ... on Issue { ${itemFields} } ... on PullRequest { ${itemFields} } }
  }
}`

const byActor = (names: string) =>
  names
    .split(' ')
    .map((name) => `... on ${name}Event { at: createdAt by: actor { login } }`)
    .join(' ')
const issueEntries = `... on IssueComment { at: updatedAt by: author { login } }
  ${byActor('Labeled Unlabeled Assigned Unassigned Milestoned Demilestoned RenamedTitle Closed Reopened')}`
const pullRequestEntries = `${issueEntries}
  ... on PullRequestReview { at: updatedAt by: author { login } }
  ... on PullRequestCommit { commit { committedDate author { user { login } } } }
  ${byActor('Merged HeadRefForcePushed ReviewRequested ReadyForReview ConvertToDraft BaseRefChanged')}`
const changesOf = (entries: string) =>
  `lastEditedAt editor { login } author { login } timelineItems(since: $since, last: 100) { nodes { ${entries} } }`
const changesQuery = `query automationChanges($id: ID!, $since: DateTime!) {
  viewer { login }
  node(id: $id) { ... on Issue { ${changesOf(issueEntries)} } ... on PullRequest { ${changesOf(pullRequestEntries)} } }
}`

const foundItem = z.object({
  __typename: z.string(),
  id: z.string(),
  number: z.number(),
  url: z.string(),
  createdAt: z.coerce.date(),
  updatedAt: z.coerce.date(),
  repository: z.object({ nameWithOwner: z.string() }),
})
const searchAnswer = z.object({
  search: z.object({
    pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullish() }),
    nodes: z.array(foundItem.nullable()),
  }),
})

const person = z.object({ login: z.string() }).nullish()
const time = z.string().nullish()
const commit = z.object({ committedDate: time, author: z.object({ user: person }).nullish() })
const entry = z.object({ at: time, by: person, commit: commit.nullish() })
const changesAnswer = z.object({
  viewer: person,
  node: z
    .object({
      lastEditedAt: time,
      editor: person,
      author: person,
      timelineItems: z.object({ nodes: z.array(entry.nullable()) }),
    })
    .nullable(),
})

async function ask<Answer>(request: ApiRequest, answer: z.ZodType<Answer>, query: string, variables: object) {
  const { data, errors } = recordOf((await request('/graphql', { query, variables })).json) ?? {}
  const parsed = answer.safeParse(data)
  if (parsed.success) return parsed.data
  const message = Array.isArray(errors) && textOf(recordOf(errors[0])?.message)
  throw new Error(message || "GitHub's answer can't be read.")
}

/**
 * The query for each repository or owner that it names, when these are several: in its newer search, GitHub finds nothing
 * in all of them at once. Whoever writes `OR` says how they are meant.
 */
export function splitByScope(query: string): string[] {
  const terms = query.match(/(?:"[^"]*"|[^\s"])+/g) ?? []
  const scopes = terms.filter((term) => /^(?:repo|org|user):/i.test(term))
  if (scopes.length < 2 || terms.some((term) => /^\(|^OR$/.test(term))) return []
  const others = terms.filter((term) => !scopes.includes(term))
  return scopes.map((scope) => [...others, scope].join(' '))
}

export async function searchGitHubPage(request: ApiRequest, text: string, after?: string): Promise<ItemPage> {
  const query = `${text.replace(/(?<!\S)sort:\S+/g, '').trim()} sort:updated-desc`
  const { nodes, pageInfo } = (await ask(request, searchAnswer, searchQuery, { query, after })).search
  return {
    next: (pageInfo.hasNextPage && pageInfo.endCursor) || undefined,
    items: nodes
      .filter((node) => node !== null)
      .map(({ __typename, id, number, url, createdAt, updatedAt, repository }) => ({
        kind: __typename === 'PullRequest' ? 'pr' : 'issue',
        ref: `${repository.nameWithOwner}#${number}`,
        url,
        createdAt: createdAt.toISOString(),
        changedAt: updatedAt.toISOString(),
        findChangeAuthor: (since) => findChangeAuthor(request, id, since),
      })),
  }
}

async function findChangeAuthor(request: ApiRequest, id: string, since: string): Promise<ChangeAuthor> {
  const { viewer, node } = await ask(request, changesAnswer, changesQuery, { id, since })
  if (!node) return 'unknown'
  // A commit whose address belongs to no account is the person's on their own pull request, and else nobody's.
  const unnamed = node.author?.login === viewer?.login ? viewer : undefined
  const changes = [
    { at: node.lastEditedAt, by: node.editor },
    ...node.timelineItems.nodes.map((each) =>
      each?.commit ? { at: each.commit.committedDate, by: each.commit.author?.user ?? unnamed } : each,
    ),
  ].filter((change) => Date.parse(change?.at ?? '') > Date.parse(since))
  const authors = changes.map((change) => change?.by?.login)
  return toChangeAuthor(authors, viewer?.login)
}
