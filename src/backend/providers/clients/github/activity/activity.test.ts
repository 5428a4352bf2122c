/*
 * Runs the activity read against a test GitHub and checks what a caller sees across several reads.
 * The cursor from one read goes back as text into the next, so the encoding and parsing of cursors
 * are exercised together with the paging. Other cases cover a review submitted between two reads,
 * failures within a batch, and malformed cursor text.
 */
import { expect, test } from 'vitest'
import type { PullRequestActivityPage } from '#common/providers/pull-request-activity.ts'
import { inApp, outcomesOf, startGitHub, type TestGitHub } from '../testing/test-github.ts'
import { parsePullRequestActivityCursor } from './activity-cursor.ts'

/**
 * The cast hides that an outcome can also be undefined or the name of an error, so a failed read
 * shows up only as a mismatch in the test that uses the page.
 */
async function read({ api, call }: TestGitHub, text: string | undefined, limit: number) {
  const cursor = text === undefined ? undefined : parsePullRequestActivityCursor(text)
  return outcomesOf(
    await api.getPullRequestActivity(call, [{ ...inApp(1), cursor }], limit),
  )?.[0] as PullRequestActivityPage
}

const at = (second: number) => new Date(Date.UTC(2030, 0, 1, 0, 0, second)).toISOString()

test.each([
  { name: 'whole pages', pageLimit: 100 },
  { name: 'short pages', pageLimit: 9 },
])(
  '200 items, many in one second and arriving between reads, come once each and in order ($name)',
  async ({ pageLimit }) => {
    await using world = await startGitHub()
    const { github } = world
    github.pageLimit = pageLimit
    const found = github.addPullRequest('acme/app')
    let page = await read(world, undefined, 3)
    const [written, delivered]: [string[], string[]] = [[], []]

    while (written.length < 200 || page.hasMore) {
      // Adds one to seven items between reads, because the count runs from `written.length % 7`
      // down to zero. A burst above the limit of 3 leaves the reader behind.
      for (let burst = written.length % 7; burst >= 0 && written.length < 200; burst--) {
        // 23 items in a row share a second: items 0 to 22 are at second 0, and item 23 is at
        // second 1. Only the ids in the cursor can tell them apart.
        const seed = { createdAt: at(Math.floor(written.length / 23)) }
        written.push((written.length % 5 ? github.addComment(found, seed) : github.addReview(found, seed)).id)
      }
      page = await read(world, page.cursor, 3)
      delivered.push(...page.items.map(({ id }) => id))
    }

    expect(delivered).toEqual(written)
    expect(await read(world, page.cursor, 3)).toEqual({ items: [], cursor: page.cursor, hasMore: false })
  },
)

test('a first read brings the latest items, and a review that was pending comes when it is submitted', async () => {
  await using world = await startGitHub()
  const { github } = world
  const found = github.addPullRequest('acme/app')
  const comments = [
    { body: 'later', createdAt: at(2), line: null },
    { body: 'sooner', createdAt: at(1) },
  ]
  const review = github.addReview(found, { state: 'PENDING', createdAt: at(0), comments })
  for (const second of [3, 4, 5])
    github.addComment(found, { body: `at ${second}`, createdAt: at(second), author: null })

  const first = await read(world, undefined, 2)
  expect(first).toMatchObject({ items: [{ body: 'at 4', byViewer: false }, { body: 'at 5' }], hasMore: false })

  Object.assign(review, { state: 'CHANGES_REQUESTED', submittedAt: at(9), updatedAt: at(9) })
  const publishedAt = new Date(at(9))
  // The limit of 2 counts timeline entries, so one review still brings itself and both of its
  // comments, sorted by creation and dated by the submission.
  expect((await read(world, first.cursor, 2)).items).toMatchObject([
    { kind: 'review', state: 'changes-requested', author: { login: 'ada' }, byViewer: true, publishedAt },
    { kind: 'review-comment', body: 'sooner', line: 1, reviewId: review.id, publishedAt },
    { kind: 'review-comment', body: 'later' },
  ])
})

test('a missing and a forbidden pull request leave the others of a batch their pages', async () => {
  await using world = await startGitHub()
  const { api, call, github, hosts } = world
  github.addPullRequest('acme/app')
  github.addPullRequest('locked/app').repository.permissions.ada = 'forbidden'
  const targets = [inApp(2), { ...inApp(1), owner: 'locked' }, inApp(1)]

  expect(outcomesOf(await api.getPullRequestActivity(call, targets, 5))).toMatchObject([
    undefined,
    'AuthenticationError',
    { items: [] },
  ])
  // Now the request as a whole fails, and each target gets that error, even the one that was
  // merely missing before.
  hosts.intercept('graphql', { status: 500 })
  expect(outcomesOf(await api.getPullRequestActivity(call, targets, 5))).toEqual(
    targets.map(() => 'ProviderFetchError'),
  )
})

const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')

// In order: padding, which the cursor pattern doesn't allow, another version, a time that doesn't
// parse, an id that isn't a string, and empty text.
test.each([
  `${encoded({ v: 1, t: at(0), ids: [] })}=`,
  encoded({ v: 2, t: at(0), ids: [] }),
  encoded({ v: 1, t: 'soon', ids: [] }),
  encoded({ v: 1, t: at(0), ids: [1] }),
  '',
])('%j is no cursor', (text) => expect(parsePullRequestActivityCursor(text)).toBeUndefined())
