import { mimeTypeOf } from '#common/files/mime-types.ts'
import { maxPromptAttachments, type PromptAttachment } from '#common/session/attachments.ts'
import { baseName } from '#common/text/base-name.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'
import { readClipboardFiles, type ClipboardFileJob } from '#ui/session/composer/attachments/clipboard-files.ts'
import type { FileAccess } from '#ui/session/composer/attachments/file-access.ts'

export interface ClipboardPasteSource {
  host: Pick<HostBridge, 'bindingKind' | 'clipboard' | 'local'> | undefined
  access: FileAccess
  /** Uploads a file for the session. */
  uploadFile: (file: File) => Promise<PromptAttachment>
}

/**
 * The files that were copied in the file manager, each with the function that attaches it; null when there are none.
 */
export async function findCopiedFiles({
  host,
  access,
  uploadFile,
}: ClipboardPasteSource): Promise<readonly ClipboardFileJob[] | null> {
  const clipboard = host?.clipboard
  if (!clipboard) return null
  const jobs = await readClipboardFiles(clipboard, uploadFile, access)
  if (jobs !== undefined) return jobs?.length ? jobs : null

  // Older desktops know only the paths of copied files.
  const { local } = host
  if (host.bindingKind === 'remote' || !local?.readFile) return null
  const paths = (await clipboard.readFilePaths?.()) ?? []
  if (paths.length === 0) return null
  return paths.slice(0, maxPromptAttachments).map((path): ClipboardFileJob => {
    const name = baseName(path)
    return {
      name,
      async run() {
        const readable = await access.resolveDesktopPath(path)
        if (readable !== undefined) return { name, mimeType: mimeTypeOf(path), path: readable }
        const { bytes, mimeType: type, name: fileName } = await local.readFile!(path)
        return uploadFile(new File([new Uint8Array(bytes)], fileName, { type }))
      },
    }
  })
}
