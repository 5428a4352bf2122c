/*
 * Works out how a pull request can be merged now: directly by certain methods, through a merge
 * queue, or not at all and why. It goes from facts already in the write target to the rules of the
 * base branch, which cost extra requests and are read only if nothing earlier decides. What can't
 * be read in full becomes an unavailable answer, never a guess that merging is allowed. A separate
 * query tells whether required checks or reviews are missing.
 */
import {
  mergeMethods,
  type PullRequestMergeCapability,
  type PullRequestWriteFailure,
} from '#common/providers/pull-request-writes.ts'
import type { PagedConnection } from '../model/nodes.ts'
import { knownFields, pageInfoFields, type GitHubAbilities } from '../model/selections.ts'
import { pullRequestWriteFailureOf } from './write-failures.ts'
import { acceptsWrites, type PullRequestWriteTarget, type WriteGraphql } from './write-target.ts'

interface BranchRule {
  type: string
  parameters?: { allowedMergeMethods?: string[] | null } | null
}

const unavailable = (reason: PullRequestWriteFailure): PullRequestMergeCapability => ({ kind: 'unavailable', reason })

/** The ways in which the user can merge the pull request now, as GitHub reports them. */
export async function readPullRequestMergeCapability(
  { repository, node }: PullRequestWriteTarget,
  host: WriteGraphql,
): Promise<PullRequestMergeCapability> {
  const { baseRef } = node
  // The base reference is null when its branch no longer exists, and then there is nothing to
  // merge into.
  if (!acceptsWrites(repository) || node.state !== 'OPEN' || node.isDraft || node.isInMergeQueue || !baseRef) {
    return unavailable('blocked')
  }
  // A null permission means that the host didn't report it. That must be told apart from a role
  // that is too low, so it comes before the check of roles.
  if (repository.viewerPermission === null) return unavailable('unknown')
  if (!['ADMIN', 'MAINTAIN', 'WRITE'].includes(repository.viewerPermission)) return unavailable('forbidden')
  if (node.stack) return unavailable('unsupported')
  // A known queue settles the answer without reading any rules. The same answer follows below if
  // only a MERGE_QUEUE rule shows it.
  if (node.isMergeQueueEnabled) return { kind: 'queue' }

  let branch
  try {
    branch = await readPullRequestBranchRules(baseRef.id, host)
  } catch (error) {
    return unavailable(pullRequestWriteFailureOf(error).reason)
  }
  if (!branch) return unavailable('unknown')
  const { rules } = branch
  const hasRule = (wanted: string) => rules.some(({ type }) => type === wanted)
  if (hasRule('MERGE_QUEUE')) return { kind: 'queue' }

  // A merge commit breaks a linear history, so it needs both sources of that requirement to be
  // silent. Squash and rebase keep the history linear.
  const allowedByRepository = {
    merge: repository.mergeCommitAllowed && !branch.requiresLinearHistory && !hasRule('REQUIRED_LINEAR_HISTORY'),
    squash: repository.squashMergeAllowed,
    rebase: repository.rebaseMergeAllowed,
  }
  // Each rule gives one entry. Rules of other types, and pull request rules without a list, give
  // null or undefined and forbid nothing.
  const lists = rules.map(({ type, parameters }) => (type === 'PULL_REQUEST' ? parameters?.allowedMergeMethods : null))
  // A method must be allowed by the repository and by every list. With ['SQUASH', 'REBASE'] in one
  // rule and ['SQUASH'] in another, only 'squash' is left. An empty list allows no method.
  const methods = mergeMethods.filter(
    (method) =>
      allowedByRepository[method] && lists.every((list) => list?.some((word) => word.toLowerCase() === method) ?? true),
  )
  if (methods.length === 0) return unavailable('blocked')
  // The viewer's default is left out when the rules exclude it, so defaultMethod is always one of
  // methods.
  const defaultMethod = methods.find((method) => method === repository.viewerDefaultMergeMethod.toLowerCase())
  return { kind: 'direct', methods, ...(defaultMethod && { defaultMethod }) }
}

/**
 * Whether checks or reviews are missing that the base branch requires. GitHub still merges for somebody who may bypass
 * the rules. An older Enterprise Server can't tell, and then nobody is kept from merging.
 */
export async function lacksMergeRequirements(id: string, { graphql }: WriteGraphql): Promise<boolean> {
  const { node } = await graphql<{ node: { mergeStateStatus?: string } | null }>(
    (abilities) => `query PullRequestMergeState($id: ID!) {
      node(id: $id) { ... on PullRequest { id ${knownFields(abilities, 'PullRequest', 'mergeStateStatus')} } }
    }`,
    { id },
  )
  return node?.mergeStateStatus === 'BLOCKED'
}

interface RulesAnswer {
  node: {
    id?: string
    refUpdateRule?: { requiresLinearHistory: boolean } | null
    rules?: PagedConnection<BranchRule> | null
  } | null
}

function selectBranchRules(abilities: GitHubAbilities): string {
  const methods = knownFields(abilities, 'PullRequestParameters', 'allowedMergeMethods')
  // Where the server doesn't know allowedMergeMethods, the whole selection is dropped, since
  // GraphQL refuses empty braces.
  const parameters = methods && `parameters { ... on PullRequestParameters { ${methods} } }`
  const hasRules = abilities.has('Ref.rules')
  const rules = `rules(first: 100, after: $cursor) { nodes { type ${parameters} } ${pageInfoFields} }`
  // GraphQL refuses a declared variable that isn't used, so $cursor is declared only together with
  // the rules that page by it.
  return `query PullRequestBranchRules($id: ID! ${hasRules ? ', $cursor: String' : ''}) {
    node(id: $id) { ... on Ref { id refUpdateRule { requiresLinearHistory } ${hasRules ? rules : ''} } }
  }`
}

/** The rules of the base branch. Undefined unless all were read, because a missing one could forbid a way to merge. */
async function readPullRequestBranchRules(id: string, { graphql }: WriteGraphql) {
  const rules: BranchRule[] = []
  const usedCursors = new Set<string>()
  let requiresLinearHistory = false
  for (let cursor: string | undefined; ;) {
    const { node }: RulesAnswer = await graphql<RulesAnswer>(selectBranchRules, { id, cursor })
    if (node?.id !== id) return undefined
    requiresLinearHistory ||= node.refUpdateRule?.requiresLinearHistory === true
    const page = node.rules
    // Nobody can have made a rule where there are none.
    if (page === undefined) return { rules, requiresLinearHistory }
    // A null page, unlike an absent one, means that the rules exist but weren't given. A null
    // entry is a rule that couldn't be read. Both make the list incomplete.
    if (!page?.nodes?.every((rule) => rule !== null)) return undefined
    rules.push(...page.nodes)
    const { hasNextPage, endCursor } = page.pageInfo
    if (!hasNextPage) return { rules, requiresLinearHistory }
    // A next page without a cursor, or with one used before, would repeat pages without end.
    if (!endCursor || usedCursors.has(endCursor)) return undefined
    usedCursors.add((cursor = endCursor))
  }
}
