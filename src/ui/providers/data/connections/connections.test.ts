/*
 * Checks the pure helpers behind connections, without a page or a client: how accounts are named
 * and told apart, which one is chosen beforehand, and which saved scopes a disconnect removes. The
 * last test chains two helpers as the disconnect mutation does, first working out the cleanup and
 * then applying it to the saved value.
 */
import { expect, test } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { connectionCaption, distinctProviderAccountLabels, pickConnectionTokenId } from './connection-choice.ts'
import { cleanupOfDisconnect, savedScopeKey, withoutSavedScope } from './saved-scopes.ts'

const account = (tokenId: string, facts: { accountName?: string; domain?: string; resourceName?: string } = {}) => ({
  tokenId,
  primary: true,
  ...facts,
})

// In the second case all three labels start as `ada`. The resource name settles the first; the
// others have none and get the first eight characters of their token ids, which are equal too, so
// the last one is numbered.
test.each([
  {
    name: 'by their names',
    accounts: [account('1', { accountName: ' ada ' }), account('2', { domain: 'x.org' })],
    labels: ['ada', 'x.org'],
  },
  {
    name: 'by resource, then token, then number',
    accounts: [
      account('t1', { accountName: 'ada', resourceName: 'home' }),
      account('abcdefgh1', { accountName: 'ada' }),
      account('abcdefgh2', { accountName: 'ada' }),
    ],
    labels: ['ada (home)', 'ada (abcdefgh)', 'ada (abcdefgh) (2)'],
  },
])('accounts are told apart $name', ({ accounts, labels }) => {
  expect([...distinctProviderAccountLabels(accounts, 'github').values()]).toEqual(labels)
})

test('a connection of Linear says which workspace it reads', () => {
  const captions = [
    account('t1', { accountName: 'Ada', resourceName: 'Acme' }),
    account('t2', { resourceName: 'Acme' }),
    account('t3', { accountName: 'Ada' }),
  ].map((each) => connectionCaption(t, each, 'linear'))
  expect(captions).toEqual(['Ada in Acme', 'Workspace Acme', 'Ada (unknown workspace)'])
})

test('an account is chosen beforehand only where there is no doubt', () => {
  const [one, two] = [account('1'), account('2')]
  // A wanted id that is gone gives an empty choice even if a single connection is left, so the
  // person is not moved to another account unasked.
  expect([
    pickConnectionTokenId([one], undefined),
    pickConnectionTokenId([one, two], undefined),
    pickConnectionTokenId([one, two], '2'),
    pickConnectionTokenId([one], 'gone'),
  ]).toEqual(['1', '', '2', ''])
})

test('the saved scope goes with the connection that read it, and with no other', () => {
  const [first, second] = ['https://one.test', 'https://two.test']
  const connection = (tokenId: string, installation: string) => ({ tokenId, installation, primary: true })
  const provider = {
    id: 'githubEnterprise' as const,
    name: '',
    connected: true,
    connections: [connection('a', first), connection('b', first), connection('c', second)],
    readTokenIds: ['a', 'c'],
  }
  const saved = {
    github: 1,
    [savedScopeKey('githubEnterprise', first)]: 2,
    [savedScopeKey('githubEnterprise', second)]: 3,
  }
  const afterDisconnect = (tokenId?: string) => {
    const cleanup = cleanupOfDisconnect([provider], { providerId: provider.id, tokenId })
    return Object.values(cleanup ? (withoutSavedScope(saved, cleanup) as typeof saved) : saved)
  }
  // Ending `b` removes nothing, as `a` is the one that reads their shared installation. Ending `a`
  // drops the 2, and without a token id both installations lose theirs, so only the 1 of `github`
  // stays.
  expect([afterDisconnect('b'), afterDisconnect('a'), afterDisconnect()]).toEqual([[1, 2, 3], [1, 3], [1]])
})
