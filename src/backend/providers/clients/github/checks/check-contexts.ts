/*
 * Collects the check runs and commit statuses of many pull requests, beyond the page that came
 * with each. The selection for that first page is built here too, so that first and later pages
 * have the same fields. Later pages are read in rounds, with several commits in one request, and
 * each page is added to the result object of its pull request. What can't be read marks that
 * result as truncated; only a cancellation is thrown on from a page request.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { GraphQLErrorEntry } from '#backend/providers/clients/core/errors.ts'
import type { GitHubRequests } from '../app/requesters.ts'
import { lookUpAll, type Found, type TypedVariables } from '../host/read.ts'
import { warn } from '../host/transport.ts'
import { isErrorInChecks, isToleratedError } from '../model/graphql-errors.ts'
import {
  nodesOf,
  type CheckContexts,
  type CheckNode,
  type PagedConnection,
  type PullRequestEtagNode,
} from '../model/nodes.ts'
import { pageInfoFields } from '../model/selections.ts'

const pageSize = 100
/**
 * With pages of 100 this allows the first page and four further rounds.
 */
const contextLimit = 500
/**
 * A round of 60 waiting pull requests takes three requests, for 25, 25 and 10 of them.
 */
const readsPerRequest = 25

export interface CheckContextRead {
  /** How much of each check is read. `etag`: only what tells whether it changed. */
  kind: 'etag' | 'full'
  /**
   * Whether to read if each check is required for its pull request. The pull request's number is then the variable `k`
   * with its position.
   */
  readsRequired?: boolean
}

export const selectCheckContexts = (kind: CheckContextRead, i: number): string =>
  `contexts(first: ${pageSize}) { ${contextFields(kind, i)} }`

function contextFields({ kind, readsRequired }: CheckContextRead, i: number): string {
  // The surrounding query must declare the variable: with `i` 3 it is `$k3`.
  const required = readsRequired ? `isRequired(pullRequestNumber: $k${i})` : ''
  const full = (fields: string) => (kind === 'full' ? fields : '')
  return `${pageInfoFields}
    nodes {
      __typename
      ... on CheckRun {
        id databaseId name status conclusion ${full('detailsUrl url title startedAt completedAt')} ${required}
        checkSuite { app { slug } ${full('workflowRun { workflow { name } }')} }
      }
      ... on StatusContext { id context state ${full('targetUrl createdAt')} ${required} }
    }`
}

/**
 * A pull request with another page to read. `read` is the very object in the answer, so adding to
 * it fills the result.
 */
interface Continuation {
  read: CheckContexts
  number: number
  commitId: string
  after: string
}

/** Reads all checks of each pull request's head commit. The first page came with the pull request. */
export async function readCheckContexts(
  github: GitHubRequests,
  pullRequests: readonly Found<PullRequestEtagNode>[],
  kind: CheckContextRead,
): Promise<(CheckContexts | undefined)[]> {
  let waiting: Continuation[] = []

  // Adds a page to its result and queues the next one. `previous` is the cursor that led to this
  // page.
  function take(
    position: Omit<Continuation, 'after'>,
    page: PagedConnection<CheckNode> | undefined,
    errors: readonly GraphQLErrorEntry[],
    previous?: string,
  ) {
    const { read } = position
    read.contexts.push(...nodesOf(page))
    if (errors.some(isErrorInChecks)) read.truncated = true
    if (!page?.pageInfo.hasNextPage) return
    const after = page.pageInfo.endCursor
    // A cursor that didn't move would fetch the same page again, and without a commit id there is
    // no node to ask. Either ends the reading as truncated.
    if (after && after !== previous && position.commitId) waiting.push({ ...position, after })
    else read.truncated = true
  }

  const reads = pullRequests.map((found) => {
    // Keeps the place, so that the answers line up with the pull requests.
    if (found.is !== 'found') return undefined
    const { value: node, withheld } = found
    const read: CheckContexts = { contexts: [], truncated: false }
    const commit = nodesOf(node.commits)[0]?.commit
    take({ read, number: node.number, commitId: commit?.id ?? '' }, commit?.statusCheckRollup?.contexts, withheld)
    return read
  })

  for (let count = pageSize; waiting.length > 0 && count < contextLimit; count += pageSize) {
    // Swapped out before reading, because `take` fills `waiting` with the next round meanwhile.
    const round = waiting
    waiting = []
    for (const group of new ChunkIterator(round, readsPerRequest)) {
      const pages = await readNextPages(github, group, kind)
      for (const [i, position] of group.entries()) {
        const page = pages?.[i]
        // A request that failed leaves `pages` undefined, which truncates its whole group.
        // Otherwise only the pull request whose page is missing or has an error that isn't
        // tolerated is cut short.
        if (page?.is === 'found' && page.withheld.every(isToleratedError))
          take(position, page.value, page.withheld, position.after)
        else position.read.truncated = true
      }
    }
  }
  // Whatever still waits here was stopped by the limit.
  for (const { read } of waiting) read.truncated = true
  return reads
}

/**
 * The variables are numbered within the group, so each request starts again at `$c0`.
 */
async function readNextPages(github: GitHubRequests, group: readonly Continuation[], kind: CheckContextRead) {
  const lookups = group.map(({ commitId, after, number }, i) => ({
    variables: {
      [`c${i}`]: ['ID!', commitId],
      [`a${i}`]: ['String!', after],
      ...(kind.readsRequired && { [`k${i}`]: ['Int!', number] }),
    } as TypedVariables,
    steps: [`c${i}: node(id: $c${i}) as Commit`, 'statusCheckRollup', `contexts(first: ${pageSize}, after: $a${i})`],
    fields: () => contextFields(kind, i),
  }))
  const read = lookUpAll<PagedConnection<CheckNode>[]>('getCheckContexts', lookups)
  try {
    return await github.ask(read)
  } catch (error) {
    if (isCancellation(error)) throw error
    warn(`failed to read a page of check runs; ex=${String(error)}`)
    return undefined
  }
}
