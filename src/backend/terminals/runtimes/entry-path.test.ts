/*
 * Checks which paths a runtime's manifest may list and how the manifest's digest depends on them.
 * Refused and accepted paths go straight to `requireEntryPath`. The last test builds whole
 * manifests with `parseManifest`, because a collision shows only between two entries.
 */
import { expect, test } from 'vitest'
import { requireEntryPath } from './entry-path.ts'
import { digestOfManifest, parseManifest } from './manifest.ts'

/** A path of 4080 characters. */
const deep = `${'a'.repeat(254)}/`.repeat(16)

// A path may break several rules, and the error names the first. Lengths are counted in two units:
// 4080 + 17 = 4097 characters is too long for a path, while 128 two-byte letters make a segment of
// 256 bytes.
test.each([
  ['a/e\u0301', 'must use NFC normalization'],
  [`${deep}${'b'.repeat(17)}`, 'is too long'],
  ['/etc/passwd', 'must be a portable relative path'],
  ['\\\\host\\share', 'must be a portable relative path'],
  ['C:/x', 'must not contain a Windows drive or alternate data stream'],
  ['a/file:stream', 'must not contain a Windows drive or alternate data stream'],
  ['a/./b', 'contains an unsafe path segment'],
  ['a/../../b', 'contains an unsafe path segment'],
  ['a//b', 'contains an unsafe path segment'],
  ['', 'contains an unsafe path segment'],
  [`a/${'é'.repeat(128)}`, 'contains a long segment'],
  ['a./b', 'contains a Windows-ambiguous segment'],
  ['a /b', 'contains a Windows-ambiguous segment'],
  ['a/b?', 'contains a non-portable character'],
  ['nul.txt/a', 'contains a reserved Windows name'],
  ['a/COM7', 'contains a reserved Windows name'],
  ['Manifest.JSON', 'collides with the persisted manifest'],
])('%s %s', (path, message) => {
  expect(() => requireEntryPath(path, 3)).toThrow(`entries[3].path ${message}`)
})

test('names that only look odd are taken', () => {
  // The first two sit exactly on the limits: 4080 + 16 = 4096 characters, and 127 × 2 + 1 = 255
  // bytes. The manifest's name is reserved only as the first segment, so `a/manifest.json` passes.
  const paths = [`${deep}${'b'.repeat(16)}`, `a/${'é'.repeat(127)}x`, '.hidden/...a', 'a/manifest.json', 'company.js']
  expect(paths[0]).toHaveLength(4096)
  for (const path of paths) expect(requireEntryPath(path, 0)).toBe(path)
})

test('a manifest is named by its files, in whatever order, and no two of them may fall together', () => {
  const entry = (path: string) => ({ path, mode: '644', sha256: '0'.repeat(64), kind: 'file' })
  const manifest = (...paths: string[]) => parseManifest({ adapter: 'shell', entries: paths.map(entry) })
  // Neither the order of the entries nor the `condemned` mark changes the digest.
  expect(digestOfManifest(manifest('a', 'b/c'))).toBe(digestOfManifest({ ...manifest('b/c', 'a'), condemned: true }))
  expect(digestOfManifest(manifest('a'))).not.toBe(digestOfManifest(manifest('b')))
  for (const paths of [
    ['a', 'A'],
    ['a', 'a/b'],
  ]) {
    expect(() => manifest(...paths)).toThrow('collides with another entry')
  }
})
