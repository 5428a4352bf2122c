/*
 * Holds the words that a query may use in each of three segments and what they stand for.
 * `vocabularies` maps the word typed before a colon to an internal facet, together with the values
 * it accepts and whether it needs a provider's scope. `findHead` looks up typed words and
 * `findFacet` internal names, both in the same lists. To-do fields have a separate table that says
 * which providers report them and which values stand for having some or none.
 */
import {
  isGitHostProvider,
  isGitHubProvider,
  isGitLabProvider,
  isJiraProvider,
  isProjectScopedProvider,
  isProviderId,
  providerIds,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import { taskStages } from '#common/records/task-stage.ts'
import { searchSources, type SearchSource } from './tokens.ts'

/** `sessions`: the listing of the workspace tools. */
export type QuerySegment = 'tasks' | 'todo' | 'sessions'
/**
 * The three heads that ask about a state or a presence instead of a value of their own facet.
 */
export type PresenceKind = 'is' | 'no' | 'has'

export const activityValues = ['waiting', 'errored', 'running', 'unread', 'idle', 'stopped'] as const
export type ActivityValue = (typeof activityValues)[number]

/** What a row has for a facet in place of nothing, so that a filter can ask for it. */
export const noValue = {
  group: '__no-group__',
  repo: '__no-repo__',
  task: '__no-task__',
  branch: '__no-branch__',
  role: '__no-role__',
  milestone: '__no-milestone__',
} as const

/**
 * `facet` is the name used in stored tokens, `head` the one that is typed; they can differ, as
 * `taskGroup` and `group` do.
 */
export interface FacetDefinition {
  facet: string
  /** The word before the colon. Without one, only presence words can say it. */
  head?: string
  /** The only values that it takes. Those of `agent` are the context's. */
  words?: readonly string[]
  /** Any value is an exact one. */
  asTyped?: true
  /**
   * The head must carry a provider, as in `label@github:bug`; without one, the tokenizer takes it
   * for plain text.
   */
  scoped?: true
  /** A comma belongs to the value. */
  noList?: true
}

/**
 * `says` tells what a row with this value means. A row with `terminal` at `live` has a terminal,
 * so `no:terminal` becomes the exclusion `!terminal:live`. A row with the `noValue` entry for a
 * group lacks one, so there it is `-no:group` that excludes.
 */
export interface PresenceWord {
  facet: string
  value: string
  says: 'has' | 'lacks'
}

interface Vocabulary {
  facets: readonly FacetDefinition[]
  is: Readonly<Record<string, PresenceWord>>
  /** The words behind `no:` and `has:`. */
  no: Readonly<Record<string, PresenceWord>>
  /**
   * The places that `in:` may name in this segment.
   */
  sources: readonly SearchSource[]
}

const has = (facet: string, value: string): PresenceWord => ({ facet, value, says: 'has' })
const lacks = (facet: string, value: string): PresenceWord => ({ facet, value, says: 'lacks' })

/**
 * Shared by the tasks and sessions segments, so a change here reaches both. The to-do list has its
 * own `repo`, which is scoped.
 */
const ofTasks: FacetDefinition[] = [
  { facet: 'repo', head: 'repo' },
  { facet: 'branch', head: 'branch' },
  { facet: 'taskGroup', head: 'group' },
  { facet: 'activity', head: 'activity', words: activityValues },
  { facet: 'agent', head: 'agent' },
]

/**
 * A facet without a `head` can't be typed directly: `linked:` is no word for tasks, where
 * `is:linked` says it, but it is one for the to-do list. Facet names are part of stored tokens, so
 * renaming one affects saved filters, while a `head` is just what people type.
 */
export const vocabularies: Readonly<Record<QuerySegment, Vocabulary>> = {
  tasks: {
    facets: [
      ...ofTasks,
      { facet: 'progress', head: 'progress', words: taskStages },
      { facet: 'type', head: 'type', words: ['task'] },
      { facet: 'session', head: 'session', words: ['has', 'live'] },
      { facet: 'terminal', head: 'terminal', words: ['live'] },
      { facet: 'linked', words: ['linked'] },
      { facet: 'starred', words: ['starred'] },
    ],
    is: { starred: has('starred', 'starred'), linked: has('linked', 'linked') },
    no: { terminal: has('terminal', 'live'), session: has('session', 'has'), group: lacks('taskGroup', noValue.group) },
    sources: searchSources,
  },
  sessions: {
    facets: [...ofTasks, { facet: 'task', head: 'task' }, { facet: 'needsYou', words: ['needs-you'] }],
    is: { 'needs-you': has('needsYou', 'needs-you') },
    no: {
      task: lacks('task', noValue.task),
      group: lacks('taskGroup', noValue.group),
      repo: lacks('repo', noValue.repo),
      branch: lacks('branch', noValue.branch),
    },
    sources: ['name'],
  },
  todo: {
    facets: [
      { facet: 'status', head: 'status', asTyped: true },
      { facet: 'attention', head: 'attention', asTyped: true },
      { facet: 'provider', head: 'provider', words: providerIds },
      { facet: 'type', head: 'type', words: ['pr', 'issue', 'session'] },
      { facet: 'role', head: 'role', words: ['author', 'assignee', 'reviewer', 'mentioned', noValue.role] },
      { facet: 'priority', head: 'priority', words: ['urgent', 'high', 'medium', 'low', 'none', 'not-applicable'] },
      { facet: 'age', head: 'age', words: ['today', 'week', 'month', 'older'] },
      { facet: 'agent', head: 'agent' },
      { facet: 'reviewRequest', head: 'review-request', words: ['mine'] },
      { facet: 'linked', head: 'linked', words: ['current', 'archived', 'none'] },
      { facet: 'repo', head: 'repo', scoped: true },
      { facet: 'assignee', head: 'assignee', scoped: true },
      { facet: 'author', head: 'author', scoped: true },
      { facet: 'reviewer', head: 'reviewer', scoped: true },
      { facet: 'issueType', head: 'issue-type', scoped: true },
      { facet: 'label', head: 'label', scoped: true },
      { facet: 'milestone', head: 'milestone', scoped: true, noList: true },
      { facet: 'project', head: 'project', scoped: true },
      { facet: 'iteration', head: 'iteration', scoped: true },
    ],
    is: {},
    no: {},
    sources: searchSources,
  },
}

/**
 * Looks up by the name in a token, such as `taskGroup`; for the typed word `group` use `findHead`.
 */
export const findFacet = (segment: QuerySegment, facet: string): FacetDefinition | undefined =>
  vocabularies[segment].facets.find((each) => each.facet === facet)

/** What a word before a colon stands for. */
export type HeadEntry =
  | { presence: PresenceKind; facet?: undefined; scoped?: undefined; noList: true }
  | (FacetDefinition & { presence?: undefined })

/**
 * Ignores case. Presence words are tested first and exist in each segment, even where their tables
 * are empty, so a facet whose head was `is`, `no` or `has` could not be reached. `in` is not known
 * here, as the tokenizer reads it by itself.
 */
export function findHead(segment: QuerySegment, word: string): HeadEntry | undefined {
  const head = word.toLowerCase()
  if (head === 'is' || head === 'no' || head === 'has') return { presence: head, noList: true }
  return vocabularies[segment].facets.find((each) => each.head === head)
}

/** A field that items of the to-do list may have or lack. Each needs the scope of a provider. */
interface TodoField {
  /**
   * The value that stands for an item without this field.
   */
  none: string
  /**
   * The value that stands for having the field, whatever it contains.
   */
  some: string
  /**
   * Whether items of this provider can have the field at all.
   */
  isReportedBy: (provider: ProviderId) => boolean
}

/**
 * Milestones pass their own `none`, since they use `__no-milestone__`; the other fields share
 * `__none__`.
 */
const field = (isReportedBy: TodoField['isReportedBy'], none = '__none__'): TodoField => ({
  none,
  some: '__some__',
  isReportedBy,
})
/**
 * Compares the beginning, so it holds for any provider id that starts this way.
 */
const isBitbucket = (provider: ProviderId) => provider.startsWith('bitbucket')
const plansInIterations = (provider: ProviderId) =>
  isProjectScopedProvider(provider) || isJiraProvider(provider) || isGitLabProvider(provider) || provider === 'linear'

/**
 * Keyed by facet, not by typed word. Scoped facets such as `author` and `issueType` are not in it,
 * so a lookup can give undefined.
 */
export const todoFields: ReadonlyMap<string, TodoField> = new Map([
  ['assignee', field(() => true)],
  ['reviewer', field(isGitHostProvider)],
  ['label', field((provider) => !isBitbucket(provider))],
  ['milestone', field((provider) => isGitHubProvider(provider) || isGitLabProvider(provider), noValue.milestone)],
  ['project', field((provider) => !isGitHostProvider(provider) || isProjectScopedProvider(provider))],
  ['iteration', field(plansInIterations)],
])

/**
 * Reads the part before the first slash: `github/team/app` gives `github`. `find` on a list of one
 * both checks the id and narrows its type, and gives undefined for an unknown provider.
 */
export const providerOfScope = (scope: string | undefined): ProviderId | undefined =>
  [scope?.split('/', 1)[0]].find(isProviderId)
