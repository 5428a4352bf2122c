/*
 * Checks how dialog input becomes requests: which manage actions give something to send, and how
 * autolink texts are batched and their answers matched to the texts. Provider calls are replaced
 * by a mock, so the tests see what is asked and how often.
 */
import { expect, test, vi } from 'vitest'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { batchAutolinkTexts, createBranchAutolinkBatcher, resolveAutolinks } from '../data/autolinks.ts'
import { toManageRequest, type ManageAction } from '#ui/providers/dialogs/dialog-requests.ts'

const target = {
  providerId: 'github',
  connectionId: 'c',
  owner: 'o',
  repo: 'r',
  number: 1,
  expectedNodeId: 'n',
} as const
const shown = { title: 'Old', body: 'Text', headSha: 'a'.repeat(40), baseRef: 'main' }
// Undefined means there is nothing to send. An edit carries only the changed field, with its
// spaces kept, and a blank title stops it even if the body is new. Merging and queueing carry the
// head and base that were shown.
test.each<[ManageAction, { title?: string; body?: string; mergeMethod?: 'squash' }, object | undefined]>([
  ['edit', {}, undefined],
  ['edit', { title: '  ', body: 'New' }, undefined],
  ['edit', { title: 'Old ' }, { action: 'edit', title: 'Old ' }],
  ['edit', { body: 'New' }, { action: 'edit', body: 'New' }],
  ['close', {}, { action: 'set-state', state: 'closed' }],
  ['merge', {}, undefined],
  [
    'merge',
    { mergeMethod: 'squash' },
    { action: 'merge', mergeMethod: 'squash', expectedHeadSha: shown.headSha, expectedBaseRef: 'main' },
  ],
  ['enqueue', {}, { action: 'enqueue', expectedHeadSha: shown.headSha, expectedBaseRef: 'main' }],
])('%s with %o sends %o', (action, entered, expected) => {
  // Each case overrides only what the person changed; the rest equals what was shown.
  const request = toManageRequest(action, target, shown, { title: shown.title, body: shown.body, ...entered })
  expect(request).toEqual(expected && { ...target, ...expected })
})

test('texts go in batches that the back end takes', () => {
  const sizesOf = (texts: string[]) =>
    batchAutolinkTexts({ kind: 'message', texts }).batches.map(({ indices }) => indices.length)
  // A batch takes 1000 texts at most, so 2500 leave 500 for the third.
  expect(sizesOf(Array.from({ length: 2500 }, () => 'x'))).toEqual([1000, 1000, 500])
  // Total length counts too: 15 × 64,000 = 960,000 characters fit in one batch, and 16 × 64,000 =
  // 1,024,000 don't.
  expect(sizesOf(Array.from({ length: 16 }, () => 'x'.repeat(64_000)))).toEqual([15, 1])
  // The empty text is skipped without being unavailable, while one character over 64,000 makes a
  // text unavailable. The indices point into the original list, hence 2 for the last text.
  const { batches, unavailable } = batchAutolinkTexts({ kind: 'message', texts: ['', 'x'.repeat(64_001), 'x'] })
  expect([batches[0]!.indices, unavailable]).toEqual([[2], [false, true, false]])
})

const link = (label: string) => ({
  providerId: 'jira' as const,
  connectionId: 'c',
  instanceUrl: 'https://jira.test',
  label,
  url: `https://jira.test/browse/${label}`,
})

test('branches that appear together ask once, and a short answer is known to be incomplete', async () => {
  // Leaves out "lost" altogether, so the answer has fewer entries than there were texts.
  const resolveProviderAutolinks = vi.fn<BackendClient['provider']['resolveProviderAutolinks']>(async ({ texts }) => ({
    links: texts.filter((text) => text !== 'lost').map((text) => [link(text)]),
  }))
  const client = { provider: { resolveProviderAutolinks } }
  const batcher = createBranchAutolinkBatcher(client)
  const branches = Array.from({ length: 20 }, (_, index) => `AB-${index}`)
  // All are asked before any is awaited, which lets them share a single call.
  const answers = await Promise.all(branches.map((branch) => batcher.ask(branch)))
  expect(answers.map(({ links }) => links[0]![0]!.label)).toEqual(branches)
  expect(resolveProviderAutolinks).toHaveBeenCalledOnce()
  const partial = await resolveAutolinks(client, { kind: 'message', texts: ['AB-1', 'lost'] })
  // The missing entry is filled with an empty list, and the flag tells it apart from a text
  // without links.
  expect(partial).toMatchObject({ links: [[link('AB-1')], []], fetchFailed: true })
})
