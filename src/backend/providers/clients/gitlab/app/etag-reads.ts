/*
 * Reads the fields by which changes to merge requests and issues are detected, many iids in one
 * GraphQL request. Both exported functions only choose the fields and leave the rest to one shared
 * reader. An undefined entry means that the item wasn't found, so an answer that is missing or
 * incomplete throws instead.
 */
import {
  issueEtagFields,
  mergeRequestEtagFields,
  nodesOf,
  type Connection,
  type IssueEtagNode,
  type MergeRequestEtagNode,
} from '../model/selections.ts'
import type { GitLabRequests } from './requests.ts'

/**
 * A longer list is refused before anything is sent, so callers have to split it.
 */
export const mostIidsPerRequest = 100

/** Reads nodes by their iids. Answers one for each in the same order, or undefined. */
async function getEtagFieldsByIid<Node extends { iid: string }>(
  gitlab: GitLabRequests,
  { operation, kind, fields }: { operation: string; kind: 'mergeRequests' | 'issues'; fields: string },
  fullPath: string,
  iids: readonly number[],
): Promise<(Node | undefined)[]> {
  if (iids.length === 0) return []
  if (iids.length > mostIidsPerRequest)
    throw new Error(`Cannot read more than ${mostIidsPerRequest} GitLab iids in one request`)
  // `first` equals the number of iids, so a complete answer fits on one page. `state: all` keeps
  // closed and merged items from looking deleted.
  const data = await gitlab.graphql<{ project: Partial<Record<typeof kind, Connection<Node> | null>> | null }>(
    `query ${operation}($fullPath: ID!, $iids: [String!], $first: Int!) {
      project(fullPath: $fullPath) { ${kind}(iids: $iids, state: all, first: $first) { pageInfo { hasNextPage } nodes { ${fields} } } }
    }`,
    { fullPath, iids: iids.map(String), first: iids.length },
  )
  if (!data) throw new Error(`GitLab returned no data for the ${kind} of ${fullPath}`)
  // A null project is a real answer: none of its items can be found.
  if (!data.project) return iids.map(() => undefined)
  const list = data.project[kind]
  if (!list?.nodes) throw new Error(`GitLab returned no ${kind} for ${fullPath}`)
  // What the page left out would pass for deleted.
  if (list.pageInfo?.hasNextPage) throw new Error(`GitLab returned a partial page of ${kind}`)
  // GitLab gives iids as strings, hence the conversion. For [2, 7, 1] without a 7 the result is
  // node 2, undefined, node 1; a repeated iid gets the same node twice.
  const byIid = new Map(nodesOf(list).map((node) => [node.iid, node]))
  return iids.map((iid) => byIid.get(String(iid)))
}

export function getMergeRequestsEtagFields(
  gitlab: GitLabRequests,
  fullPath: string,
  iids: readonly number[],
  includes: readonly string[] = [],
) {
  const read = {
    operation: 'getMergeRequestsEtagFields',
    kind: 'mergeRequests',
    fields: mergeRequestEtagFields(includes),
  } as const
  return getEtagFieldsByIid<MergeRequestEtagNode>(gitlab, read, fullPath, iids)
}

export function getIssuesEtagFields(
  gitlab: GitLabRequests,
  fullPath: string,
  iids: readonly number[],
  includes: readonly string[] = [],
) {
  const read = { operation: 'getIssuesEtagFields', kind: 'issues', fields: issueEtagFields(includes) } as const
  return getEtagFieldsByIid<IssueEtagNode>(gitlab, read, fullPath, iids)
}
