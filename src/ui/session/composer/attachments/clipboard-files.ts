import type { PromptAttachment } from '#common/session/attachments.ts'
import { AttachmentTooLargeError } from './attachment-errors.ts'
import type { FileAccess } from './file-access.ts'

/** A file that the desktop found on the clipboard: its path, or its bytes in Base64. */
export interface ClipboardFile {
  name: string
  mimeType: string
  path?: string
  data?: string
}

export interface ClipboardSelection {
  files: readonly ClipboardFile[]
  /** The names of files that were left out for their size. */
  tooLarge?: readonly string[]
  tooLargeLimitBytes?: number
}

/** The desktop's access to the clipboard. Older applications have only `readFiles`. */
export interface ClipboardHost {
  readFileSelection?(options?: { paths: boolean }): Promise<ClipboardSelection | null | undefined>
  readFiles?(): Promise<readonly ClipboardFile[] | null | undefined>
}

export interface ClipboardFileJob {
  name: string
  run(): Promise<PromptAttachment>
}

/**
 * The copied files, each with the function that attaches it. Null when there are none, undefined when the desktop can't
 * tell.
 */
export async function readClipboardFiles(
  clipboard: ClipboardHost,
  uploadFile: (file: File) => Promise<PromptAttachment>,
  access: FileAccess,
): Promise<ClipboardFileJob[] | null | undefined> {
  if (!clipboard.readFileSelection && !clipboard.readFiles) return undefined
  const selection = clipboard.readFileSelection
    ? await clipboard.readFileSelection(access.clipboardPaths ? { paths: true } : undefined)
    : await readOlderSelection(clipboard)
  if (!selection) return null

  const { files, tooLarge = [], tooLargeLimitBytes } = selection
  let withBytes: Promise<ClipboardSelection | null | undefined> | undefined

  /** Reads a file's bytes from the clipboard, for a path that the back end can't read. */
  async function findBytes(name: string): Promise<ClipboardFile> {
    if (files.filter((file) => file.name === name).length > 1) {
      throw new Error(`The clipboard file "${name}" could not be told apart from another`)
    }
    const again = await (withBytes ??= clipboard.readFileSelection?.() ?? Promise.resolve(null))
    if (again?.tooLarge?.includes(name)) throw new AttachmentTooLargeError(name, again.tooLargeLimitBytes)
    const found = again?.files.find((file) => file.name === name && file.data !== undefined)
    if (!found) throw new Error(`The clipboard file "${name}" could not be read`)
    return found
  }

  const jobOf = (file: ClipboardFile): ClipboardFileJob => ({
    name: file.name,
    async run() {
      const { name, mimeType, path } = file
      const readable = path === undefined ? undefined : await access.resolveDesktopPath(path)
      if (readable !== undefined) return { name, mimeType, path: readable }
      return uploadFile(decodeFile(file.data === undefined ? await findBytes(name) : file))
    },
  })
  const refuse = (name: string): ClipboardFileJob => ({
    name,
    run: () => Promise.reject(new AttachmentTooLargeError(name, tooLargeLimitBytes)),
  })
  return [...files.map(jobOf), ...tooLarge.map(refuse)]
}

async function readOlderSelection(clipboard: ClipboardHost): Promise<ClipboardSelection | null> {
  const files = await clipboard.readFiles?.()
  return files ? { files } : null
}

const decodeFile = ({ name, mimeType, data = '' }: ClipboardFile) =>
  new File([Uint8Array.fromBase64(data)], name, { type: mimeType })
