/*
 * Checks how incomplete reads are recorded, merged, narrowed to some providers and used to decide
 * which earlier rows survive. It also covers what snapshots of pull requests treat as a change,
 * how warnings are classified and how list options are cleaned. The coverage tests build on one
 * failed server, `downServer`, and vary what else is known about the read.
 */
import { expect, test } from 'vitest'
import type { ProviderId } from '../provider-ids.ts'
import { normalizeRecentListOptions } from '../recent-list-options.ts'
import { classifyProviderWarning, providerWarningKey, type ProviderWarning } from './provider-warnings.ts'
import {
  describePullRequestSnapshot,
  mergePullRequestEntries,
  readCoverageFingerprint,
} from './pull-request-snapshot.ts'
import {
  filterRowsByReadCoverage,
  mergeReadCoverage,
  normalizeReadCoverage,
  restrictReadCoverage,
  type ReadCoverage,
} from './read-coverage.ts'

const server = 'gitlabSelfHosted'
const setOf = (...ids: ProviderId[]) => new Set(ids)
/**
 * The name serves as both installation and token, so the connection id `down` can be traced to the
 * entry `down`, and through it to its provider.
 */
const entry = (name: string, incomplete = false) =>
  ({ providerId: server, installation: name, tokenId: name, incomplete }) as const
const failed = (...failedProviderIds: ProviderId[]): ReadCoverage => ({ fetchFailed: true, failedProviderIds })
/**
 * The failure names its connection, which confines the damage to one installation. The empty
 * incomplete list is needed, since connection lists count only as a pair.
 */
const downServer = {
  ...failed(server),
  failedConnectionIds: ['down'],
  incompleteConnectionIds: [],
  installationReadCoverage: [entry('down', true)],
}

test('a record is failed as soon as it names anything, and keeps its connections only in pairs', () => {
  expect(normalizeReadCoverage({ fetchFailed: true, failedProviderIds: [] })).toEqual({ fetchFailed: true })
  // `fetchFailed` follows from the named provider, the duplicate collapses, and the failed
  // connections disappear because their partner list is absent.
  expect(normalizeReadCoverage({ failedProviderIds: ['github', 'github'], failedConnectionIds: ['a'] })).toEqual(
    failed('github'),
  )
  expect(normalizeReadCoverage({ failedConnectionIds: [], incompleteConnectionIds: [] })).not.toHaveProperty(
    'fetchFailed',
  )
})

// How far a failure reaches depends on how precisely it is named. Without a provider it absorbs
// the named failure of `github` and marks `up` incomplete. With only a provider it still spoils
// `up`, but with the connection `down` named, `up` stays whole and the server stays failed even
// though it answered.
test.each<{ name: string; records: ReadCoverage[]; answered?: ProviderId[]; merged: ReadCoverage }>([
  {
    name: 'an unattributed failure covers all',
    records: [{ installationReadCoverage: [entry('up')] }, { fetchFailed: true }, failed('github')],
    merged: { fetchFailed: true, installationReadCoverage: [entry('up', true)] },
  },
  {
    name: 'a provider that also answered is incomplete',
    records: [failed('github', 'jira')],
    answered: ['github'],
    merged: { ...failed('jira'), incompleteProviderIds: ['github'] },
  },
  {
    name: 'a named installation leaves the other whole',
    records: [downServer, { installationReadCoverage: [entry('up')] }],
    answered: [server],
    merged: { ...downServer, installationReadCoverage: [entry('down', true), entry('up')] },
  },
  {
    name: 'an unnamed one spoils both',
    records: [failed(server), { installationReadCoverage: [entry('up')] }],
    merged: { ...failed(server), installationReadCoverage: [entry('up', true)] },
  },
])('merging: $name', ({ records, answered, merged }) =>
  expect(mergeReadCoverage(records, new Set(answered))).toEqual(merged),
)

test('restricting keeps the connections only where it can tell whose they are', () => {
  const both = { ...downServer, failedProviderIds: [server, 'github'] as ProviderId[] }
  expect(restrictReadCoverage(both, setOf('jira'))).toEqual({ installationReadCoverage: [] })
  expect(restrictReadCoverage(both, setOf(server))).toEqual(downServer)
  // No entry has the token `hub`, so its provider is unknown and both connection lists go.
  // Spreading over `both` shows that the key must be present with the value undefined: if it were
  // missing, the old `['down']` would remain.
  expect(
    { ...both, ...restrictReadCoverage({ ...both, failedConnectionIds: ['down', 'hub'] }, setOf(server)) }
      .failedConnectionIds,
  ).toBeUndefined()
})

test('rows stay where the new read did not replace them', () => {
  const rows = [
    { providerId: 'jira' },
    { providerId: 'github' },
    ...['up', 'down'].map((installation) => ({ providerId: server, readTarget: { installation } }) as const),
  ] as const
  // Gives the positions of the rows that survive a read of `github` and the server; `jira` was not
  // asked.
  const carried = (coverage: ReadCoverage) =>
    filterRowsByReadCoverage<(typeof rows)[number]>(rows, coverage, setOf('github', server)).map((row) =>
      rows.indexOf(row),
    )

  expect(carried({})).toEqual([0])
  expect(carried({ fetchFailed: true })).toEqual([0, 1, 2, 3])
  // `up` was read in full, so its old row goes, while that of `down` stays because nothing
  // replaced it.
  expect(carried({ ...downServer, installationReadCoverage: [entry('down', true), entry('up')] })).toEqual([0, 3])
})

test('a pull request known by two keys becomes one row in its first place, and snapshots ignore the order of rows', () => {
  const base = { number: 1, state: 'open', draft: false, merged: false, timestampCreatedAt: 't', title: 'T' }
  const row = (pullRequest: { id: string; url?: string; repositoryId?: string; body?: string }) => ({
    providerId: 'github' as const,
    pullRequest: { ...base, ...pullRequest },
  })
  const url = 'https://github.com/a/b/pull/1'
  const [byUrl, other, byId, both] = [
    row({ id: '1', url }),
    row({ id: '2' }),
    row({ id: '1', repositoryId: '7' }),
    row({ id: '1', url, repositoryId: '7' }),
  ]

  // `byUrl` and `byId` share no key with each other. Only `both` carries the two keys that join
  // them, and it takes the earlier position.
  expect(mergePullRequestEntries([byUrl, other, byId], [both])).toEqual([both, other])
  const edited = row({ id: '2', body: 'new' })
  // Neither the order nor the edited body changes the description.
  expect(describePullRequestSnapshot({ pullRequests: [both, other] })).toBe(
    describePullRequestSnapshot({ pullRequests: [edited, both] }),
  )
  expect(describePullRequestSnapshot({ ...downServer, pullRequests: [] })).toBe(
    `incomplete failed:${server} failed-connection:down\n`,
  )
  const prints = [
    [both, other],
    [other, both],
    [edited, both],
  ].map((pullRequests) => readCoverageFingerprint({ pullRequests }))
  // Unlike the description, the fingerprint notices the edited body: the two orders share one
  // value and the edit adds a second.
  expect(new Set(prints).size).toBe(2)
})

const warning = (given: Partial<ProviderWarning>): ProviderWarning => ({
  providerId: 'github',
  message: '',
  isAuth: false,
  ...given,
})

// An explicit `kind` is refined by its details, such as a scope that turns `auth` into
// `scopeDenied`. Without a kind the message is read, and `fetch failed` outweighs `isAuth`. A
// status counts only in parentheses, so `Issue 403` is no rate limit.
test.each<[Partial<ProviderWarning>, string]>([
  [{ kind: 'other', omission: { kind: 'provider-limit' } }, 'incomplete'],
  [{ kind: 'not-found', selector: { kind: 'org', value: 'a' } }, 'selectorMiss'],
  [{ kind: 'auth', isAuth: true, scope: { resourceId: 'a' } }, 'scopeDenied'],
  [{ kind: 'auth', isAuth: true }, 'auth'],
  [{ kind: 'other', cause: { reason: 'unreachable' } }, 'unreachable'],
  [{ isAuth: true, message: 'fetch failed' }, 'transient'],
  [{ message: '(403) Forbidden' }, 'rateLimit'],
  [{ message: '(503) Nope' }, 'transient'],
  [{ message: 'Issue 403' }, 'other'],
])('%j is %s', (given, expected) => expect(classifyProviderWarning(warning(given))).toBe(expected))

test('an absent value and an empty one make two warnings', () => {
  expect(providerWarningKey(warning({ tokenId: '' }))).not.toBe(providerWarningKey(warning({})))
})

test('the options of a recent list are made of any value', () => {
  // The string `'7'` is not a number, so the default of 90 applies. Names are trimmed, put in
  // lower case, deduplicated and sorted; the number and the empty name drop out.
  expect(normalizeRecentListOptions({ updatedWithinDays: '7', includeRepos: [' B/b', 'b/B', 3, '', 'a/a'] })).toEqual({
    updatedWithinDays: 90,
    includeRepos: ['a/a', 'b/b'],
  })
})
