/*
 * Offers pages the channels through which they read copied files, and connects them to the
 * clipboard of the shell. Paths are looked up anew at each call. Where a page is given paths, each
 * is passed to allow before the answer goes out, so that the page can use it at once.
 */
import { recordOf } from '#common/json/read.ts'
import type { Page } from '#platform/page.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { readClipboardFile, readClipboardFiles } from './clipboard-files.ts'
import { readClipboardPaths } from './clipboard-paths.ts'

/** Gives pages the files that the person has copied. `allow` lets a page read such a file later. */
export function installClipboard(
  { shell, offer }: Pick<DesktopContext, 'shell' | 'offer'>,
  allow: (page: Page, path: string) => void,
): void {
  const { clipboard } = shell
  if (!clipboard) return
  const readPaths = () => readClipboardPaths(clipboard)
  const read = (mode: 'bytes' | 'pointers') =>
    readClipboardFiles(mode, { readPaths, readOne: readClipboardFile, readImagePng: () => clipboard.imagePng() })

  offer({
    'native:clipboard:read-file-selection': async (page, options) => {
      const selection = await read(recordOf(options)?.paths === true ? 'pointers' : 'bytes')
      // Images and files read by content have no path, so there is nothing to allow for them.
      selection?.files.forEach(({ path }) => path && allow(page, path))
      return selection
    },
    'native:clipboard:read-files': async () => (await read('bytes'))?.files,
    'native:clipboard:read-file-paths': async (page) => {
      const paths = await readPaths()
      paths.forEach((path) => allow(page, path))
      return paths
    },
  })
}
