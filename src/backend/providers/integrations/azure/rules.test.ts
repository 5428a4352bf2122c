/*
 * Pins down the Azure rules that turn on small differences in input: where a collection lies on a
 * server, which scope a pull request address names, and how a refusal is explained. These run as
 * tables of plain values. The viewer lookup runs on fake timers with a promise that the test
 * settles itself.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { AzureAccess } from './access.ts'
import { parseAzurePullRequestUrl } from './pull-request-url.ts'
import { describeAzureRefusal } from './refusals.ts'
import { findAzureRepositoryApiBaseUrl } from './repository-placement.ts'
import { OrganizationViewers } from './viewers.ts'

afterEach(() => void vi.useRealTimers())

// In the third row the path `tfs/team` loses its owner and leaves `tfs`, which equals `TFS`
// because names compare without case. In the fourth the whole path already equals the directory,
// so `Team` stays.
test.each([
  ['https://h', 'tfs/x', 'https://h/tfs/x'],
  ['https://h/tfs/Team', undefined, 'https://h/tfs'],
  ['https://h/tfs/team', 'TFS', 'https://h/tfs'],
  ['https://h/Team', 'Team', 'https://h/Team'],
  ['https://h/tfs', 'other', undefined],
  ['https://h', 'tfs/%2e%2e', undefined],
])('on %s the collection Team under %s lies below %s', (apiBaseUrl, virtualDirectory, expected) => {
  expect(findAzureRepositoryApiBaseUrl(apiBaseUrl, { owner: 'Team', virtualDirectory })).toBe(expected)
})

// The fifth row differs from a valid address only in the case of `PullRequest`, which is matched
// exactly, unlike `_git`.
test.each([
  ['https://dev.azure.com/acme/My%20Web/_git/app/pullrequest/12?_a=files', 'acme/My Web/app'],
  ['https://acme.visualstudio.com/_git/app/pullrequest/12', 'acme/app/app'],
  ['https://h/tfs/Coll/Proj/_git/Repo/pullrequest/12', 'Coll/Proj'],
  ['https://h/Coll/_git/Repo/pullrequest/12', 'Coll/Repo'],
  ['https://h/Coll/Proj/_git/Repo/PullRequest/12', undefined],
  ['https://h/_git/Repo/pullrequest/12', undefined],
])('%s is a pull request of %s', (address, ownerAndRepo) => {
  expect(parseAzurePullRequestUrl(address, 'azureDevOps')).toEqual(
    ownerAndRepo && { ownerAndRepo, prNumber: '12', provider: 'azureDevOps' },
  )
})

// `isCloudOAuth` is true unless a row says otherwise, so the two `TF400813` rows show that the
// same code is explained only for a cloud OAuth session.
test.each([
  { refusal: { detail: 'VS403463: blocked' }, cause: { reason: 'conditional-access', code: 'VS403463' } },
  { refusal: { typeKey: 'UnauthorizedRequestException' }, cause: { reason: 'access-denied' } },
  {
    refusal: { detail: 'TF400813: no' },
    cause: { reason: 'oauth-app-not-allowed', code: 'TF400813', remedyUrl: 'https://o/_settings/organizationPolicy' },
  },
  { refusal: { detail: 'TF400813: no' }, isCloudOAuth: false, cause: undefined },
  { refusal: { detail: 'The token has expired' }, cause: undefined },
])('the refusal $refusal is explained as $cause.reason', ({ refusal, isCloudOAuth = true, cause }) => {
  expect(describeAzureRefusal({ status: 401, ...refusal }, { isCloudOAuth, organizationUrl: 'https://o' })).toEqual(
    cause,
  )
})

test('an organization that does not say who the user is holds up one read, and is asked again once it has answered', async () => {
  vi.useFakeTimers()
  const lookup = Promise.withResolvers<string>()
  const access = { discoveryKey: 'k', getFilterUserId: () => lookup.promise } as unknown as AzureAccess
  const viewers = new OrganizationViewers()

  // Not awaited yet: the lookup is still pending, so this can settle only once the fake timers
  // have run.
  const first = viewers.getOrganizationViewer(access, 'acme')
  await vi.runAllTimersAsync()
  // The second call gets null with no further timer run; if it waited on a timer again, the test
  // would hang here.
  expect([await first, await viewers.getOrganizationViewer(access, 'ACME')]).toEqual([null, null])
  lookup.resolve('me')
  await vi.runAllTimersAsync()
  expect(await viewers.getOrganizationViewer(access, 'acme')).toEqual({ id: 'me' })
})
