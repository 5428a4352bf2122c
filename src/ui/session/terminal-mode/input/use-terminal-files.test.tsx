/*
 * Checks that files reach the input line in order and that a paste during another one adds
 * nothing. A fake uploader and a fake agent record the names that arrive, and the tests settle
 * promises by hand to hold one step open while further calls come in.
 */
import { expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import type { FileAccess } from '#ui/session/composer/attachments/file-access.ts'
import type { AttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { useTerminalFiles } from './use-terminal-files.ts'

/** `attached` names what has come to the input line. The file `first` is on its way until `uploaded` settles. */
async function renderTerminalFiles(uploaded: Promise<void>) {
  const attached: string[] = []
  const uploader: AttachmentUploader = {
    access: { pathForFile: async () => undefined } as Partial<FileAccess> as FileAccess,
    uploadFromPath: () => Promise.reject(new Error('No path')),
    async upload(_target, { name, mimeType }) {
      if (name === 'first') await uploaded
      return { name, mimeType, path: `/${name}` }
    },
  }
  const agent = {
    // `push` answers the new length, so the agent reports success once a name has been recorded.
    attachToTerminal: async (_id: string, files: { name: string }[]) =>
      attached.push(...files.map(({ name }) => name)) > 0,
  }
  const { result } = await renderHook(() => useTerminalFiles('s', uploader), {
    wrapper: ({ children }) => <BackendClientProvider value={fakeClient({ agent })}>{children}</BackendClientProvider>,
  })
  return { result, attached }
}

const fileOf = (name: string) => new File([name], name)

test('files that are dropped while others are on their way come behind them', async () => {
  const uploaded = Promise.withResolvers<void>()
  const { result, attached } = await renderTerminalFiles(uploaded.promise)
  result.current.dropFiles([fileOf('first')])
  // The first file still counts as being attached, so this paste is ignored, while the drop after
  // it queues up. Otherwise 'repeated' would stand between the two names.
  result.current.pasteImages([fileOf('repeated')])
  result.current.dropFiles([fileOf('second')])
  uploaded.resolve()
  await expect.poll(() => attached).toEqual(['first', 'second'])
})

test('copied files come once, however often they are pasted before the desktop has read them', async () => {
  const selection = Promise.withResolvers<{ files: { name: string; mimeType: string; data: string }[] }>()
  vi.stubGlobal('__native', { clipboard: { readFileSelection: () => selection.promise } })
  const { result, attached } = await renderTerminalFiles(Promise.resolve())
  // The first call counts itself before it reads the clipboard. The second one sees that and
  // answers true at once, so no text is pasted in its place.
  const pastes = [1, 2].map(() => result.current.pasteClipboardFilesToTerminal())
  selection.resolve({ files: [{ name: 'copied', mimeType: 'text/plain', data: '' }] })
  expect(await Promise.all(pastes)).toEqual([true, true])
  // A drop queues behind what came before, so a second 'copied' would show up ahead of 'last'.
  result.current.dropFiles([fileOf('last')])
  await expect.poll(() => attached).toEqual(['copied', 'last'])
})
