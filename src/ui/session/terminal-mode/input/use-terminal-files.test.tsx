import { expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import type { FileAccess } from '#ui/session/composer/attachments/file-access.ts'
import type { AttachmentUploader } from '#ui/session/composer/attachments/uploader.ts'
import { useTerminalFiles } from './use-terminal-files.ts'

test('files that are dropped while others are on their way come behind them', async () => {
  const attached: string[] = []
  const uploaded = Promise.withResolvers<void>()
  const uploader: AttachmentUploader = {
    access: { pathForFile: async () => undefined } as Partial<FileAccess> as FileAccess,
    uploadFromPath: () => Promise.reject(new Error('No path')),
    async upload(_target, { name, mimeType }) {
      if (name === 'first') await uploaded.promise
      return { name, mimeType, path: `/${name}` }
    },
  }
  const agent = {
    attachToTerminal: async (_id: string, files: { name: string }[]) =>
      attached.push(...files.map(({ name }) => name)) > 0,
  }
  const { result } = await renderHook(() => useTerminalFiles('s', uploader), {
    wrapper: ({ children }) => <BackendClientProvider value={fakeClient({ agent })}>{children}</BackendClientProvider>,
  })
  const fileOf = (name: string) => new File([name], name)
  result.current.dropFiles([fileOf('first')])
  result.current.pasteImages([fileOf('repeated')])
  result.current.dropFiles([fileOf('second')])
  uploaded.resolve()
  await expect.poll(() => attached).toEqual(['first', 'second'])
})
