import { hash } from 'node:crypto'
import { expect, test } from 'vitest'
import { formatTaskShareUrl, parseTaskShareUrl } from '#common/sharing/share-link.ts'
import { checkBundle, normalizeRemoteUrl, type TaskShareBundle } from './bundle.ts'
import { readBoundedResponse } from './drafts-client.ts'
import { toDraftsError } from './share-errors.ts'
import { checkShareJsonNesting, decodeTaskSharePatch, encodeTaskSharePatch } from './share-patch.ts'

const bundle: TaskShareBundle = {
  version: 1,
  capturedAt: '2026-01-05T10:00:00.000Z',
  task: { name: 'Größe', prompt: 'Line\r\nand "{[{[{[{[{[" \\' },
  notes: [],
  links: [],
  repositories: [],
  files: [],
  conversations: [],
}
const { patch, sha256 } = encodeTaskSharePatch(bundle)
const reference = {
  draftId: 'd',
  changesetId: 'c',
  patchId: 'p',
  sha256,
  organizationId: null,
  access: 'public',
} as const
const link = formatTaskShareUrl(reference)

test('a link and a patch read back', () => {
  expect(parseTaskShareUrl(`${link.replace(sha256, sha256.toUpperCase())}&utm=1`)).toEqual(reference)
  expect(decodeTaskSharePatch(patch, sha256)).toEqual(bundle)
})

test.each([
  [`${link}&patchId=q`, 'repeats patchId'],
  [`${link}#top`, 'must use orvane://task/import'],
  [link.replace('task/', 'task:1/'), 'must use orvane://task/import'],
  [`${link}&x=`.padEnd(4097, 'x'), 'URL is invalid'],
  [link.replace('draftId=d', 'draftId=..%2Fuser'), 'draftId must be an id'],
  [link.replace('public', 'organization'), 'organizationId must be an id'],
])('link %# is refused', (text, message) => expect(() => parseTaskShareUrl(text)).toThrow(message))

test.each([
  ['100644\n', '100644\r\n', 'invalid line endings'],
  ['100644', '120000', 'not the expected single-file addition'],
  ['index 0', 'index 1', 'invalid Git metadata'],
  ['+ "notes": [],\n', '', 'invalid hunk'],
  ['+ "notes"', '- "notes"', 'non-addition entry'],
  ['Größe', 'Other', 'blob hash does not match'],
])('a patch whose %j became %j is refused', (from, to, message) => {
  const changed = patch.replace(from, to)
  expect(() => decodeTaskSharePatch(changed, sha256)).toThrow('SHA-256 does not match')
  expect(() => decodeTaskSharePatch(changed, hash('sha256', changed))).toThrow(message)
})

test('JSON may nest 8 deep, and must end', () => {
  const nested = (depth: number) => () => checkShareJsonNesting('['.repeat(depth) + ']'.repeat(depth))
  expect(nested(8)).not.toThrow()
  expect(nested(9)).toThrow('nesting limit')
  for (const text of ['"open', '][', '{']) expect(() => checkShareJsonNesting(text)).toThrow('is invalid')
})

test.each([
  ['git@github.com:acme/app.git', 'https://github.com/acme/app.git'],
  ['github.com:acme/app', 'https://github.com/acme/app'],
  ['ssh://git@host.example:2222/acme/app', 'https://host.example/acme/app'],
  ['https://ada:secret@host.example:8443/app?token=1#x', 'https://host.example:8443/app'],
  ['/home/ada/app', undefined],
  ['C:/work/app', undefined],
  ['file:///home/ada/app', undefined],
  ['ext::sh -c evil', undefined],
])('the remote %s is shared as %s', (remote, url) => expect(normalizeRemoteUrl(remote)).toBe(url))

test("a stranger's bundle names no file, remote, branch or link that could do harm", () => {
  const repositories = [{ key: 'k', name: 'app', remoteUrl: 'file:///etc', branch: '--upload-pack=evil' }]
  expect(checkBundle({ ...bundle, repositories }).repositories).toMatchObject([{ remoteUrl: null, branch: null }])
  const files = [{ name: '../../.bashrc', mimeType: 'text/plain', sizeBytes: 0, base64: '' }]
  expect(() => checkBundle({ ...bundle, files })).toThrow('damaged in files[0].name')
  expect(() => checkBundle({ ...bundle, links: [{ url: 'javascript:1', title: null }] })).toThrow('links[0].url')
  expect(() => checkBundle({ version: 2 })).toThrow('Update Orvane')
})

test.each([
  [409, { code: 'rejected', data: { detail: 'Quota' } }],
  [401, { code: 'signed-out', kind: 'forbidden' }],
  [500, { code: 'unavailable', message: 'Drafts request failed (500)' }],
])('the status %i of the drafts service has its code', (status, expected) => {
  expect(toDraftsError(Object.assign(new Error(), { status, body: { message: 'Quota' } }))).toMatchObject(expected)
})

test('a response is bounded in size and time, and must be UTF-8', async () => {
  await expect(readBoundedResponse(new Response('four'), 3, 60_000)).rejects.toThrow('exceeds size limit')
  await expect(readBoundedResponse(new Response(new ReadableStream()), 3, 1)).rejects.toThrow('read timed out')
  await expect(readBoundedResponse(new Response(Uint8Array.of(255)), 3, 60_000)).rejects.toThrow('not valid')
})
