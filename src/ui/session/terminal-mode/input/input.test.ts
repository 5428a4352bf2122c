/*
 * Checks how a finished dictation becomes a list of actions, how the queue runs such actions in
 * order, and how copied files become jobs. The first test lays a few changed facts over one base
 * dictation and compares the whole list. The queue test steers two inserts through promises that
 * it settles by hand, so the order of its steps matters.
 */
import { expect, test, vi } from 'vitest'
import type { FileAccess } from '#ui/session/composer/attachments/file-access.ts'
import { findCopiedFiles, type ClipboardPasteSource } from './clipboard-paste.ts'
import { composerActionList, createComposerActionQueue, type TerminalDictation } from './dictation-plan.ts'

const spoken: TerminalDictation = {
  streaming: false,
  keepDraft: false,
  text: ' fix  it ',
  submitOnStop: true,
  canAutoSubmit: true,
  followsDictation: false,
}

test.each([
  { name: 'is sent at once', heard: {}, does: [{ kind: 'send-text', text: 'fix it' }] },
  {
    name: 'is sent with what was dictated before',
    heard: { followsDictation: true },
    does: [{ kind: 'insert', text: ' fix it' }, { kind: 'submit' }],
  },
  {
    name: 'stays when another dictation begins',
    heard: { keepDraft: true },
    does: [{ kind: 'insert', text: 'fix it' }],
  },
  {
    name: 'sends while it still streams',
    heard: { command: 'send', streaming: true },
    does: [{ kind: 'stop-stream' }, { kind: 'submit' }],
  },
  { name: 'sends nothing once another has begun', heard: { command: 'send', keepDraft: true }, does: [] },
  { name: 'cancels the turn', heard: { command: 'cancel' }, does: [{ kind: 'cancel-turn' }] },
  { name: 'is silence', heard: { text: ' ' }, does: [] },
])('a dictation that $name', ({ heard, does }) => {
  expect(composerActionList({ ...spoken, ...heard })).toEqual(does)
})

test('what is refused on the input line comes back with all that was behind it, and nothing is submitted', async () => {
  const [first, second] = [Promise.withResolvers<boolean>(), Promise.withResolvers<boolean>()]
  const insert = vi.fn<(text: string) => Promise<boolean>>()
  insert.mockReturnValueOnce(first.promise).mockReturnValueOnce(second.promise)
  const submit = vi.fn<() => Promise<boolean>>(async () => true)
  const onRefused = vi.fn<(text: string) => void>()
  const queue = createComposerActionQueue({ insert, submit, onRefused })
  queue.push({ kind: 'insert', text: 'one' })
  queue.push({ kind: 'insert', text: ' two' })
  queue.push({ kind: 'submit' })
  // A rejected insert counts as a refusal. The queue hands back 'one' and the waiting ' two' as
  // one text and drops the submit, which would have sent an incomplete line.
  first.reject(new Error('offline'))
  await vi.waitFor(() => expect(onRefused.mock.calls).toEqual([['one two']]))

  // The earlier ' two' never reached insert, so 'three' takes the second promise. After clear its
  // refusal is not reported, and onRefused stays at one call.
  queue.push({ kind: 'insert', text: 'three' })
  queue.clear()
  second.resolve(false)
  // A held queue keeps the submit back, so it counts 0 calls until setHeld(false) lets it go.
  queue.setHeld(true)
  queue.push({ kind: 'submit' })
  await second.promise
  expect([submit, onRefused].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
  queue.setHeld(false)
  await vi.waitFor(() => expect(submit).toHaveBeenCalledOnce())
})

test('a desktop that knows only paths hands over the first 20 files, and none to another machine', async () => {
  const paths = Array.from({ length: 25 }, (_, place) => `C:\\files\\${place}.png`)
  const access: FileAccess = {
    clipboardPaths: false,
    pathForFile: async () => undefined,
    // Only place 0 resolves: C:\files\10.png contains '\10.png' but not '\0.png'. The second job
    // therefore has to read its file and upload it, which gives a path under /uploads.
    resolveDesktopPath: async (path) => (path.includes('\\0.png') ? path : undefined),
  }
  const source = (bindingKind: 'local' | 'remote'): ClipboardPasteSource => ({
    access,
    uploadFile: async ({ name, type: mimeType }) => ({ name, mimeType, path: `/uploads/${name}` }),
    host: {
      bindingKind,
      clipboard: { readFilePaths: async () => paths },
      local: { readFile: async () => ({ bytes: new Uint8Array(1), name: 'read.png', mimeType: 'image/png' }) },
    },
  })
  const jobs = (await findCopiedFiles(source('local')))!
  expect(jobs).toHaveLength(20)
  expect(await Promise.all(jobs.slice(0, 2).map((job) => job.run()))).toEqual([
    { name: '0.png', mimeType: 'image/png', path: paths[0] },
    { name: 'read.png', mimeType: 'image/png', path: '/uploads/read.png' },
  ])
  // The answer is null and not an empty list; useTerminalFiles takes null as nothing to attach, so
  // the text is pasted.
  expect(await findCopiedFiles(source('remote'))).toBeNull()
})
