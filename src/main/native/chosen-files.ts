import { basename } from 'node:path'
import type { LocalFile } from '#contract/desktop-channels/host-bridge.ts'
import { mimeTypeOf } from '#common/files/mime-types.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { Page } from '#platform/page.ts'
import type { Shell } from '#platform/shell.ts'
import type { NativeChannels } from './channels.ts'

/**
 * Lets pages ask the person for files, and read those: a document reads what was chosen, dropped or pasted in it, and
 * nothing else of this computer.
 */
export function createFileChoices(shell: Pick<Shell, 'dialog' | 'onWindowCreated'>) {
  const chosen = new WeakMap<Page, Set<string>>()
  const allow = (page: Page, path: string) => chosen.get(page)?.add(path)

  shell.onWindowCreated(({ page }) => {
    chosen.set(page, new Set())
    page.on('fileGiven', (path) => allow(page, path))
    page.on('committed', (_url, isSameDocument) => !isSameDocument && chosen.get(page)?.clear())
  })

  const { open } = shell.dialog
  const choose = (folders: boolean) =>
    open
      ? async (page: Page, defaultPath: unknown) => {
          const options = { folders, ...(typeof defaultPath === 'string' && { defaultPath }) }
          const [path] = await open(page.window, options)
          if (path !== undefined && !folders) allow(page, path)
          return path
        }
      : undefined

  const channels: NativeChannels = {
    'native:dialog:open-directory': choose(true),
    'native:dialog:open-file': choose(false),
    'native:local:read-file': async (page, path): Promise<LocalFile> => {
      if (typeof path !== 'string' || !chosen.get(page)?.has(path)) throw new Error('This file was not chosen here')
      await using file = await openOutsideFile(path)
      return { bytes: await file.readFile(), name: basename(path), mimeType: mimeTypeOf(path) }
    },
  }
  return { allow, channels }
}
