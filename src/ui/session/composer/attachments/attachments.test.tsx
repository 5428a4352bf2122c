import { afterEach, expect, test, vi } from 'vitest'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { AttachmentTooLargeError } from './attachment-errors.ts'
import { readClipboardFiles, type ClipboardHost } from './clipboard-files.ts'
import { createFileAccess, type FileAccessKind } from './file-access.ts'
import { preparePastedFile } from './paste-file.ts'
import { uploadPromptAttachments } from './upload-attachments.ts'
import { prepareFileAttachment, uploadPromptFile, type AttachmentUploader } from './uploader.ts'

afterEach(() => vi.restoreAllMocks())

/**
 * Answers like a back end that knows drive C alone. `C:\a.txt` loses its first three characters
 * and becomes `/mnt/c/a.txt`, while a path on drive D gives undefined.
 */
const inBackEnd = async (path: string) => (path.startsWith('C:\\') ? `/mnt/c/${path.slice(3)}` : undefined)

const accessOf = (kind: FileAccessKind, native: string | undefined) =>
  createFileAccess(kind, async () => native, inBackEnd)

// A usable path normally makes the bytes unnecessary, but the local picture keeps them for its
// thumbnail. The relative `a.png` is no absolute path, the one on drive D has no counterpart in
// the back end, and a `none` window doesn't look for a path, so these three fall back to bytes.
test.each([
  { kind: 'local', native: '/home/a.png', path: '/home/a.png', hasBytes: true },
  { kind: 'local', native: 'a.png', path: undefined, hasBytes: true },
  { kind: 'wsl', native: 'C:\\a.txt', path: '/mnt/c/a.txt', hasBytes: false },
  { kind: 'wsl', native: 'D:\\a.txt', path: undefined, hasBytes: true },
  { kind: 'none', native: '/home/a.txt', path: undefined, hasBytes: true },
] as const)('in a $kind window, $native is attached as $path', async ({ kind, native, path, hasBytes }) => {
  const type = native.endsWith('png') ? 'image/png' : 'text/plain'
  const attachment = await preparePastedFile(new File(['a'], 'a', { type }), accessOf(kind, native))
  expect(attachment?.path).toBe(path)
  expect(attachment?.blob !== undefined).toBe(hasBytes)
})

test('names of pasted files come from what they are', async () => {
  // The empty file name forces a name made from the type: the `+xml` suffix is left out, and an
  // empty type gives `pasted-file`.
  const names = ['image/svg+xml', 'image/png', ''].map(async (type) => {
    const attachment = await preparePastedFile(new File(['a'], '', { type }), accessOf('none', undefined))
    return attachment?.name
  })
  expect(await Promise.all(names)).toEqual(['pasted-svg', 'pasted-png', 'pasted-file'])
})

/**
 * The access is `local`, so an absolute `native` path counts as readable. Without one, the file
 * has to go through `upload`. `calls` tells the two ways apart.
 */
function createUploader(native?: string) {
  const calls: string[] = []
  const record = (name: string): PromptAttachment => ({ name, mimeType: 'text/plain', path: `/up/${name}` })
  const uploader: AttachmentUploader = {
    access: accessOf('local', native),
    async upload(_target, { name }) {
      calls.push(`upload ${name}`)
      return record(name)
    },
    async uploadFromPath(_target, path, { name, description }) {
      calls.push(`copy ${path} ${description}`)
      return record(name)
    },
  }
  return { calls, uploader }
}

test('a file that the back end can read is used where it lies, or copied from there', async () => {
  const file = new File(['a'], 'a.txt', { type: 'text/plain' })
  const target = { kind: 'staging' } as const
  const near = createUploader('/home/a.txt')
  expect(await prepareFileAttachment(file, target, near.uploader)).toMatchObject({ path: '/home/a.txt' })
  // The same file gives two results: `prepareFileAttachment` keeps the path where the file lies,
  // while `uploadPromptFile` has it copied from there. Only the copy appears in `calls`.
  expect(await uploadPromptFile(file, target, near.uploader, 'A log')).toMatchObject({ path: '/up/a.txt' })
  expect(near.calls).toEqual(['copy /home/a.txt A log'])

  const far = createUploader()
  expect(await prepareFileAttachment(file, target, far.uploader)).toMatchObject({ path: '/up/a.txt' })
  expect(far.calls).toEqual(['upload a.txt'])
})

test('a file that is chosen anew after a lost answer is the same upload, unless it was changed', async () => {
  const { uploader } = createUploader()
  const upload = vi.spyOn(uploader, 'upload')
  const choose = (content: string) =>
    uploadPromptFile(new File([content], 'a.txt'), { kind: 'task', taskId: 't' }, uploader).catch(() => {})
  // The first attempt fails, the second succeeds, and the third and fourth fail. So the second
  // repeats a lost upload and keeps its id. The third follows a success and gets a new one. The
  // fourth follows a loss, but its content differs, so it gets a new one too.
  for (const content of ['one', 'one', 'one', 'two']) {
    if (upload.mock.calls.length !== 1) upload.mockRejectedValueOnce(new Error('Attachment upload failed'))
    await choose(content)
  }
  const [lost, again, onPurpose, changed] = upload.mock.calls.map(([, { uploadId }]) => uploadId)
  expect(again).toBe(lost)
  expect(new Set([lost, onPurpose, changed]).size).toBe(3)
})

test('a link that could not be attached keeps the prompt back, and what succeeded is not done again', async () => {
  const { calls, uploader } = createUploader()
  // Only the first call rejects; later ones answer undefined, which counts as success.
  const attachLink = vi.fn<(link: string) => Promise<void>>().mockRejectedValueOnce(new Error('Offline'))
  const target = { kind: 'session', sessionId: 's' } as const
  let attachments = [
    { id: '1', name: 'a.txt', mimeType: 'text/plain', blob: new Blob(['a']) },
    { id: '2', name: 'link', mimeType: '', pastedLink: { link: 'https://example.com/1' } },
    { id: '3', name: 'b.txt', mimeType: 'text/plain', blob: new Blob(['b']) },
  ]
  const send = () =>
    uploadPromptAttachments(attachments, target, {
      upload: uploader.upload,
      attachLink,
      // Writes the progress back into the list, as a composer would. Without this, the next `send`
      // would start from the old attachments and upload both files again.
      onUpdate: (updated) => (attachments = updated as typeof attachments),
    })
  await expect(send()).rejects.toThrow('Attachment upload failed')
  expect((await send()).attachments.map(({ path }) => path)).toEqual(['/up/a.txt', '/up/b.txt'])
  await send()
  // Three sends make two uploads, one for each file, and two link calls, the failed one and its
  // repetition. The third send finds everything marked as done.
  expect([calls.length, attachLink.mock.calls.length]).toEqual([2, 2])
})

test('a draft that waited for longer than its uploads are kept brings its files again', async () => {
  const { uploader } = createUploader()
  const picked = { id: '1', name: 'picked.txt', mimeType: 'text/plain', path: '/home/picked.txt' }
  // For a `staging` target, an attachment that is marked as uploaded and still has its bytes is
  // sent anew, even though it has a path. `picked` has neither, so its path is used as it is.
  const uploaded = { ...picked, name: 'a.txt', path: '/gone/a.txt', uploaded: true, blob: new Blob(['a']) } as const
  const options = { upload: uploader.upload, attachLink: undefined }
  const { attachments } = await uploadPromptAttachments([picked, uploaded], { kind: 'staging' }, options)
  expect(attachments.map(({ path }) => path)).toEqual(['/home/picked.txt', '/up/a.txt'])
})

const bytes = { mimeType: 'text/plain', data: btoa('a') }
/**
 * The default path is on drive D, which `inBackEnd` can't translate, so such a file needs its
 * bytes.
 */
const pointer = (name: string, path = `D:\\${name}`) => ({ name, mimeType: 'text/plain', path })

test.each<{ name: string; clipboard: ClipboardHost; answers: unknown }>([
  { name: 'an application that reads no files', clipboard: {}, answers: undefined },
  { name: 'no files', clipboard: { readFileSelection: async () => null }, answers: null },
  {
    name: 'an older application',
    clipboard: { readFiles: async () => [{ name: 'a', ...bytes }] },
    answers: ['up a'],
  },
  {
    name: 'paths of which the back end reads one',
    clipboard: {
      // The first call asks for paths and gets four files, of which only `a` can be resolved. The
      // second asks for bytes: `b` has them, `c` is too large, and `d` is missing from the answer,
      // so each ends differently.
      readFileSelection: async (options) =>
        options?.paths
          ? { files: [pointer('a', 'C:\\a'), pointer('b'), pointer('c'), pointer('d')] }
          : { files: [{ name: 'b', ...bytes }], tooLarge: ['c'], tooLargeLimitBytes: 7 },
    },
    answers: ['/mnt/c/a', 'up b', 'c is too large to be attached', 'The clipboard file "d" could not be read'],
  },
  {
    name: 'two files of one name',
    clipboard: { readFileSelection: async () => ({ files: [pointer('a'), pointer('a')] }) },
    answers: Array(2).fill('The clipboard file "a" could not be told apart from another'),
  },
])('files from the clipboard: $name', async ({ clipboard, answers }) => {
  const upload = async (file: File) => ({ name: file.name, mimeType: file.type, path: `up ${file.name}` })
  const jobs = await readClipboardFiles(clipboard, upload, accessOf('wsl', undefined))
  // Turns a failure into its message, so that paths and errors can be compared in one list.
  const run = async (job: { run(): Promise<PromptAttachment> }) =>
    job.run().then(
      ({ path }) => path,
      (err: Error) => err.message,
    )
  // `jobs &&` lets null and undefined through unchanged, because the two answers mean different
  // things.
  expect(jobs && (await Promise.all(jobs.map(run)))).toEqual(answers)
})

test('a file that is too large for the clipboard says so by its name', async () => {
  const clipboard = { readFileSelection: async () => ({ files: [], tooLarge: ['film.mov'], tooLargeLimitBytes: 7 }) }
  const [job] = (await readClipboardFiles(clipboard, vi.fn(), accessOf('none', undefined)))!
  await expect(job!.run()).rejects.toEqual(new AttachmentTooLargeError('film.mov', 7))
})
