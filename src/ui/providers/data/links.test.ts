/*
 * Checks how links and short references to repositories, issues and pull requests are understood,
 * mostly as tables of an input and its expected reading. The cases cover hosted services and
 * self-hosted servers below a path, and include inputs that must be refused or left as they are.
 * The functions are called directly with made-up addresses, so no network or backend is needed.
 */
import { expect, test } from 'vitest'
import { cloneAddressOf, repoPathFromWebAddress } from '#common/providers/addresses/repository-pages.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'
import { itemAnswersLink } from './item-links.ts'
import { recognizePastedLink } from './pasted-link.ts'
import { issueKeyProject, parseProviderResourceRef, providerResourceRefFor } from './resource-refs.ts'

const connection: ProviderConnection = { tokenId: 't', primary: true }
/**
 * The three servers need a `baseUrl`, as their addresses can't be known from the provider id. Each
 * has a path such as `/tracker`, so a reading that keeps only the host would fail. There is no
 * entry for bitbucket.org, whose link is expected to be refused further down.
 */
const providers = (
  [
    ['github'],
    ['gitlab'],
    ['azure'],
    ['linear'],
    ['jiraServer', 'https://jira.shop.test/tracker'],
    ['bitbucketServer', 'https://git.shop.test/bb'],
    ['gitlabSelfHosted', 'https://lab.shop.test/git'],
  ] satisfies [ProviderId, string?][]
).map(([id, baseUrl]): ProviderSummary => ({
  id,
  name: id,
  connected: true,
  connections: [{ ...connection, ...(baseUrl && { baseUrl, domain: baseUrl }) }],
}))

// Each row names only the fields that matter to it. Between them they fix that spaces around the
// link and trailing pages are dropped, that nested groups belong to the owner (`shop/web`), that
// the owner is decoded while the address keeps `%20`, and that an issue named in the query wins
// over the one in the path. The bare `cart-31` gets its address from the Jira server's connection.
test.each([
  {
    pasted: ' https://github.com/ada/shop/pull/12/files#r5 ',
    kind: 'pr',
    link: { url: 'https://github.com/ada/shop/pull/12', identifier: '12', providerId: 'github' },
    repo: { url: 'https://github.com/ada/shop', repoOwner: 'ada', repoName: 'shop' },
    lookup: { url: 'https://github.com/ada/shop/pull/12', org: 'ada', repo: 'shop' },
  },
  {
    pasted: 'https://gitlab.com/shop/web/cart/-/issues/3',
    kind: 'issue',
    link: { identifier: '3' },
    repo: { url: 'https://gitlab.com/shop/web/cart', repoOwner: 'shop/web' },
    lookup: { org: 'shop/web', repo: 'cart', identifier: '3', state: 'all' },
  },
  {
    pasted: 'https://dev.azure.com/shop/web%20shop/_git/cart/pullrequest/8',
    kind: 'pr',
    repo: { url: 'https://dev.azure.com/shop/web%20shop/_git/cart', repoOwner: 'shop/web shop' },
  },
  {
    pasted: 'https://shop.visualstudio.com/DefaultCollection/web/_git/cart/pullrequest/8',
    kind: 'pr',
    repo: { url: 'https://shop.visualstudio.com/web/_git/cart', repoOwner: 'shop/web' },
  },
  {
    pasted: 'https://dev.azure.com/shop/web/_workitems/edit/9',
    kind: 'issue',
    repo: undefined,
    lookup: { org: 'shop', project: 'web', identifier: '9' },
  },
  {
    pasted: 'https://dev.azure.com/shop/web/_boards/board/t/web%20Team/Stories?workitem=9',
    kind: 'issue',
    link: { url: 'https://dev.azure.com/shop/web/_workitems/edit/9' },
    lookup: { org: 'shop', project: 'web', identifier: '9' },
  },
  {
    pasted: 'https://github.com/ada/shop/issues/1?issue=ada%7Ccart%7C2',
    kind: 'issue',
    link: { url: 'https://github.com/ada/cart/issues/2' },
    repo: { url: 'https://github.com/ada/cart' },
    lookup: { repo: 'cart', identifier: '2' },
  },
  {
    pasted: 'https://gitlab.com/shop/cart/-/issues/incident/3/alerts',
    kind: 'issue',
    link: { url: 'https://gitlab.com/shop/cart/-/issues/incident/3', identifier: '3' },
    repo: { url: 'https://gitlab.com/shop/cart' },
  },
  {
    pasted: 'https://git.shop.test/bb/projects/CART/repos/web/pull-requests/4/overview',
    kind: 'pr',
    repo: { url: 'https://git.shop.test/bb/scm/CART/web' },
  },
  {
    pasted: 'https://lab.shop.test/git/shop/web/-/merge_requests/4/diffs',
    kind: 'pr',
    repo: { url: 'https://lab.shop.test/git/shop/web', repoOwner: 'shop', repoName: 'web' },
  },
  {
    pasted: 'https://linear.app/shop/issue/web-7/a-title',
    kind: 'issue',
    link: { identifier: 'WEB-7', url: 'https://linear.app/shop/issue/WEB-7' },
    repo: undefined,
  },
  {
    pasted: 'cart-31',
    kind: 'issue',
    link: { url: 'https://jira.shop.test/tracker/browse/CART-31', identifier: 'CART-31' },
  },
])('$pasted is recognized', ({ pasted, ...expected }) => {
  // `toMatchObject` wants an expected `repo: undefined` to exist as a property, hence the default
  // in front. An unrecognized link still fails, because each row expects a `kind`.
  expect({ repo: undefined, ...recognizePastedLink(pasted, providers) }).toMatchObject(expected)
})

// A link has to be the whole text and lead to an item: words before it, or the address of a mere
// repository, are not enough. `31-cart` has number and letters the wrong way round for an issue
// key.
test.each([
  'see https://github.com/ada/shop/pull/12',
  'https://github.com/ada/shop',
  'https://bitbucket.org/ada/shop/pull-requests/1',
  'javascript:alert(1)',
  '31-cart',
])('%s is a text like any other', (pasted) => {
  expect(recognizePastedLink(pasted, providers)).toBeUndefined()
})

// A number can be a repository's name, as in `group/2048`, but `issues` right after the owner is
// not taken for one. The scheme may be missing.
test.each([
  ['https://gitlab.com/shop/web/cart/-/issues/5', 'shop/web/cart'],
  ['https://gitlab.com/group/2048/-/issues/5', 'group/2048'],
  ['github.com/ada/shop/issues/5?tab=1', 'ada/shop'],
  ['https://github.com/ada/2048', 'ada/2048'],
  ['https://github.com/ada/issues', undefined],
  ['https://github.com', undefined],
  [' ', undefined],
])('the repository of %j is %j', (address, path) => {
  expect(repoPathFromWebAddress(address)).toBe(path)
})

// Pages below a repository are cut back to it, and Bitbucket Server pages become `scm` addresses
// with a lower-case project, or `~ada` for a user. Addresses that show no such page come back
// unchanged. On the unknown host even `?in=old` stays, while GitHub's `?tab=` is dropped.
test.each([
  ['https://github.com/ada/shop/pull/3', 'https://github.com/ada/shop'],
  ['https://github.com/ada/shop/tree/main/src', 'https://github.com/ada/shop'],
  ['https://gitlab.com/shop/web/cart/-/tree/main/src', 'https://gitlab.com/shop/web/cart'],
  ['https://github.com/ada/shop?tab=readme-ov-file#setup', 'https://github.com/ada/shop'],
  ['https://dev.azure.com/ada/My%20shop/_git/web/pullrequest/3', 'https://dev.azure.com/ada/My%20shop/_git/web'],
  ['https://codeberg.org/ada/shop/src/branch/main/src', 'https://codeberg.org/ada/shop'],
  ['https://git.shop.test/ada/shop/blob/main/src/a.ts#L3', 'https://git.shop.test/ada/shop'],
  ['https://git.shop.test/bb/projects/SHOP/repos/web/browse', 'https://git.shop.test/bb/scm/shop/web.git'],
  ['https://git.shop.test/users/ada/repos/web/pull-requests/3', 'https://git.shop.test/scm/~ada/web.git'],
  ['https://git.shop.test/shop/tree/main', 'https://git.shop.test/shop/tree/main'],
  ['https://git.shop.test/ada/shop?in=old', 'https://git.shop.test/ada/shop?in=old'],
  ['https://github.com/ada/shop.git', 'https://github.com/ada/shop.git'],
  ['git@github.com:ada/shop.git', 'git@github.com:ada/shop.git'],
])('for %s git clones %s', (page, address) => {
  expect(cloneAddressOf(page)).toBe(address)
})

test('a resource is named by a text, and read back from it', () => {
  const ref = providerResourceRefFor('bitbucketServer', {
    url: 'https://git.shop.test/bb/projects/CART/repos/web/pull-requests/4',
    identifier: '4',
  })
  // The server's address is what stands before `/projects`, with its `/bb` path.
  expect(ref).toMatchObject({ label: 'CART/web', address: 'https://git.shop.test/bb' })
  // The id alone has to carry everything, the server's address included, since nothing else is
  // given to the parser.
  expect(parseProviderResourceRef(ref!.id)).toEqual(ref)
  expect(
    providerResourceRefFor('linear', { url: 'https://linear.app/shop/issue/WEB-7', identifier: 'WEB-7' })?.id,
  ).toBe('linear:team:WEB')
  // In turn: no name, an unknown kind of resource, a provider without such references, a server's
  // project without the server's address, and no provider.
  const refused = [
    'github:repo:',
    'github:branch:ada/shop',
    'gitea:repo:ada/shop',
    'jiraServer:project:CART',
    ':repo:a',
  ]
  expect(refused.map(parseProviderResourceRef)).toEqual(refused.map(() => undefined))
  // The project is the part before the dash, in upper case, and text after the key is ignored. A
  // key can't start with a digit.
  expect(['ab_1-20 fixes it', '12-ab'].map(issueKeyProject)).toEqual(['AB_1', undefined])
})

test('an issue answers a link of its own site and key alone, or of the key that it had before it moved', () => {
  const link = 'https://a.atlassian.net/browse/AB-1'
  const other = 'https://a.atlassian.net/browse/AB-2'
  const items = [{ url: link }, { url: 'https://b.atlassian.net/browse/AB-1' }, { url: other }]
  const moved = { url: other, redirectedFrom: 'AB-1' }
  // The second item has the right key on another site, and the third the right site with another
  // key. The last has the same address as the third, and matches only through `redirectedFrom`.
  expect([...items, moved].map((item) => itemAnswersLink('jira', link, item))).toEqual([true, false, false, true])
})
