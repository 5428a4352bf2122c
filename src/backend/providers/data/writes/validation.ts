/**
 * Checks a write before anything is sent: first its target, then its action. Only the fields of the action are passed
 * on.
 */
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { cloudProviderOfHost, parseDomain } from '#common/providers/addresses/hosts.ts'
import type { IssueWriteInput } from '#common/providers/issue-writes.ts'
import { isGitHubProvider } from '#common/providers/provider-ids.ts'
import type { PullRequestWriteInput } from '#common/providers/pull-request-writes.ts'
import {
  isNonBlankText,
  isValidIssueWriteInput,
  isValidPullRequestWriteInput,
  isValidWriteIdentity,
  isValidWriteRepository,
} from '#common/providers/write-checks.ts'
import type { WriteTarget } from '#common/providers/write-requests.ts'

/**
 * The `const` type parameter keeps the reason as a literal type, so callers can tell refusals
 * apart by it.
 */
export const refuse = <const Reason extends string>(reason: Reason) => ({ ok: false, reason }) as const

type TargetRefusal = ReturnType<typeof refuse<'invalid-input' | 'unsupported' | 'no-connection'>>

/**
 * Text with outer spaces is refused, not trimmed: `' a '` fails.
 */
const isTrimmedText = (value: unknown): value is string => isNonBlankText(value) && value === value.trim()

function hasHostIdentity(providerId: WriteTarget['providerId'], domain: unknown): boolean {
  if (domain == null) return providerId === 'github'
  const host = isTrimmedText(domain) ? parseDomain(domain)?.host : undefined
  // Both sides must agree. GitHub's cloud host passes only with `github`, and any other host only
  // with another provider, so a cloud address under `githubEnterprise` is refused.
  return host !== undefined && (cloudProviderOfHost(host) === 'github') === (providerId === 'github')
}

/**
 * The order of the checks decides which reason the caller sees. A request that isn't a record has
 * no provider and ends as `invalid-input`; an unsupported provider is reported before its other
 * fields are looked at; a missing connection is reported only once the repository is valid.
 */
export function validatePullRequestWriteTarget(request: unknown): WriteTarget | TargetRefusal {
  const { providerId, connectionId, domain, owner, repo, expectedLogin } = recordOf(request) ?? {}
  if (typeof providerId !== 'string') return refuse('invalid-input')
  if (!isGitHubProvider(providerId)) return refuse('unsupported')
  if (!hasHostIdentity(providerId, domain) || !isValidWriteRepository({ owner, repo })) return refuse('invalid-input')
  if (!isTrimmedText(connectionId)) return refuse('no-connection')
  // The login is optional for `github` but required for an Enterprise Server. When given, it must
  // be trimmed text in both cases.
  if (expectedLogin == null ? providerId !== 'github' : !isTrimmedText(expectedLogin)) return refuse('invalid-input')
  // For `github` the domain is dropped even when it was valid, so one place has one form.
  const place = { providerId, connectionId, owner, repo, domain: providerId === 'github' ? undefined : domain }
  return withoutUndefined({ ...place, expectedLogin: expectedLogin ?? undefined }) as WriteTarget
}

export function validateIssueWriteTarget(request: unknown): WriteTarget | TargetRefusal {
  const { providerId } = recordOf(request) ?? {}
  // Issue writes are narrower than pull request writes: `githubEnterprise` is refused too. A
  // provider that isn't a string passes on to the next check, which answers `invalid-input`.
  if (typeof providerId === 'string' && providerId !== 'github') return refuse('unsupported')
  return validatePullRequestWriteTarget(request)
}

const identity = ['number', 'expectedNodeId']
const expectations = [...identity, 'expectedHeadSha', 'expectedBaseRef']

/**
 * The fields each action may pass on. In a `Map`, an action such as `'constructor'` finds nothing,
 * whereas a plain object would return an inherited member.
 */
const issueFields = new Map<unknown, string[]>([
  ['create', ['title', 'body']],
  ['edit', [...identity, 'title', 'body']],
  ['set-state', [...identity, 'state', 'reason']],
])
const pullRequestFields = new Map<unknown, string[]>([
  ['create', ['title', 'body', 'headRef', 'baseRef', 'expectedRepositoryId']],
  ['edit', [...identity, 'title', 'body']],
  ['set-state', [...identity, 'state']],
  ['enqueue', expectations],
  ['merge', [...expectations, 'mergeMethod']],
])

function pickWrite(request: unknown, { owner, repo }: WriteTarget, fieldsByAction: Map<unknown, string[]>) {
  const given: JsonRecord = recordOf(request) ?? {}
  const { action, title, body } = given
  const fields = fieldsByAction.get(action)
  // A title may be absent but not blank. A body may be an empty string, but null is refused.
  if (!fields || (title !== undefined && !isNonBlankText(title)) || (body !== undefined && typeof body !== 'string'))
    return undefined
  // Fields outside the list are dropped: a `state` sent with `create` goes no further. `owner` and
  // `repo` come from the validated target, not from the request.
  return withoutUndefined({ ...Object.fromEntries(fields.map((name) => [name, given[name]])), action, owner, repo })
}

export function validateIssueWrite(request: unknown, target: WriteTarget): IssueWriteInput | undefined {
  const write = pickWrite(request, target, issueFields) as IssueWriteInput | undefined
  // A reason can't accompany reopening. `in` is enough here, since `pickWrite` has removed
  // undefined fields.
  if (write?.action === 'set-state' && write.state === 'open' && 'reason' in write) return undefined
  return write && isValidIssueWriteInput(write) ? write : undefined
}

export function validatePullRequestWrite(request: unknown, target: WriteTarget): PullRequestWriteInput | undefined {
  const write = pickWrite(request, target, pullRequestFields) as PullRequestWriteInput | undefined
  // A creation has no item identity to compare, so it must name the repository's id.
  if (write?.action === 'create' && write.expectedRepositoryId === undefined) return undefined
  return write && isValidPullRequestWriteInput(write) ? write : undefined
}

/** The issue or pull request that a request names. */
export function validateItemIdentity(request: unknown, { owner, repo }: WriteTarget) {
  const { number, expectedNodeId } = recordOf(request) ?? {}
  // The casts only satisfy the types; the values are unchecked until `isValidWriteIdentity` has
  // passed them.
  const item = { owner, repo, number: number as number, expectedNodeId: expectedNodeId as string }
  return isValidWriteIdentity(item) ? item : undefined
}
