/** Rows as they come back from the disk. A malformed one counts as absent. */
import { hasTexts, isListOf, isOptional, isText } from '#common/json/checks.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { isProviderId } from './provider-ids.ts'
import type { ProviderIssue, ProviderPullRequestRow } from './rows.ts'

/**
 * The furthest from the epoch, either way, that a JavaScript Date can reach; one millisecond more
 * gives an invalid date, whose `toISOString` throws.
 */
const latestTimeMs = 8_640_000_000_000_000

const isFilled = (value: unknown) => isText(value) && value !== ''
const isBoolean = (value: unknown) => typeof value === 'boolean'
const areOptionalTexts = (record: JsonRecord, members: string[]) =>
  members.every((name) => isOptional(record[name], isText))
const isPerson = (value: unknown) => hasTexts(value, ['username']) && isOptional(value.avatarUrl, isText)
const isNamedRef = (value: unknown) => hasTexts(value, ['id', 'name'])

/**
 * The cast only satisfies the type of `includes`: a category that isn't a string is not found in
 * the list, and so is refused.
 */
const isProviderState = (value: unknown) =>
  hasTexts(value, ['name']) &&
  isOptional(value.category, (word) => ['TO_DO', 'IN_PROGRESS', 'DONE'].includes(word as string))

/**
 * Negative times pass, while NaN fails the comparison and is refused.
 */
const hasProvenance = ({ capturedAt, captureId }: JsonRecord) =>
  isOptional(captureId, isFilled) &&
  isOptional(capturedAt, (time) => typeof time === 'number' && Math.abs(time) <= latestTimeMs)

/**
 * `hasTexts` stands first because it narrows `value` to a record, whose members the later checks
 * read. A record with `redirectedFrom` is refused, since that mark belongs to a single answer of
 * the host. Members not named here are copied as they were stored.
 */
export function parseStoredIssue(value: unknown): ProviderIssue | undefined {
  const isValid =
    hasTexts(value, ['title', 'url', 'description', 'issueType']) &&
    hasProvenance(value) &&
    isFilled(value.id) &&
    isFilled(value.identifier) &&
    isListOf(value.assignees, (assignee) => isPerson(assignee) && hasTexts(assignee, ['id'])) &&
    isOptional(value.author, isPerson) &&
    isOptional(value.labels, (labels) => isListOf(labels, (label) => hasTexts(label, ['name']))) &&
    isOptional(value.project, isNamedRef) &&
    isOptional(value.iterations, (iterations) => isListOf(iterations, isNamedRef)) &&
    areOptionalTexts(value, ['repoName', 'repoOwner', 'repoHost', 'state', 'descriptionField', 'githubIssueNodeId']) &&
    isOptional(value.providerState, isProviderState) &&
    value.redirectedFrom === undefined
  // The default comes before the spread, so a stored time wins: a record with 5 keeps 5, one
  // without the member gets 0.
  return isValid ? ({ capturedAt: 0, ...value } as ProviderIssue) : undefined
}

/**
 * Rebuilds the row from its provider and pull request alone, so a stored `carried` does not come
 * back.
 */
export function parseStoredPullRequestRow(row: unknown): ProviderPullRequestRow | undefined {
  if (!isRecord(row) || !isProviderId(row.providerId)) return undefined
  const { providerId, pullRequest: value } = row
  // `Number.isFinite` does not convert, so a number kept as the text "12" is refused.
  const isValid =
    hasTexts(value, ['title', 'description', 'state', 'repoName', 'timestampCreatedAt']) &&
    hasProvenance(value) &&
    isFilled(value.id) &&
    isFilled(value.url) &&
    Number.isFinite(value.number) &&
    isBoolean(value.merged) &&
    isBoolean(value.draft) &&
    isOptional(value.author, isPerson) &&
    areOptionalTexts(value, ['repositoryId', 'repoOwner', 'repoHost', 'headBranch', 'baseBranch']) &&
    areOptionalTexts(value, ['baseRepoCloneHttps', 'baseRepoCloneSsh']) &&
    isOptional(value.authoredByMe, isBoolean) &&
    isOptional(value.headRepo, (repository) => hasTexts(repository, ['owner']) && isBoolean(repository.isFork)) &&
    isOptional(value.headRepoUnknown, (mark) => mark === true) &&
    isOptional(value.milestone, (milestone) => milestone === null || hasTexts(milestone, ['id', 'title']))
  return isValid ? ({ providerId, pullRequest: { capturedAt: 0, ...value } } as ProviderPullRequestRow) : undefined
}
