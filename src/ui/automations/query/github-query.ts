/*
 * Turns the state of a GitHub search form into a search string, an error key or a one-line
 * summary. Each of the three starts by normalizing the model, so callers may pass raw form state
 * with blanks, duplicates or pull request settings left on an issue search. Validation then builds
 * the string itself to measure its length. Building never refuses a model and just omits state
 * terms it has no entry for, so validation has to come first.
 */
import { longestGitHubSearch } from '#common/automations/automation.ts'
import { mostRepos } from './github-scope.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** A GitHub search, as a form holds it. */
export interface GitHubQueryModel {
  kind: 'issue' | 'pr'
  states: readonly GitHubState[]
  relationship: Relationship
  /** The user whose repositories are searched. */
  user: string | null
  orgs: readonly string[]
  /** `owner/name` */
  repos: readonly string[]
  labels: readonly string[]
  excludeLabels: readonly string[]
  excludeBots: boolean
  /**
   * 'any' adds no term and 'has_review' becomes -review:none. The other values go into review: as
   * they are.
   */
  review: 'any' | 'has_review' | ReviewState
  excludeDrafts: boolean
}

/**
 * The order matters: normalizing filters this list, and the joined result is the key into
 * stateTerms. Choosing closed and then open still gives 'open closed'.
 */
export const githubStates = ['open', 'merged', 'closed'] as const
export type GitHubState = (typeof githubStates)[number]

/** With the qualifier that means it, followed by `@me`. */
const relationships = {
  anyone: null,
  author: 'author',
  assignee: 'assignee',
  mentions: 'mentions',
  involves: 'involves',
  'review-requested': 'review-requested',
  'reviewed-by': 'reviewed-by',
} as const
export type Relationship = keyof typeof relationships
/**
 * Issues lose the two names that contain 'review', which apply to pull requests.
 */
export const relationshipsOf = (kind: GitHubQueryModel['kind']): Relationship[] =>
  (Object.keys(relationships) as Relationship[]).filter((name) => kind === 'pr' || !name.includes('review'))

export const reviewStates = ['none', 'required', 'approved', 'changes_requested'] as const
export type ReviewState = (typeof reviewStates)[number]

/**
 * Each entry becomes its own -author: term when bots are excluded. Authors not in this list still
 * match.
 */
const botAuthors = ['app/dependabot', 'app/renovate', 'app/github-actions']

/** The qualifiers of a set of states, in their order. Sets that are missing can't be searched in one go. */
const stateTerms: Record<GitHubQueryModel['kind'], Record<string, string[]>> = {
  issue: { open: ['is:open'], closed: ['is:closed'], 'open closed': [] },
  pr: {
    open: ['is:open'],
    merged: ['is:merged'],
    closed: ['is:closed', 'is:unmerged'],
    'open closed': ['is:unmerged'],
    'merged closed': ['is:closed'],
    'open merged closed': [],
  },
}

/**
 * Trims, drops blanks and removes repeats, keeping the first place of each: [' bug', 'bug', '']
 * gives ['bug']. Letter case counts, so Bug and bug both stay.
 */
const clean = (values: readonly string[]): string[] => [...new Set(values.map((value) => value.trim()).filter(Boolean))]

/**
 * Returns a new model and leaves the given one alone. Running it twice changes nothing more, which
 * lets validation pass its result on to buildGitHubQuery. An issue search with just 'merged' ends
 * up with no states, and validation then reports stateRequired.
 */
export function normalizeGitHubQueryModel(model: GitHubQueryModel): GitHubQueryModel {
  const isIssue = model.kind === 'issue'
  const { relationship, user } = model
  return {
    ...model,
    states: githubStates.filter((state) => model.states.includes(state) && !(isIssue && state === 'merged')),
    relationship: relationshipsOf(model.kind).includes(relationship) ? relationship : 'anyone',
    user: user?.trim() || null,
    orgs: clean(model.orgs),
    repos: clean(model.repos),
    labels: clean(model.labels),
    excludeLabels: clean(model.excludeLabels),
    review: isIssue ? 'any' : model.review,
    excludeDrafts: !isIssue && model.excludeDrafts,
  }
}

type BuilderError = 'stateRequired' | 'openAndMerged' | 'labelQuote' | 'scopeRequired' | 'tooManyRepos' | 'queryTooLong'

/** The first thing that is wrong; null when the query can be used. */
export function validateGitHubQueryModel(given: GitHubQueryModel): `aiTriggers.builder.error.${BuilderError}` | null {
  // The checks have to see what would really be searched, such as a label list without its blank
  // entries.
  const model = normalizeGitHubQueryModel(given)
  const { kind, states, labels, excludeLabels, user, orgs, repos } = model
  const error = (name: BuilderError) => `aiTriggers.builder.error.${name}` as const
  // Comes before the table lookup, where an empty key would be missing too and give the wrong
  // message.
  if (states.length === 0) return error('stateRequired')
  // Catches open with merged but without closed, which has no entry for pull requests. An empty
  // array is truthy, so choosing all states passes.
  if (!stateTerms[kind][states.join(' ')]) return error('openAndMerged')
  // quote() wraps a value without escaping, so a quotation mark inside a label would end the term
  // early.
  if ([...labels, ...excludeLabels].some((label) => label.includes('"'))) return error('labelQuote')
  if (!user && orgs.length === 0 && repos.length === 0) return error('scopeRequired')
  if (repos.length > mostRepos) return error('tooManyRepos')
  // Measures the whole string with all its qualifiers. A query of exactly the longest length still
  // passes.
  return buildGitHubQuery(model).length > longestGitHubSearch ? error('queryTooLong') : null
}

/**
 * Plain names such as acme/app stay bare. Spaces, colons and letters outside ASCII lead to quotes:
 * good first issue becomes "good first issue".
 */
const quote = (value: string): string => (/^[\w./@-]+$/.test(value) ? value : `"${value}"`)

export function buildGitHubQuery(given: GitHubQueryModel): string {
  const model = normalizeGitHubQueryModel(given)
  const { kind, states, relationship, review, user, orgs, repos, labels, excludeLabels } = model
  const qualifier = relationships[relationship]
  const each = (name: string, values: readonly string[]) => values.map((value) => `${name}:${quote(value)}`)
  return [
    `is:${kind}`,
    ...(stateTerms[kind][states.join(' ')] ?? []),
    ...(qualifier ? [`${qualifier}:@me`] : []),
    ...(review === 'any' || review === 'has_review' ? [] : [`review:${review}`]),
    ...each('user', user ? [user] : []),
    ...each('org', orgs),
    ...each('repo', repos),
    ...each('label', labels),
    ...each('-label', excludeLabels),
    ...(review === 'has_review' ? ['-review:none'] : []),
    ...(model.excludeDrafts ? ['-is:draft'] : []),
    ...(model.excludeBots ? botAuthors.map((author) => `-author:${author}`) : []),
  ].join(' ')
}

/** What is searched for, in one line. */
export function summarizeGitHubQueryFilters(given: GitHubQueryModel, t: Translator): string {
  const model = normalizeGitHubQueryModel(given)
  const { states, review, labels, excludeLabels, excludeDrafts, excludeBots } = model
  const list = (values: readonly string[]) => new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(values)
  // Assembles the last part of a message key: both flags give excludesDraftsAndBots. With neither
  // flag it is a bare 'excludes', which the condition below keeps from being looked up.
  const excluded = `excludes${excludeDrafts ? 'Drafts' : ''}${excludeDrafts && excludeBots ? 'And' : ''}${excludeBots ? 'Bots' : ''}`
  return [
    states.map((state) => t(`aiTriggers.builder.state.${state}`)).join(', '),
    review !== 'any' && t(`aiTriggers.builder.review.${review}`),
    labels.length > 0 && t('aiTriggers.builder.filters.labels', { labels: list(labels) }),
    excludeLabels.length > 0 && t('aiTriggers.builder.filters.withoutLabels', { labels: list(excludeLabels) }),
    (excludeDrafts || excludeBots) &&
      t(`aiTriggers.builder.filters.${excluded as 'excludesDrafts' | 'excludesBots' | 'excludesDraftsAndBots'}`),
  ]
    .filter(Boolean)
    .join(' · ')
}
