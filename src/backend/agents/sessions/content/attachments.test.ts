/*
 * Follows attachments from their arrival to the blocks that an agent gets: validation, storing and
 * staging, the takeover by a session, the recovery of older records, and the choice between whole
 * content and links. The tests that touch the disk use real files in a temporary folder, which
 * `using` disposes of when the test ends. Failures are mostly real ones, such as a removed file or
 * a folder in a file's place; refused links and a full disk are passed in as replaced operations.
 */
import { lstatSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import {
  copyStagedUploads,
  materializeInlineAttachment,
  removeStagedUpload,
  stageAttachmentFile,
  storeAttachmentUpload,
} from '#backend/storage/attachments/attachment-files.ts'
import { safeAttachmentFileName } from '#backend/storage/attachments/attachment-names.ts'
import {
  AttachmentFormatOutdatedError,
  AttachmentTooLargeError,
  validateAttachments,
} from '#backend/storage/attachments/attachment-records.ts'
import { attachmentsToBlocks } from './content-blocks.ts'
import { readSteeringAttachments } from '#backend/agents/uncalled/recovered-attachments.ts'

/**
 * Takes the name from the path, so an expected record can be built from its path alone.
 */
const attach = (path: string, mimeType = 'text/plain'): PromptAttachment => ({ name: basename(path), mimeType, path })

// The messages are matched as substrings, so a case can leave out the temporary path. The 21
// records of the first case also have a relative path, which shows that the count is checked
// first.
test.each<[string, (folder: string) => PromptAttachment[], string]>([
  ['too many', () => Array.from({ length: 21 }, () => attach('nowhere')), 'Too many attachments: 21 (max 20)'],
  ['relative', () => [attach('a.txt')], 'path must be absolute: a.txt'],
  ['missing', (folder) => [attach(`${folder}/b.txt`)], 'does not exist: '],
  ['a folder', (folder) => [attach(folder)], 'is not a regular file: '],
  ['after a good one', (folder) => [attach(`${folder}/a.txt`), attach(folder)], 'is not a regular file: '],
])('attachments are refused: %s', (_name, attachments, message) => {
  using folder = temporaryFolder({ 'a.txt': 'a' })
  expect(() => validateAttachments(attachments(folder.path))).toThrow(message)
})

test('twenty files pass, also behind links; a record with its bytes inside does not', () => {
  using folder = temporaryFolder({ 'a.txt': 'a' })
  const link = join(folder.path, 'link')
  symlinkSync(join(folder.path, 'a.txt'), link)
  // Exactly the limit, and through a link, which passes because the check looks at the link's
  // target.
  const attachments = Array.from({ length: 20 }, () => attach(link))
  expect(() => validateAttachments(attachments)).not.toThrow()
  // The path is still good here, so it is the mere presence of `data` that is refused.
  const outdated = { ...attach(link), data: '' }
  expect(() => validateAttachments([outdated])).toThrow(AttachmentFormatOutdatedError)
})

// Folders before the name are dropped, with a backslash as separator too; `..` leaves no name, so
// one is made with the extension of the type. Characters such as `:` and `?` become underscores,
// and a device name of Windows gets one in front. Of 300 letters 120 stay, and the extension is
// kept.
test.each([
  ['../../etc/passwd', 'text/plain', 'passwd'],
  ['..', 'image/png', 'attachment.png'],
  ['a\\b\\c:d?.PDF ', 'application/pdf', 'c_d_.PDF'],
  ['nul.txt', 'text/plain', '_nul.txt'],
  ['.env', 'text/plain', '.env'],
  [`${'x'.repeat(300)}.tar`, '', `${'x'.repeat(120)}.tar`],
])('%s is stored as a plain file', (name, mimeType, expected) => {
  expect(safeAttachmentFileName(name, mimeType)).toBe(expected)
})

async function* chunks(...texts: string[]) {
  for (const text of texts) yield Buffer.from(text)
}

test('an upload lies alone in a private folder', async () => {
  using root = temporaryFolder()
  // The content comes in two pieces of 3 and 2 bytes, which together just reach the limit of 5.
  const stored = await storeAttachmentUpload(root.path, '../a.txt', 'text/plain', chunks('hel', 'lo'), 5)
  expect(stored.sizeBytes).toBe(5)
  expect(readFileSync(stored.path, 'utf8')).toBe('hello')
  // The file lies exactly one folder below the root, so the `../` in its name led nowhere.
  expect(dirname(dirname(stored.path))).toBe(root.path)
  // The mask takes the file type out of the mode and leaves the permissions: for the owner alone.
  expect([statSync(stored.path).mode & 0o777, statSync(dirname(stored.path)).mode & 0o777]).toEqual([0o600, 0o700])
})

test.each([
  ['a block', () => Buffer.from('hello!')],
  ['a stream', () => chunks('hello', '!')],
])('nothing stays of %s that is too large', async (_name, content) => {
  // Both contents have 6 bytes against a limit of 5. In the stream the first piece still fits, so
  // the excess shows only with the second, and the folder made for the upload has to go as well.
  using root = temporaryFolder()
  await expect(storeAttachmentUpload(root.path, 'a', '', content(), 5)).rejects.toThrow(AttachmentTooLargeError)
  expect(readdirSync(root.path)).toEqual([])
})

test('a fixed folder holds the last upload only, and names no other place', async () => {
  using root = temporaryFolder({ 'mine/old.txt': 'old', 'user/letter.txt': 'keep' })
  const store = (dirName: string) => storeAttachmentUpload(root.path, 'a.txt', '', Buffer.from('x'), 5, { dirName })
  await store('mine')
  expect(readdirSync(join(root.path, 'mine'))).toEqual(['a.txt'])
  // The folder name is now a link to the user's folder. Storing under it must neither empty that
  // folder nor write into it.
  symlinkSync(join(root.path, 'user'), join(root.path, 'link'))
  await store('link')
  expect(readdirSync(join(root.path, 'user'))).toEqual(['letter.txt'])
  for (const name of ['..', '.', 'a/b', '', 'con'])
    await expect(store(name)).rejects.toThrow('Invalid attachment folder')
})

/**
 * The code EPERM is what marks this as a refusal of links, for which a copy is made instead.
 */
const refuse = async () => {
  throw Object.assign(new Error('no links here'), { code: 'EPERM' })
}

test('a picked file is linked, whatever its size, and copied only where links are refused', async () => {
  using folder = temporaryFolder({ 'user/letter.txt': 'dear' })
  const [root, source] = [join(folder.path, 'staging'), join(folder.path, 'user/letter.txt')]
  const stage = (limit: number, ops?: Parameters<typeof stageAttachmentFile>[5]) =>
    stageAttachmentFile(root, 'letter.txt', 'text/plain', source, limit, ops)
  // The file has 4 bytes and the limit is 1: a link passes regardless, and reports the size of its
  // target.
  const linked = await stage(1)
  expect([lstatSync(linked.path).isSymbolicLink(), linked.sizeBytes]).toEqual([true, 4])

  // The limit does count for a copy, and 4 bytes just fit.
  const copied = await stage(4, { ops: { symlink: refuse, link: refuse } })
  // Tells the two apart: the copy keeps its 4 bytes, while the link shows the new text. That text
  // has 7 bytes, so the next copy with the same limit fails.
  writeFileSync(source, 'changed')
  expect([readFileSync(copied.path, 'utf8'), readFileSync(linked.path, 'utf8')]).toEqual(['dear', 'changed'])
  await expect(stage(4, { ops: { symlink: refuse, link: refuse } })).rejects.toThrow(AttachmentTooLargeError)
  // An error without a code for refused links is passed on, not answered with a copy, although the
  // limit of 99 would allow one.
  const broken = () => Promise.reject(new Error('disk full'))
  await expect(stage(99, { ops: { symlink: broken, link: broken } })).rejects.toThrow('disk full')
  // The linked and the copied file; the failed attempts left nothing behind.
  expect(readdirSync(root)).toHaveLength(2)
  await expect(stageAttachmentFile(root, 'x', '', dirname(source), 9)).rejects.toThrow('is not a regular file: ')
  await expect(stageAttachmentFile(root, 'x', '', `${source}.old`, 9)).rejects.toThrow('does not exist: ')
})

test("a chat takes its uploads over, and their removal never reaches the user's own folder", async () => {
  using folder = temporaryFolder({ 'user/letter.txt': 'dear', 'user/other.txt': 'keep' })
  const staging = join(folder.path, 'staging')
  const letter = join(folder.path, 'user/letter.txt')
  const picked = await stageAttachmentFile(staging, 'letter.txt', 'text/plain', letter, 99)
  const gone = await storeAttachmentUpload(staging, 'gone.txt', 'text/plain', Buffer.from('x'), 99)
  // Takes one upload away before the session asks for it, so that one of the three paths fails.
  rmSync(dirname(gone.path), { recursive: true })
  const { logger, lines } = createRecordingLogger()
  const session = join(folder.path, 'sessions/s1')
  const taken = await copyStagedUploads(
    staging,
    session,
    [picked.path, letter, gone.path].map((path) => attach(path)),
    logger,
  )

  // The staged file moves to the session under the same folder name, the user's own file keeps its
  // path, and the lost one is reported by name without stopping the others.
  expect(taken).toEqual({
    attachments: [attach(join(session, basename(dirname(picked.path)), 'letter.txt')), attach(letter)],
    missing: ['gone.txt'],
    stagedSources: [picked.path],
  })
  // `lstatSync` doesn't follow links, so this holds for a real file alone: the session no longer
  // depends on the picked one.
  expect(lstatSync(taken.attachments[0]!.path).isFile()).toBe(true)
  expect(lines).toMatchObject([{ level: 'warn', fields: { path: gone.path } }])

  // Besides the staged source, these are paths that must have no effect: a file outside, the
  // staging folder itself, and places too shallow or too deep for an upload.
  for (const path of [...taken.stagedSources, letter, staging, join(staging, 'loose'), join(staging, 'a/b/c')]) {
    await removeStagedUpload(staging, path)
  }
  expect(readdirSync(staging)).toEqual([])
  expect(readdirSync(dirname(letter))).toEqual(['letter.txt', 'other.txt'])
})

test('older records become files; one that cannot goes alone', () => {
  using root = temporaryFolder({ 'a.txt': 'a' })
  const current = attach(join(root.path, 'a.txt'))
  const inline = { name: 'b.png', mimeType: 'image/png', data: Buffer.from('png').toString('base64') }
  // The reader sets `converted` on this object, which tells the caller that a record has changed
  // its form.
  const flags = { converted: false }
  const { logger, lines } = createRecordingLogger()
  const [kept, converted, ...rest] = readSteeringAttachments([current, inline], 's1', () => root.path, logger, flags)
  expect([kept, rest, flags.converted]).toEqual([current, [], true])
  expect(readFileSync(converted!.path, 'utf8')).toBe('png')
  expect(basename(converted!.path)).toBe('0-b.png')

  // The root is a file here, so no folder can be made in it. The inline record fails and is
  // logged, and the one after it still comes through.
  expect(readSteeringAttachments([inline, current], 's1', () => join(root.path, 'a.txt'), logger, flags)).toEqual([
    current,
  ])
  expect(lines).toMatchObject([
    { message: 'legacy steering attachment materialize failed', fields: { sessionId: 's1' } },
  ])
  // A value that isn't a list, or an entry of neither form, fails the whole reading instead of
  // being left out.
  for (const value of [null, [{ name: 'x' }]]) {
    expect(() => readSteeringAttachments(value, 's1', () => root.path, logger, flags)).toThrow(
      'Invalid recovered steering',
    )
  }
  // The limit counts decoded bytes: `png` has 3, though its base64 text has 4 characters.
  expect(() => materializeInlineAttachment(root.path, 's1', inline, 2)).toThrow(
    'Attachment "b.png" is too large: 3 bytes (max 2)',
  )
})

// The sizes sit on the limits: `é` takes two bytes in UTF-8, so 16,384 of them make 32,768 bytes,
// which still go whole, and one byte more gives a link. The 0xff bytes are few enough but aren't
// valid UTF-8, so they are linked too.
test('small pictures and texts go whole, everything else as a link to its file', async () => {
  const mebibyte = 1024 * 1024
  using folder = temporaryFolder({
    'a b.png': Buffer.alloc(5 * mebibyte, 1),
    'large.png': Buffer.alloc(5 * mebibyte + 1, 1),
    'note.txt': 'é'.repeat(16_384),
    'long.txt': 'x'.repeat(32_769),
    'data.txt': Buffer.alloc(100, 0xff),
  })
  mkdirSync(join(folder.path, 'folder'))
  const at = (name: string, type?: string) => attach(join(folder.path, name), type)
  const attachments = [
    at('a b.png', 'image/png'),
    at('gone.txt'),
    at('large.png', 'image/png'),
    at('note.txt'),
    at('long.txt'),
    at('data.txt'),
    at('folder'),
  ]
  const onUnreadable = vi.fn<(attachment: PromptAttachment, err: unknown) => void>()
  const { blocks } = await attachmentsToBlocks(attachments, onUnreadable)
  // Seven attachments give five blocks: the missing file and the folder are reported and leave no
  // gap, so the large picture is at index 1.
  expect(blocks.map(({ type }) => type)).toEqual([
    'image',
    'resource_link',
    'resource',
    'resource_link',
    'resource_link',
  ])
  expect(blocks[0]).toMatchObject({ uri: 'attachment:a%20b.png', mimeType: 'image/png' })
  expect(blocks[2]).toEqual({
    type: 'resource',
    resource: { text: 'é'.repeat(16_384), mimeType: 'text/plain', uri: 'attachment:note.txt' },
  })
  expect(blocks[1]).toEqual({
    type: 'resource_link',
    name: 'large.png',
    mimeType: 'image/png',
    uri: `file://${folder.path}/large.png`,
    size: 5 * mebibyte + 1,
  })
  expect(onUnreadable.mock.calls.map(([{ name }]) => name)).toEqual(['gone.txt', 'folder'])

  // An explicit false turns off both kinds, so even what is small enough becomes a link.
  const plain = await attachmentsToBlocks(attachments, () => {}, { image: false, embeddedContext: false })
  expect(plain.blocks.every(({ type }) => type === 'resource_link')).toBe(true)
})

test('when the prompt is too large, the largest pictures become links first, of equal ones the last', async () => {
  using folder = temporaryFolder({ '1.png': 'aaaa', '2.png': 'bbbbbb', '3.png': 'cccccc', '4.png': 'd' })
  // The sizes are 4, 6, 6 and 1 bytes, so the second and third are equally large.
  const attachments = ['1.png', '2.png', '3.png', '4.png'].map((name) => attach(join(folder.path, name), 'image/png'))
  const linksWith = async (maxPictures: number) => {
    const fits = (blocks: { type: string }[]) => blocks.filter(({ type }) => type === 'image').length <= maxPictures
    const { blocks } = await attachmentsToBlocks(attachments, () => {}, {}, fits)
    // Counts from 1, so that the numbers match the file names; a link takes the place of its
    // picture.
    return blocks.flatMap((block, index) => (block.type === 'resource_link' ? index + 1 : []))
  }
  // With room for three, the later of the two 6-byte pictures goes, then the earlier one, then the
  // one of 4 bytes. The smallest stays a picture throughout.
  expect([await linksWith(4), await linksWith(3), await linksWith(2), await linksWith(1)]).toEqual([
    [],
    [3],
    [2, 3],
    [1, 2, 3],
  ])
})
