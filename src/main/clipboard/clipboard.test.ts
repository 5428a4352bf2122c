/*
 * Tests the reading of copied files against real files in a temporary folder, with the clipboard's
 * paths and image passed in. The path readers get made-up clipboard formats, so the cases for
 * Linux and Windows run on either.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { clipboardFileLimitBytes, readClipboardFile, readClipboardFiles } from './clipboard-files.ts'
import { parseFileDropList, readClipboardPaths } from './clipboard-paths.ts'

/**
 * An Error as the image stands for a clipboard that fails to answer.
 */
const read = (mode: 'bytes' | 'pointers', paths: string[], image: Uint8Array | Error | null = null) =>
  readClipboardFiles(mode, {
    readPaths: async () => paths,
    readOne: readClipboardFile,
    readImagePng: () => (image instanceof Error ? Promise.reject(image) : Promise.resolve(image)),
  })

test('copied files come by content or by path, and none is lost in silence but empty ones', async () => {
  using folder = temporaryFolder({ 'a.txt': 'text', 'empty.txt': '', 'large.bin': '' })
  const at = (name: string) => join(folder.path, name)
  // One byte over the limit, the smallest size that has to be refused.
  writeFileSync(at('large.bin'), Buffer.alloc(clipboardFileLimitBytes + 1))
  const paths = ['a.txt', 'empty.txt', 'large.bin', 'gone.txt'].map(at)

  const text = { name: 'a.txt', mimeType: 'text/plain', sizeBytes: 4 }
  // The failing image must not keep the files from being read.
  expect(await read('bytes', paths, new Error('The clipboard is busy.'))).toEqual({
    files: [{ ...text, data: 'dGV4dA==' }],
    tooLarge: ['large.bin'],
    tooLargeLimitBytes: clipboardFileLimitBytes,
  })
  // The limit applies to content, so by path the large file is listed like the small one, while
  // the empty one is still left out.
  expect(await read('pointers', paths)).toEqual({
    files: [{ ...text, path: at('a.txt') }, expect.objectContaining({ path: at('large.bin') })],
    tooLarge: [],
  })
  // Thirty times the same path: the list is cut at twenty, and duplicates stay.
  expect((await read('pointers', Array<string>(30).fill(at('a.txt'))))?.files).toHaveLength(20)
  expect(await read('bytes', [])).toBeUndefined()
})

test.each([
  { name: 'an image', bytes: 3, answer: { files: [{ name: 'pasted-image.png', data: 'AAAA' }], tooLarge: [] } },
  { name: 'an empty one', bytes: 0, answer: { files: [], tooLarge: [] } },
  {
    name: 'one that is too large',
    bytes: clipboardFileLimitBytes + 1,
    answer: { files: [], tooLarge: ['pasted-image.png'], tooLargeLimitBytes: clipboardFileLimitBytes },
  },
])('a copied image comes before files: $name', async ({ bytes, answer }) => {
  // The path is never read, since an image was found. Three zero bytes make exactly four base64
  // letters, 'AAAA', and an image comes with data even in the mode 'pointers'.
  expect(await read('pointers', ['/a'], new Uint8Array(bytes))).toMatchObject(answer)
})

test('the paths of copied files are found as each desktop writes them', async () => {
  const holding = (formats: Record<string, Buffer>) => ({
    formats: async () => Object.keys(formats),
    buffer: async (format: string) => formats[format] ?? null,
  })
  // One line of each sort: a remark, a file whose space is escaped, a web address, and a file
  // address that can't be decoded. The second alone may come out.
  const list = `# files\r\n${pathToFileURL('/tmp/a b.txt').href}\r\nhttps://example.test/\r\nfile://%ZZ\r\n`
  expect(await readClipboardPaths(holding({ 'text/uri-list': Buffer.from(list) }), 'linux')).toEqual(['/tmp/a b.txt'])

  const head = Buffer.alloc(20)
  // The number at byte 0 is where the paths begin, here right after the head of 20 bytes. A number
  // other than zero at byte 16 says that letters take two bytes.
  head.writeUInt32LE(20, 0)
  head.writeUInt32LE(1, 16)
  const dropped = Buffer.concat([head, Buffer.from('C:\\ä.txt\0D:\\b\0\0', 'utf16le')])
  expect(parseFileDropList(dropped)).toEqual(['C:\\ä.txt', 'D:\\b'])
  // The address list holds no file, so the search has to go on to CF_HDROP.
  const windows = { 'text/uri-list': Buffer.from('https://example.test/'), CF_HDROP: dropped }
  expect(await readClipboardPaths(holding(windows), 'win32', async () => [])).toEqual(['C:\\ä.txt', 'D:\\b'])
  // Each question costs a second there.
  const buffer = vi.fn<() => Promise<null>>(async () => null)
  // Paths from the first question make the others needless, so no format may be asked for.
  expect(await readClipboardPaths({ ...holding({}), buffer }, 'win32', async () => ['E:\\c'])).toEqual(['E:\\c'])
  expect(buffer).not.toHaveBeenCalled()
})
