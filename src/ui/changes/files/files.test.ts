/*
 * Runs the decoding of read file windows, the disk state with its baseline, the second read once a
 * file is watched, the breadcrumb, the folder listing and the read-only rules against small
 * inputs. Most inputs are byte arrays or plain objects, so no real file is touched. `bytesOf` and
 * `windowsOf` build what a read would return, and the tests of decoding, disk state and watching
 * share them. `text` and `asked` hold the defaults of the read-only table, whose rows name just
 * what differs. Documents for the last two tables come from `buildRevisionDocument`, with contents
 * given by hand.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { FileWindow } from '#contract/requests/file-bytes.ts'
import { decodeReadChunks } from './disk/decode-windows.ts'
import { nextDiskState } from './disk/disk-state.ts'
import { fileReadingQuery, readAgainOnceWatched } from './disk/file-reading.ts'
import { breadcrumbOf } from './overlay/breadcrumb.ts'
import { shownEntries } from './overlay/folder-listing.ts'
import { findReadOnlyReason } from './pane/read-only-reason.ts'
import { buildRevisionDocument } from './pane/revision-document.ts'

const bytesOf = (text: string) => new TextEncoder().encode(text)

/** A file that was read in these pieces; `rest`: bytes that weren't. */
function windowsOf(parts: readonly Uint8Array<ArrayBuffer>[], { rest = 0, mtimeMs = 1 } = {}): FileWindow[] {
  // The sum starts at `rest`, so the total can exceed what the windows cover. 'one ' with a rest
  // of 3 gives a total of 7 and a last `end` of 4, which is an incomplete read.
  const totalBytes = parts.reduce((sum, { length }) => sum + length, rest)
  let start = 0
  return parts.map((bytes) => {
    // `end` is exclusive and becomes the next `start`, so the windows join without a gap: parts of
    // 4 and 3 bytes become 0 to 4 and 4 to 7.
    const end = start + bytes.length
    const window = { name: 'a', mimeType: '', totalBytes, start, end, mtimeMs, bytes }
    start = end
    return window
  })
}

/**
 * Two bytes in UTF-8. Cutting after the first leaves a lead byte that only the next window can
 * complete.
 */
const accent = bytesOf('é')
test.each([
  { name: 'an empty file is text', parts: [new Uint8Array()], expected: { text: '', encoding: 'utf-8' } },
  {
    name: 'a character may lie across two windows',
    parts: [accent.slice(0, 1), accent.slice(1)],
    expected: { text: 'é', lossless: true },
  },
  { name: 'a whole file that ends inside one is binary', parts: [accent.slice(0, 1)], expected: { kind: 'binary' } },
  { name: 'zero bytes make it binary', parts: [bytesOf('a\0')], expected: { kind: 'binary' } },
  { name: 'but not in a later window', parts: [bytesOf('a'), bytesOf('\0')], expected: { text: 'a\0' } },
  {
    name: 'a later fault loses something',
    parts: [bytesOf('a'), Uint8Array.of(0xff)],
    expected: { text: 'a\uFFFD', lossless: false },
  },
  {
    name: 'an older Western text',
    parts: [Uint8Array.of(0x63, 0xe9, 0x0a)],
    expected: { text: 'cé\n', encoding: 'windows-1252' },
  },
  {
    name: 'UTF-16 by its mark',
    parts: [Uint8Array.of(0xff, 0xfe, 0x61, 0)],
    expected: { text: 'a', encoding: 'utf-16le' },
  },
])('$name', ({ parts, expected }) => {
  // Compares just the fields a row names, so a row may leave out `kind`, `encoding` or `lossless`.
  expect(decodeReadChunks(windowsOf(parts))).toMatchObject(expected)
})

test('what somebody saw first stays what a new version is compared with', () => {
  // Four of seven bytes are read: the state is incomplete, but what was seen already serves as the
  // baseline.
  const first = nextDiskState(undefined, windowsOf([bytesOf('one ')], { rest: 3 }))
  expect(first).toMatchObject({ complete: false, baseline: { text: 'one ' } })
  // The time of change is still 1, so this is the same version read further, and the baseline
  // grows with it to 'one two'.
  const whole = nextDiskState(first, windowsOf([bytesOf('one '), bytesOf('two')]))
  expect(whole).toMatchObject({ complete: true, baseline: { text: 'one two' } })
  // `toBe` asks for the very same object: reading the same bytes again must not look like a change
  // to whoever compares by reference.
  expect(nextDiskState(whole, windowsOf([bytesOf('one '), bytesOf('two')]))).toBe(whole)
  // A new time of change makes this another version. `decoded` moves on to 'three' while the
  // baseline stays at 'one two'.
  const changed = nextDiskState(whole, windowsOf([bytesOf('three')], { mtimeMs: 2 }))
  expect(changed).toMatchObject({ decoded: { text: 'three' }, baseline: { text: 'one two' } })
})

test('a file that changes between its first read and the watch is read again', async () => {
  // One gate for each of the first two reads, so the test decides when they answer.
  const answers = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let onDisk = windowsOf([bytesOf('old')])[0]!
  const readFile = vi.fn<() => Promise<FileWindow>>(async () => {
    // Taken before the wait: a read that began before the change answers with the old content,
    // however late it resolves.
    const read = onDisk
    // The mock has already recorded the current call, hence the minus one. A third read finds no
    // gate and answers without being held.
    await answers[readFile.mock.calls.length - 1]?.promise
    return read
  })
  const queryClient = new QueryClient()
  const observer = new QueryObserver(queryClient, fileReadingQuery({ app: { readFile } }, queryClient, '/a'))
  // Subscribing starts the first read; the function it returns unsubscribes when the test ends.
  onTestFinished(observer.subscribe(() => {}))
  answers[0]!.resolve()
  await vi.waitFor(() => expect(readFile).toHaveBeenCalledTimes(2))
  // The file changes while the second read is held back with 'old' in hand. That read alone could
  // never bring 'new', so the result below needs one that starts later.
  onDisk = windowsOf([bytesOf('new')], { mtimeMs: 2 })[0]!
  const watched = readAgainOnceWatched(queryClient, '/a')
  answers[1]!.resolve()
  await watched
  expect(observer.getCurrentResult().data?.state?.decoded).toMatchObject({ text: 'new' })
})

test.each([
  { path: '/home/ada/code/src/a.ts', home: '/home/ada', labels: ['~', 'code', 'src'], last: '/home/ada/code/src' },
  { path: '/etc/nginx/a.conf', home: '/home/ada', labels: ['/', 'etc', 'nginx'], last: '/etc/nginx' },
  { path: 'C:\\code\\src\\a.ts', home: 'C:\\Users\\Ada', labels: ['C:\\', 'code', 'src'], last: 'C:\\code\\src' },
  {
    path: '\\\\host\\share\\src\\a.ts',
    home: undefined,
    labels: ['\\\\host\\share\\', 'src'],
    last: '\\\\host\\share\\src',
  },
])('the folders of $path are $labels', ({ path, home, labels, last }) => {
  // In the first row the folders are '/', '/home', '/home/ada', '/home/ada/code' and
  // '/home/ada/code/src'. The third equals the home folder, so the first three fold into '~' and
  // two remain.
  const segments = breadcrumbOf(path, home)
  expect(segments.map(({ label }) => label)).toEqual(labels)
  expect(segments.at(-1)?.folder).toBe(last)
})

test("git's own folder is listed only to who is in it", () => {
  const entries = [
    { name: '.git', type: 2 },
    { name: 'src', type: 2 },
    { name: 'a.ts', type: 1 },
  ]
  expect(shownEntries('/work', '/work/src/a.ts', entries)).toMatchObject({ folders: ['src'], files: ['a.ts'] })
  expect(shownEntries('/work', '/work/.git/config', entries).folders).toEqual(['.git', 'src'])
})

/**
 * A complete, lossless UTF-8 file on disk, which is editable. The argument overrides fields of
 * `decoded` only; rows spread the result to change `deleted` or `complete`.
 */
const text = (decoded: object = {}) => ({
  complete: true,
  deleted: false,
  decoded: { kind: 'text' as const, text: 'a\n', encoding: 'utf-8', lossless: true, ...decoded },
})
const asked = { isFromHistory: false, isIncoming: false, isPreview: false, isSymbolicLink: false, isBehindLink: false }
// Line ends must be of one kind: 'a\r\nb' passes, 'a\r\nb\n' mixes two and gives 'other'. An
// incomplete read is not yet judged by its encoding. The last rows fix the order: a symbolic link
// outranks 'commits' except in a preview, and 'incoming' outranks 'commits'.
test.each([
  { question: {}, disk: text(), reason: undefined },
  { question: {}, disk: text({ encoding: 'windows-1252' }), reason: 'encoding' },
  { question: {}, disk: text({ lossless: false }), reason: 'encoding' },
  { question: {}, disk: text({ text: 'a\rb\n' }), reason: 'other' },
  { question: {}, disk: text({ text: 'a\r\nb\n' }), reason: 'other' },
  { question: {}, disk: text({ text: 'a\r\nb' }), reason: undefined },
  { question: {}, disk: { ...text(), deleted: true }, reason: 'other' },
  { question: {}, disk: { ...text({ encoding: 'windows-1252' }), complete: false }, reason: undefined },
  { question: { isBehindLink: true }, disk: text(), reason: 'symlink' },
  { question: { isFromHistory: true }, disk: undefined, reason: 'commits' },
  { question: { isFromHistory: true, isSymbolicLink: true }, disk: undefined, reason: 'symlink' },
  { question: { isFromHistory: true, isSymbolicLink: true, isPreview: true }, disk: undefined, reason: 'commits' },
  { question: { isFromHistory: true, isIncoming: true }, disk: undefined, reason: 'incoming' },
])('a file is read-only for $reason when $question, $disk', ({ question, disk, reason }) => {
  const contents = [{ path: 'a.ts', oldContent: null, newContent: { kind: 'text' as const, text: 'a\n' } }]
  const document = buildRevisionDocument('a.ts', { contents, error: null, refetch: () => {} })
  // The row's flags are spread after the defaults, so they win.
  expect(findReadOnlyReason({ ...asked, ...question, document, disk })).toBe(reason)
})

test.each([
  {
    name: 'a picture',
    path: 'a.png',
    content: { kind: 'binary', byteLength: 3, base64: 'AAEC' },
    expected: { format: 'image', completeRanges: [Uint8Array.of(0, 1, 2)] },
  },
  {
    name: 'a picture that is text',
    path: 'a.png',
    content: { kind: 'text', text: 'no' },
    expected: { binary: true, text: null },
  },
  { name: 'a PDF file', path: 'a.pdf', content: { kind: 'binary', byteLength: 3 }, expected: { binary: true } },
  {
    name: 'a huge file',
    path: 'a.ts',
    content: { kind: 'tooLarge', byteLength: 9 },
    expected: { tooLargeBytes: 9, text: null },
  },
] as const)('$name of a commit', ({ path, content, expected }) => {
  const contents = [{ path, oldContent: null, newContent: content }]
  // A picture needs its bytes in base64 to be shown as an image. Text under a picture's name, or a
  // PDF without bytes, ends up as binary.
  const document = buildRevisionDocument(path, { contents, error: null, refetch: () => {} })
  expect(document).toMatchObject({ phase: 'ready', ...expected })
})
