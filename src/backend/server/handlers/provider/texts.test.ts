import { expect, test } from 'vitest'
import type { IssueCommentsAnswer } from '#common/providers/item-texts.ts'
import { createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import { createJira } from '#test/kit/hosts/jira/jira.ts'
import { openProviderPage } from './testing/provider-page.ts'

/**
 * Both ends are included: numbers(31, 130) gives 100 strings, and numbers(1, 0) gives none, which
 * startGitHub(0) relies on.
 */
const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => String(from + index))
/**
 * An answer that is not ok comes back whole, so a failed comparison shows its reason.
 */
const bodiesOf = (answer: IssueCommentsAnswer) =>
  answer.status === 'ok' ? { bodies: answer.comments.map(({ body }) => body), truncated: answer.truncated } : answer

/**
 * Each comment has its position as its body, so the expected bodies show both which comments came
 * and in what order.
 */
async function startGitHub(commentCount: number) {
  const github = new GitHubStandIn()
  // The second host answers whatever it is asked with an image. A test that expects no image from
  // it, or no request to it, therefore cannot pass just because the host was unreachable.
  const page = await openProviderPage([github, { hostNames: ['storage.example'], handle: () => ({ body: png }) }])
  await page.connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  const issue = github.addIssue('ada/app')
  const comment = (body: string) => github.addComment(issue, { body, author: 'ada' })
  numbers(1, commentCount).forEach(comment)
  return {
    ...page,
    github,
    issue,
    comment,
    on: { providerId: 'github', issueUrl: `https://github.com/ada/app/issues/${issue.number}` } as const,
  }
}

const png = Buffer.from('89504e470d0a1a0a00000000', 'hex')
const image = { mimeType: 'image/png', data: png.toString('base64') }

// Comments come in pages of 100. With 250, page 3 is the last and gains number 251, so page 2
// supplies the rest. With 300, page 3 is full and number 301 opens page 4, so page 3 is read again
// for the 99 before it.
test.each([
  { name: 'within the last page', count: 250, pages: ['1', '3', '2'] },
  { name: 'on a new page', count: 300, pages: ['1', '3', '4', '3'] },
])('the newest 100 comments come, oldest first, when one is added $name during the read', async ({ count, pages }) => {
  const { provider, hosts, github, issue, comment, on } = await startGitHub(count)
  // The comment is added before the usual answer is made, so that answer already reflects it.
  // Without the limit of one time, the second read of page 3 in the 300 case would add yet another
  // comment.
  hosts.intercept('&page=3', (_request, usual) => (comment(String(count + 1)), usual()), { times: 1 })
  // For 250 this is 152 to 251: exactly 100 bodies, with 151 older ones left out, hence truncated.
  const expected = { bodies: numbers(count - 98, count + 1), truncated: true }

  expect(bodiesOf(await provider.getIssueComments(on))).toEqual(expected)
  // Checked before the second read below, so the list holds the pages of the first one alone.
  expect(hosts.requestsTo('/comments').map(({ url }) => url.searchParams.get('page'))).toEqual(pages)
  // The same comments must come when the request carries the node id of the issue. The
  // interception is used up by now, so no further comment appears.
  expect(bodiesOf(await provider.getIssueComments({ ...on, githubIssueNodeId: issue.id }))).toEqual(expected)
  expect(github.faults).toEqual([])
})

test('a comment is shown whose number takes more than 32 bits', async () => {
  const { provider, github, issue, on } = await startGitHub(1)
  // The number lies above 2147483647, the largest that a signed 32-bit integer, and so an Int in
  // GraphQL, can hold. The answer carries it as a string.
  github.addComment(issue, { databaseId: 3_000_000_000, body: 'New' })
  const answer = await provider.getIssueComments({ ...on, githubIssueNodeId: issue.id })
  expect(answer).toMatchObject({ comments: [{ body: '1' }, { id: '3000000000', body: 'New' }] })
})

test('comments that may not be read are unavailable, while a host in trouble is an error', async () => {
  const { provider, hosts, github, connect, on } = await startGitHub(1)
  // Turns both outcomes into a value that can be compared: the reason of an answer, false for an
  // answer without one, or the text of the error when the request rejects.
  const reasonOf = (issueUrl = on.issueUrl as string) =>
    provider.getIssueComments({ ...on, issueUrl }).then((answer) => 'reason' in answer && answer.reason, String)
  // The two reads below are turned down by their address alone: one names a pull request, the
  // other a host without a connection. Neither may send anything.
  const sent = hosts.requests.length
  expect(await reasonOf('https://github.com/ada/app/pull/1')).toBe('unsupported')
  expect(await reasonOf('https://storage.example/ada/app/issues/1')).toBe('no-connection')
  expect(hosts.requests).toHaveLength(sent)

  const failure = expect.stringContaining('Unable to load comments from the provider.')
  // A 403 alone does not mean refused: with a rate limit message it counts as trouble of the host,
  // like a 500 or a body that is not JSON.
  for (const [fault, outcome] of [
    [{ status: 404 }, 'refused'],
    [{ status: 302, headers: { location: 'https://storage.example/' } }, 'refused'],
    [{ status: 403, json: { message: 'API rate limit exceeded' } }, failure],
    [{ status: 500 }, failure],
    [{ body: '<html>' }, failure],
  ] as const) {
    // Limited to one request, so each fault meets its own read and the read after the loop gets
    // the usual answer.
    hosts.intercept('/comments', fault, { times: 1 })
    expect(await reasonOf()).toEqual(outcome)
  }
  // The redirect to this host was treated as a refusal and not followed.
  expect(hosts.requestsTo('storage.example')).toEqual([])

  const [readKey] = await provider.getIssueCommentsReadKeys(['github', 'gitlab'])
  expect(await provider.getIssueComments(on)).toMatchObject({ readKey, truncated: false })
  // A new token changes the read key even though the login is still ada, so an answer read with
  // the old token can be told from a current one.
  await connect('github', 'github.com', github.addToken('ghp_new', 'ada'))
  expect(await provider.getIssueCommentsReadKeys(['github'])).not.toContain(readKey)
})

test('GitLab under a context path gives its comments and uploads', async () => {
  // The instance lives below /lab, so addresses belong to it by host and path together.
  const gitlab = new GitLabStandIn('https://git.example.com/lab')
  const { provider, hosts, connect } = await openProviderPage([gitlab])
  await connect('gitlabSelfHosted', gitlab.url, gitlab.addToken('glpat-ada', 'ada'))
  const issue = gitlab.addIssue('acme/web/app')
  for (const body of numbers(1, 130)) gitlab.addNote(issue, { body })
  const [providerId, url] = ['gitlabSelfHosted' as const, `${gitlab.url}/acme/web/app/-/issues/${issue.iid}`]

  expect(bodiesOf(await provider.getIssueComments({ providerId, issueUrl: url }))).toEqual({
    bodies: numbers(31, 130),
    truncated: true,
  })
  // The host is the same and only the path differs, which is enough for the connection not to
  // match.
  expect(await provider.getIssueComments({ providerId, issueUrl: url.replace('/lab/', '/other/') })).toMatchObject({
    reason: 'no-connection',
  })
  const upload = `/uploads/${'a'.repeat(32)}/shot.png`
  // The upload is given relative to its project and is read through the API, where the project
  // path is a single encoded segment.
  hosts.intercept(`/lab/api/v4/projects/acme%2Fweb%2Fapp${upload}`, { body: png })
  hosts.intercept('/uploads/avatar/', { body: png })
  expect(await provider.getProviderImage({ providerId, itemUrl: url, src: upload })).toEqual(image)
  expect(await provider.getProviderAvatar(`${gitlab.url}/uploads/avatar/1.png`)).toEqual({
    dataUrl: `data:image/png;base64,${image.data}`,
  })
  // The address contains the intercepted path, but it lies outside /lab and so gives no avatar.
  expect(await provider.getProviderAvatar('https://git.example.com/uploads/avatar/1.png')).toBeNull()
})

test.each([
  { providerId: 'jira', server: undefined, content: '/rest/api/2/attachment/content/9' },
  { providerId: 'jiraServer', server: 'https://jira.example.com/jira', content: '/jira/secure/attachment/9/shot.png' },
] as const)(
  '$providerId gives comments as markdown, attachments by name, and links for its keys',
  async ({ providerId, server, content }) => {
    const jira = createJira({ server })
    const { provider, hosts, connect } = await openProviderPage([jira])
    const connectionId = await connect(providerId, jira.url, jira.token)
    // That makes 250 comments. The last one is in Jira's own markup, so its body has to change
    // from one asterisk on each side to two.
    jira.addIssue('AB-1', { comments: [...numbers(1, 249), '*bold*'] })
    // Smaller than the 100 comments that are wanted, so a single page of the host cannot fill the
    // answer.
    jira.pageSize = 40
    // The fragment must not end up in the address of a comment, as the check of comments.99.url
    // shows.
    const issueUrl = `${jira.url}/browse/AB-1#top`

    const answer = await provider.getIssueComments({ providerId, issueUrl })
    expect(bodiesOf(answer)).toEqual({ bodies: [...numbers(151, 249), '**bold**'], truncated: true })
    expect(answer).toHaveProperty('comments.99.url', `${jira.url}/browse/AB-1?focusedCommentId=250`)
    hosts.intercept('fields=attachment', { json: { fields: { attachment: [{ id: '9', filename: 'shot.png' }] } } })
    hosts.intercept(content, { body: png })
    expect(await provider.getProviderImage({ providerId, itemUrl: issueUrl, src: 'shot.png' })).toEqual(image)

    // In a branch name a key counts in lower case too, so ab-12 becomes AB-12. CAB-12 must not be
    // taken for AB-12 with a letter in front.
    const branches = { kind: 'branch', texts: ['feature/ab-12-login', 'CAB-12'] }
    // While the projects cannot be read, the answer has no links and says that the fetch failed.
    // After stop() the same request succeeds, so the failure must not be remembered.
    const stop = hosts.intercept('/project', { status: 400 })
    expect(await provider.resolveProviderAutolinks(branches)).toEqual({ links: [[], []], fetchFailed: true })
    stop()
    const link = { providerId, connectionId, instanceUrl: jira.url, label: 'AB-12', url: `${jira.url}/browse/AB-12` }
    expect(await provider.resolveProviderAutolinks(branches)).toEqual({ links: [[link], []] })

    // The projects are known from the branches above, so the messages are resolved without any
    // request.
    const sent = hosts.requests.length
    // The first text gives one link: AB-12 counts once, and neither ab-13 in lower case nor xAB-14
    // counts in a message. The second has 40 keys, of which 32 become links, and is marked
    // limited. The third is 70,000 characters long and is marked unavailable, without links.
    const texts = [
      'AB-12 (AB-12) ab-13 xAB-14',
      numbers(1, 40)
        .map((number) => `AB-${number}`)
        .join(' '),
      'AB-1 '.repeat(14_000),
    ]
    const { links, ...marks } = await provider.resolveProviderAutolinks({ kind: 'message', texts })
    expect(links.map(({ length }) => length)).toEqual([1, 32, 0])
    expect(marks).toEqual({ limited: [false, true, false], unavailable: [false, false, true] })
    expect(hosts.requests).toHaveLength(sent)
  },
)

test("an image's address leads the token nowhere else, reaches no private address, and brings only images", async () => {
  const { provider, hosts, on } = await startGitHub(0)
  const read = (src = 'https://github.com/user-attachments/assets/1') =>
    provider.getProviderImage({ providerId: 'github', itemUrl: on.issueUrl, src })
  const sent = hosts.requests.length
  // None of these sends a request: another host, a path that resolves to /settings, the API host,
  // and a scheme that is not for the web.
  for (const src of [
    'https://storage.example/a.png',
    '/user-attachments/../settings',
    'https://api.github.com/user',
    'file:///etc/passwd',
  ])
    expect(await read(src)).toBeNull()
  expect(hosts.requests).toHaveLength(sent)

  const redirect = (location: string) => ({ status: 302, headers: { location } })
  // A redirect is followed to a public host over https, but not over http or to loopback, private
  // and link-local addresses, including IPv4 written as IPv6. The content decides over the
  // declared type: SVG labelled as PNG is rejected, and so is RIFF audio, which starts like WebP.
  // The last body begins like the accepted image but is more than 11 MiB long.
  for (const [fault, expected] of [
    [redirect('https://storage.example/signed'), image],
    [redirect('http://storage.example/signed'), null],
    ...['localhost', '10.0.0.1', '[::ffff:127.0.0.1]', '169.254.169.254'].map(
      (host) => [redirect(`https://${host}/`), null] as const,
    ),
    [{ body: '<svg xmlns="http://www.w3.org/2000/svg"/>', headers: { 'content-type': 'image/png' } }, null],
    [{ body: 'RIFF....WAVE' }, null],
    [{ body: Buffer.concat([png, Buffer.alloc(11 << 20)]) }, null],
  ] as const) {
    hosts.intercept('user-attachments', fault, { times: 1 })
    expect(await read()).toEqual(expected)
  }
  // Distinct values suffice, as many requests carry the same header; undefined stands for a
  // request without one.
  const tokensSentTo = (place: string) => [
    ...new Set(hosts.requestsTo(place).map(({ headers }) => headers.authorization)),
  ]
  expect([tokensSentTo('user-attachments'), tokensSentTo('storage.example')]).toEqual([['Bearer ghp_ada'], [undefined]])
})

test("an Azure DevOps attachment gets the token of its own organization, and another one's gets none", async () => {
  const azure = createAzureDevOps()
  const { provider, hosts, connect } = await openProviderPage([azure])
  // Both organizations are connected, so a token for the other one exists and its attachment is
  // still not read.
  for (const organization of ['other', 'acme']) {
    azure.addWorkItem(`${organization}/Web`)
    await connect('azure', `https://dev.azure.com/${organization}`, azure.addToken(organization, { organization }))
  }
  hosts.intercept('/attachments/', { body: png })
  const read = (organization: string) =>
    provider.getProviderImage({
      providerId: 'azure',
      itemUrl: 'https://dev.azure.com/acme/Web/_workitems/edit/1',
      src: `https://dev.azure.com/${organization}/project-id/_apis/wit/attachments/1?fileName=a.png`,
    })
  expect([await read('acme'), await read('other')]).toEqual([image, null])
  // One entry means that nothing was sent for the other organization, not even without a token.
  // The header is Basic with an empty user name and the token as password.
  expect(hosts.requestsTo('/attachments/').map(({ headers }) => headers.authorization)).toEqual([
    `Basic ${btoa(':acme')}`,
  ])
})

test('a GitHub attachment that takes no token is read at the signed address in its own comment or item', async () => {
  const github = new GitHubStandIn()
  const storage = 'private-user-images.githubusercontent.com'
  const { provider, hosts, connect } = await openProviderPage([
    github,
    { hostNames: [storage], handle: () => ({ body: png }) },
  ])
  await connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  // Two ids, so that an image found in the wrong text, the item's instead of the comment's, would
  // not match.
  const [inItem, inComment] = [crypto.randomUUID(), crypto.randomUUID()]
  // The ampersand is escaped as in real HTML and has to be decoded before the address is used,
  // which the check of url.search proves.
  const rendered = (id: string) => ({
    json: { body_html: `<img src="https://${storage}/1/2-${id}.png?jwt=j&amp;v=1">` },
  })
  // Has no limit, so the direct read fails each time and the signed address in the rendered text
  // is the remaining way.
  hosts.intercept('user-attachments', { status: 404 })
  hosts.intercept('/repos/ada/app/issues/7', rendered(inItem))
  hosts.intercept('/repos/ada/app/issues/comments/5', rendered(inComment))
  const read = (id: string, commentId?: string) =>
    provider.getProviderImage({
      providerId: 'github',
      itemUrl: 'https://github.com/ada/app/issues/7',
      src: `https://github.com/user-attachments/assets/${id}`,
      commentId,
    })
  // A comment id that is not a plain number gives null and adds no request to the storage host.
  expect([await read(inItem), await read(inComment, '5'), await read(inComment, '../5')]).toEqual([image, image, null])
  expect(hosts.requestsTo(storage).map(({ url, headers }) => [url.search, headers.authorization])).toEqual([
    ['?jwt=j&v=1', undefined],
    ['?jwt=j&v=1', undefined],
  ])
})
