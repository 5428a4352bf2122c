/*
 * Presses attachments in a rendered transcript and checks where the file opens: in an editor, in
 * the default application, in the file manager or in the preview over the page. The window's
 * `__native` object decides whether the files count as local, and fake applications record the
 * calls they get. Both `__native` and the routed preview are shared by the tests, so they are put
 * back afterwards.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { CodedError } from '#common/server/coded-error.ts'
import { routedFilePreview } from '#ui/work/files/file-preview.ts'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import { openTranscript, testClient, viewOf } from '#ui/session/transcript/rows/testing/test-page.tsx'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'

const windowWithHost = window as { __native?: { bindingKind: string; shell?: object } }
const withFile = (name: string): TranscriptEntry => ({
  type: 'user',
  id: 'prompt',
  sessionId: 'session',
  content: 'Look',
  attachments: [{ name, mimeType: 'application/octet-stream', path: `/tmp/${name}` }],
})

// Local is the starting point; tests about another machine replace the object before they open the
// transcript.
beforeEach(() => {
  windowWithHost.__native = { bindingKind: 'local' }
})
afterEach(() => {
  delete windowWithHost.__native
})

// An installed editor comes first, and gets undefined as the place because an attachment has no
// line. Without one, `.command` is revealed at once for its extension, whereas `configure` has
// none and is revealed only after the default application refuses it.
test.each([
  { name: 'notes.txt', editors: [], opened: ['openFileWithDefaultApp', '/tmp/notes.txt'] },
  { name: 'notes.txt', editors: [{ id: 'zed' }], opened: ['openInEditor', 'zed', '/tmp/notes.txt', undefined] },
  { name: 'setup.command', editors: [], opened: ['revealInFileManager', '/tmp/setup.command'] },
  { name: 'configure', editors: [], opened: ['revealInFileManager', '/tmp/configure'] },
])(
  'a press on $name with Control and Shift, with the editors $editors, calls $opened.0',
  async ({ name, editors, opened }) => {
    const calls: unknown[][] = []
    const note =
      (method: string) =>
      (...args: unknown[]) =>
        Promise.resolve(void calls.push([method, ...args]))
    const outsideApps = {
      getInstalledEditors: async () => editors,
      openInEditor: note('openInEditor'),
      async openFileWithDefaultApp(path: string) {
        // Throws before anything is noted, so only the reveal that follows shows up in `calls`.
        if (path === '/tmp/configure') throw new CodedError('file_refused', 'It could run as a program')
        await note('openFileWithDefaultApp')(path)
      },
      revealInFileManager: note('revealInFileManager'),
    }
    const { screen } = await openTranscript({ transcript: viewOf([withFile(name)]), outsideApps })
    // The editors come from a query. A press before its answer would find an empty list and go to
    // the default application.
    await pageAtRest()
    // Control and Shift are the outside keys except on a Mac, where Meta takes the place of
    // Control.
    await screen.getByRole('button', { name: `Open ${name}` }).click({ modifiers: ['Control', 'Shift'] })
    await expect.poll(() => calls).toEqual([opened])
    // Opening outside must not open the preview as well.
    expect(routedFilePreview.read()).toBeNull()
  },
)

test('where no editor is pinned, the one that was used last opens the next file, and is remembered', async () => {
  const opened: string[] = []
  const outsideApps = {
    // `vscode` stands first and would be taken if the last used editor were ignored.
    getInstalledEditors: async () => [{ id: 'vscode' }, { id: 'zed' }],
    openInEditor: async (editorId: string) => void opened.push(editorId),
  }
  // Settings are stored as JSON text, hence the quotes within the quotes.
  testClient.app.getSettings.mockResolvedValueOnce([{ key: 'editor.lastUsed', value: '"zed"' }])
  const { screen } = await openTranscript({ transcript: viewOf([withFile('notes.txt')]), outsideApps })
  await pageAtRest()
  await screen.getByRole('button', { name: 'Open notes.txt' }).click({ modifiers: ['Control', 'Shift'] })
  await expect.poll(() => opened).toEqual(['zed'])
  // The editor is noted again on opening, even though it was the last one already.
  expect(testClient.app.setSetting).toHaveBeenLastCalledWith('editor.lastUsed', '"zed"')
})

test('a file of another machine opens in an editor of this computer', async () => {
  const calls: unknown[][] = []
  // With a remote binding, the window's own shell supplies the editors, and the applications
  // passed to openTranscript are left aside.
  windowWithHost.__native = {
    bindingKind: 'remote',
    shell: {
      capabilities: async () => ({ editor: true }),
      getInstalledEditors: async () => [{ id: 'zed' }],
      openInEditor: async (...args: unknown[]) => void calls.push(args),
    },
  }
  const { screen } = await openTranscript({ transcript: viewOf([withFile('Makefile')]), outsideApps: unusedApps })
  await pageAtRest()
  await screen.getByRole('button', { name: 'Open Makefile' }).click({ modifiers: ['Control', 'Shift'] })
  await expect.poll(() => calls).toEqual([['zed', '/tmp/Makefile', { line: 1 }]])
})

/**
 * The test above reads this only when it runs, after the whole module has been evaluated; the
 * table below reads it at once and so must come after it.
 */
const unusedApps = {
  getInstalledEditors: async () => [],
  openInEditor: async () => {},
  openFileWithDefaultApp: async () => {},
  revealInFileManager: async () => {},
}

// Either way there are no outside applications: the remote window has no shell, and the local one
// was given none. The held keys then make no difference.
test.each([
  { name: 'in a window of another machine', bindingKind: 'remote', outsideApps: unusedApps },
  { name: 'while the back end opens none', bindingKind: 'local', outsideApps: undefined },
])('$name, a press shows the file over the page', async ({ bindingKind, outsideApps }) => {
  windowWithHost.__native = { bindingKind }
  const { screen } = await openTranscript({ transcript: viewOf([withFile('notes.txt')]), outsideApps })
  await pageAtRest()
  await screen.getByRole('button', { name: 'Open notes.txt' }).click({ modifiers: ['Control', 'Shift'] })
  await expect.poll(() => routedFilePreview.read()?.request.path).toBe('/tmp/notes.txt')
  // The preview's state outlives the test, and other tests here expect it to be null.
  routedFilePreview.set(null)
})
