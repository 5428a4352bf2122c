/*
 * Checks the plain functions behind the integrations settings: how denials are grouped and worded,
 * how entries that need attention are counted, and how hidden scopes are edited. No component is
 * rendered. Denials are compared as English text, which covers listDenialNotices and denialMessage
 * together, so a change to the wording breaks these cases too.
 */
import { expect, test } from 'vitest'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { countAttention } from './count-attention.ts'
import { denialMessage, listDenialNotices } from './denials.ts'
import { editHiddenScope, type HiddenScopeEdit } from './edit-hidden-scope.ts'

const denial = (scope: ProviderWarning['scope'], more: Partial<ProviderWarning> = {}): ProviderWarning => ({
  providerId: 'github',
  message: '',
  kind: 'auth',
  isAuth: true,
  scope,
  ...more,
})
/**
 * Meant for the second argument of denial. Warnings about repositories do without it, because
 * listDenialNotices sets their reason itself.
 */
const refusedBy = (reason: string) =>
  ({ cause: { reason, remedyUrl: 'https://host/policy' } }) as Partial<ProviderWarning>

// The first case passes b, A and a, and expects 'A, b': the names are sorted, and the last one
// repeats the second in another case. The owner keeps the spelling that came first.
test.each<{ name: string; warnings: ProviderWarning[]; shown: string[] }>([
  {
    name: 'repositories of one owner share a notice, however they are written',
    warnings: ['Org/b', 'org/A', 'ORG/a'].map((repositoryId) => denial({ repositoryId })),
    shown: ['Org does not let this connection read A, b.'],
  },
  {
    name: 'a repository of a subgroup is named, and not the subgroup',
    warnings: [denial({ repositoryId: 'acme/web/app' }, { providerId: 'gitlab' })],
    shown: ['acme/web does not let this connection read app.'],
  },
  {
    name: 'an organization goes by its name',
    warnings: [denial({ resourceId: '7' }, { providerId: 'azure', ...refusedBy('conditional-access') })],
    shown: ['A Conditional Access policy of Acme has blocked the request.'],
  },
  { name: 'another failure is no denial', warnings: [denial({}), denial({}, { kind: 'rate-limit' })], shown: [] },
])('$name', ({ warnings, shown }) => {
  // Only the id '7' has a name. Notices about repositories don't ask for one, as they take the
  // owner from the id.
  const notices = listDenialNotices(warnings, (_provider, id) => (id === '7' ? 'Acme' : undefined))
  expect(notices.map((notice) => denialMessage(t, notice))).toEqual(shown)
})

test('several entries for one copy that is to be cleaned up count once', () => {
  // Shared by a connection and a pending entry below. The same cleanup domain and tokenId give
  // both the same key, although their own ids are 'a' and 'c'.
  const registration = {
    sync: 'pending',
    verification: 'verified',
    cleanup: { domain: 'host', tokenId: 'old', available: true, canResolveMissing: false },
  } as const
  const connections = [
    { tokenId: 'a', primary: true, registration },
    { tokenId: 'b', primary: false },
  ]
  const pending = [{ connectionId: 'c', domain: 'host', registration }]
  // The predicate picks a, and the pending entry counts without being asked about. Both have the
  // cleanup key, so the set holds one item.
  expect(countAttention(connections, pending, ({ tokenId }) => tokenId === 'a')).toBe(1)
  // Now b is picked as well. It has no registration and goes by its own tokenId, which makes a
  // second item.
  expect(countAttention(connections, pending, () => true)).toBe(2)
})

const nothing = { orgs: [], repos: [], projects: [] }
const repo = (name: string, hide: boolean, installation?: string): HiddenScopeEdit => ({
  kind: 'repos',
  name,
  hide,
  installation,
})

// Matching ignores case in both: the first case keeps one entry in the spelling of the edit, and
// the second removes two and leaves 'me/x'.
test.each([
  {
    name: 'hidden again, it takes the new spelling',
    before: ['me/repo'],
    edits: [repo('me/Repo', true)],
    after: ['me/Repo'],
  },
  {
    name: 'shown, every spelling goes',
    before: ['me/repo', 'me/REPO', 'me/x'],
    edits: [repo('me/Repo', false)],
    after: ['me/x'],
  },
])('a repository that is $name', ({ before, edits, after }) => {
  expect(editHiddenScope({ ...nothing, repos: before }, edits)).toEqual({ ...nothing, repos: after })
})

test('each installation hides for itself', () => {
  const project = { id: 'ab', name: 'AB' }
  const edits: HiddenScopeEdit[] = [
    repo('me/a', true, 'https://one'),
    { kind: 'projects', project, hide: true, installation: 'https://two' },
  ]
  // Neither edit shows up in the lists of the other installation or at the top level, which stays
  // empty.
  expect(editHiddenScope(nothing, edits)).toEqual({
    ...nothing,
    installations: {
      'https://one': { ...nothing, repos: ['me/a'] },
      'https://two': { ...nothing, projects: [project] },
    },
  })
})
