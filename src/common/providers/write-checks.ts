/**
 * What a write to GitHub must look like. The checks take values of any shape, since a write begins on a page or with an
 * agent.
 */
import type { IssueWriteInput } from './issue-writes.ts'
import {
  mergeMethods,
  type PullRequestWriteIdentity,
  type PullRequestWriteInput,
  type WriteRepository,
} from './pull-request-writes.ts'

const largestNumber = 2_147_483_647

export const isNonBlankText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/**
 * `Number.isInteger` is false for text, so '5' is refused and not converted.
 */
export const isGitHubNumber = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 1 && Number(value) <= largestNumber

/**
 * Both names must be single path segments, since neither pattern admits a slash. The lookahead
 * refuses '.' and '..' as a whole name, while '.github' passes.
 */
export const isValidWriteRepository = ({ owner, repo }: Partial<Record<keyof WriteRepository, unknown>>): boolean =>
  typeof owner === 'string' &&
  typeof repo === 'string' &&
  /^[a-z\d_-]+$/i.test(owner) &&
  /^(?!\.\.?$)[a-z\d._-]+$/i.test(repo)

export const isValidWriteIdentity = (identity: Partial<Record<keyof PullRequestWriteIdentity, unknown>>): boolean =>
  isValidWriteRepository(identity) && isGitHubNumber(identity.number) && isNonBlankText(identity.expectedNodeId)

/** Git's own rules for the name of a ref. */
export const isValidBranchName = (value: unknown): value is string =>
  isNonBlankText(value) && !/[\p{Cc} ~^:?*[\\]|\.\.|@\{|\/\/|^@$|^\/|[./]$|(^|\/)\.|\.lock(\/|$)/u.test(value)

/**
 * Takes the full 40 digits only; a shortened hash is refused.
 */
export const isHeadSha = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{40}$/i.test(value)

type Texts = { title?: unknown; body?: unknown }

const isValidBody = ({ body }: Texts) => body === undefined || typeof body === 'string'
const isValidCreation = (texts: Texts) => isNonBlankText(texts.title) && isValidBody(texts)
/**
 * An edit has to change something: {} fails, while a body alone passes, even an empty one, which
 * clears the text. A title that is given can't be blank.
 */
const isValidEdit = (texts: Texts) =>
  texts.title === undefined ? typeof texts.body === 'string' : isValidCreation(texts)

/**
 * A creation is checked first and apart, because it has no number or node id yet. The other
 * actions all need a full identity before their own fields count.
 */
export function isValidPullRequestWriteInput(input: PullRequestWriteInput): boolean {
  if (input.action === 'create') {
    const { headRef, baseRef, expectedRepositoryId } = input
    return (
      isValidWriteRepository(input) &&
      isValidCreation(input) &&
      (expectedRepositoryId === undefined || isNonBlankText(expectedRepositoryId)) &&
      isValidBranchName(headRef) &&
      isValidBranchName(baseRef) &&
      headRef !== baseRef
    )
  }
  if (!isValidWriteIdentity(input)) return false
  if (input.action === 'edit') return isValidEdit(input)
  if (input.action === 'set-state') return input.state === 'open' || input.state === 'closed'
  // Merging and enqueueing share the last check, which requires the base branch and head commit
  // that the caller expects. An unknown action makes this false and is refused.
  const isMerge = input.action === 'merge' ? mergeMethods.includes(input.mergeMethod) : input.action === 'enqueue'
  return isMerge && isValidBranchName(input.expectedBaseRef) && isHeadSha(input.expectedHeadSha)
}

export function isValidIssueWriteInput(input: IssueWriteInput): boolean {
  if (input.action === 'create') return isValidWriteRepository(input) && isValidCreation(input)
  // Reading needs no node id, so it is settled before the check of the identity, which would
  // refuse it.
  if (input.action === 'read') return isValidWriteRepository(input) && isGitHubNumber(input.number)
  if (!isValidWriteIdentity(input)) return false
  switch (input.action) {
    case 'edit':
      return isValidEdit(input)
    case 'set-state':
      // Closing requires one of the two reasons; reopening passes whatever the reason.
      return input.state === 'closed' ? ['completed', 'not_planned'].includes(input.reason) : input.state === 'open'
    case 'resolve':
      return input.intent === undefined || input.intent === 'delete'
    // Deleting needs nothing beyond the identity. Any other action is refused, since the value may
    // not fit its type at run time.
    default:
      return input.action === 'delete'
  }
}
