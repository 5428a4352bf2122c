/*
 * Stages runtimes into temporary folders, harms or marks the published copy, and looks at what
 * verification then says. The first tests go through `stageRuntime`, which returns the path and
 * digest that `verifyPublishedRuntime` and `setCondemned` take. The last ones go one level deeper:
 * `stageEntry` lays out a source folder and has `stageFile` bring a single entry, plain or packed,
 * into a staging folder. Each test has a folder of its own, so none depends on what another left
 * behind.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { brotliCompressSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { digestOfManifest, type RuntimeEntry } from './manifest.ts'
import { setCondemned, verifyPublishedRuntime } from './published-runtime.ts'
import { stageFile } from './stage-file.ts'
import { stageRuntime } from './stage-runtime.ts'
import { createTestRuntime, type TestRuntime } from './testing/test-runtime.ts'

/**
 * The empty `packed` declares no entry as compressed, so these tests cover plain source files
 * only.
 */
const stage = ({ sourceRoot, runtimeRoot, manifest }: TestRuntime) =>
  stageRuntime({ sourceRoot, runtimeRoot, manifest, packed: new Map() })

test('a runtime is published once, whole, and runs without its source', async () => {
  using runtime = createTestRuntime()
  // The three calls race for one name. Whoever loses must settle for the winner's folder, and no
  // draft may stay next to it.
  const copies = await Promise.all([stage(runtime), stage(runtime), stage(runtime)])
  const { runtimePath, digest } = copies[0]!
  expect(new Set(copies.map((copy) => copy.runtimePath))).toEqual(new Set([runtimePath]))
  expect(readdirSync(runtime.runtimeRoot)).toEqual([digest])
  // With the source gone, staging can only succeed by taking the copy that is already published.
  rmSync(runtime.sourceRoot, { recursive: true })
  expect((await stage(runtime)).runtimePath).toBe(runtimePath)

  await verifyPublishedRuntime(runtimePath, { expectedDigest: digest })
  // The digest also ties the runtime to its folder's name, while the manifest is compared by
  // content alone, so both ways are tried.
  await verifyPublishedRuntime(runtimePath, { expectedManifest: runtime.manifest })
  // Runs the program from the published folder after the source was deleted, which shows that
  // nothing in it points back there.
  const identity = execFileSync(join(runtimePath, runtime.index.orbiter), ['--identity', String(process.pid)])
  expect(identity.toString()).toMatch(/^\w+:.+\n$/)
})

test.each<[string, (folder: string) => void, string]>([
  ['an extra folder', (folder) => mkdirSync(join(folder, 'x')), 'contains an unlisted directory: x'],
  ['an extra file', (folder) => writeFileSync(join(folder, 'x'), ''), 'contains an unlisted file: x'],
  ['a link', (folder) => symlinkSync('/etc/passwd', join(folder, 'x')), 'contains a link: x'],
  ['a lost file', (folder) => rmSync(join(folder, 'mcp-proxy.mjs')), 'is missing file: mcp-proxy.mjs'],
  ['another mode', (folder) => chmodSync(join(folder, 'orvane-orbiter'), 0o644), 'mode mismatch for orvane-orbiter'],
  ['another content', (folder) => appendFileSync(join(folder, 'orvane-orbiter'), '#'), 'mismatch for orvane-orbiter'],
  ['a broken manifest', (folder) => writeFileSync(join(folder, 'manifest.json'), '{'), 'manifest is not valid JSON'],
  ['no manifest', (folder) => rmSync(join(folder, 'manifest.json')), 'manifest is missing'],
])('a published runtime with %s is refused', async (_, damage, message) => {
  using runtime = createTestRuntime()
  const { runtimePath, digest } = await stage(runtime)
  // What was verified before must not count any more.
  await verifyPublishedRuntime(runtimePath, { expectedDigest: digest })
  // The first verification left its facts in memory. Every damage here shows before or in the
  // comparison with them: an appended `#`, for example, makes the file one byte longer, so the
  // facts differ and the content is hashed again.
  damage(runtimePath)
  await expect(verifyPublishedRuntime(runtimePath, { expectedDigest: digest })).rejects.toMatchObject({
    name: 'RuntimeVerificationError',
    message: expect.stringContaining(message) as string,
  })
})

test('a runtime under another name or of another manifest is refused', async () => {
  using runtime = createTestRuntime()
  const { runtimePath, digest } = await stage(runtime)
  // The new name has the form of a digest and the content is intact, so only the comparison with
  // the folder's name can refuse it.
  const moved = join(runtime.runtimeRoot, '0'.repeat(64))
  renameSync(runtimePath, moved)
  await expect(verifyPublishedRuntime(moved, { expectedDigest: digest })).rejects.toThrow('trusted digest and path')
  await expect(verifyPublishedRuntime(moved, { expectedDigest: 'x' })).rejects.toThrow('lowercase SHA-256 digest')
  // The adapter is part of the digest, so changing it alone makes another runtime.
  const expectedManifest = { ...runtime.manifest, adapter: 'other' }
  await expect(verifyPublishedRuntime(moved, { expectedManifest })).rejects.toThrow(
    'does not match the expected manifest',
  )
})

test('a condemned runtime keeps its name, starts nothing, and is revived by its next use', async () => {
  using runtime = createTestRuntime()
  const { runtimePath, digest } = await stage(runtime)
  await setCondemned(runtimePath, digest, true)
  await expect(verifyPublishedRuntime(runtimePath, { expectedDigest: digest })).rejects.toThrow('is condemned')
  // The expected digest is the one from before the mark, because the digest is taken as if the
  // runtime weren't condemned.
  await verifyPublishedRuntime(runtimePath, { expectedDigest: digest, allowCondemned: true })
  // Staging finds the existing copy, clears its mark and uses it again.
  await stage(runtime)
  await verifyPublishedRuntime(runtimePath, { expectedDigest: digest })
  // Setting and clearing the mark each write a draft into this folder, and neither may remain.
  expect(readdirSync(runtime.runtimeRoot)).toEqual([digest])
})

test('a damaged runtime that nobody needs is published anew', async () => {
  using runtime = createTestRuntime()
  const { runtimePath, digest } = await stage(runtime)
  // This is valid JSON but has no adapter, so the copy counts as unusable instead of making the
  // staging fail.
  writeFileSync(join(runtimePath, 'manifest.json'), '{}')
  expect(digestOfManifest((await stage(runtime)).manifest)).toBe(digest)
  await verifyPublishedRuntime(runtimePath, { expectedDigest: digest })
})

/**
 * One million bytes that shrink to very few, so a small packed file can exceed a limit on its
 * inflated size.
 */
const content = Buffer.from('some text '.repeat(100_000))
const entry: RuntimeEntry = {
  path: 'bin/program',
  mode: '755',
  sha256: createHash('sha256').update(content).digest('hex'),
  kind: 'file',
}

interface SourceCase {
  files: Record<string, string | Buffer>
  /**
   * Puts a link where the entry's file should be; `files` must then leave that path free.
   */
  link?: boolean
  maxInflatedBytes?: number
}

const plain = { files: { 'bin/program': content } }
const packedAs = (bytes: Buffer | string) => ({ files: { 'packed/program.br': brotliCompressSync(bytes) } })
/**
 * Only the start of the compressed stream is kept, so inflating runs out of input before the end.
 */
const cutShort = { files: { 'packed/program.br': brotliCompressSync(content).subarray(0, 20) } }

function stageEntry({ files, link, maxInflatedBytes }: SourceCase, folder: string): Promise<void> {
  const [sourceRoot, stagingFolder] = [join(folder, 'in'), join(folder, 'out')]
  // `bin/x` is there for its folder: without it, `bin` would be missing when the entry is packed,
  // and the link below couldn't be made.
  writeFiles(sourceRoot, { 'bin/x': '', ...files })
  if (link) symlinkSync('/etc/passwd', join(sourceRoot, 'bin/program'))
  const isPacked = 'packed/program.br' in files
  // The key is the path that the entry gets in the runtime, the value says where its compressed
  // bytes lie in the source folder.
  const packed = new Map(isPacked ? [[entry.path, { encoding: 'br', source: 'packed/program.br' }]] : [])
  return stageFile({ sourceRoot, stagingFolder, entry, packed, ...(maxInflatedBytes && { maxInflatedBytes }) })
}

test.each([
  ['as it is', plain],
  ['packed', packedAs(content)],
])('a source file comes %s, and never over another', async (_, source) => {
  using folder = temporaryFolder()
  await stageEntry(source, folder.path)
  const staged = join(folder.path, 'out', entry.path)
  // The mask drops the bits for the type of file and leaves the permissions, here 755.
  expect([readFileSync(staged).equals(content), statSync(staged).mode & 0o777]).toEqual([true, 0o755])
  // The second call uses the same staging folder, where the file of the first one still lies.
  await expect(stageEntry(source, folder.path)).rejects.toMatchObject({ code: 'EEXIST' })
})

// The entry's hash is that of the inflated content, so a packed file with other content fails with
// the same message as a plain one.
test.each<[string, SourceCase, string]>([
  ['has another content', { files: { 'bin/program': 'else' } }, 'runtime source hash mismatch for bin/program'],
  ['is packed with another content', packedAs('else'), 'runtime source hash mismatch for bin/program'],
  ['is packed and cut short', cutShort, 'unexpected end of file'],
  ['inflates without end', { ...packedAs(content), maxInflatedBytes: 1000 }, 'inflates past 1000 bytes'],
  ['is a link', { files: {}, link: true }, 'runtime source is not a regular file: bin/program'],
])('a source file that %s is refused', async (_, source, message) => {
  using folder = temporaryFolder()
  await expect(stageEntry(source, folder.path)).rejects.toThrow(message)
})
