/*
 * Turns what the clipboard holds into a selection of files, either with their content or, in the
 * mode 'pointers', with their paths. readClipboardFiles looks for an image first and asks for
 * paths only if there is none; readClipboardFile is the reader that callers pass in as readOne.
 * Files over the limit are named in tooLarge instead of failing the whole selection.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { ClipboardFile, ClipboardFileSelection } from '#contract/desktop-channels/clipboard.ts'
import { readFileFacts } from '#backend/server/files/file-facts.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'

type Mode = 'bytes' | 'pointers'

export interface ClipboardFilesOptions {
  readPaths: () => Promise<string[]>
  readOne: (path: string, mode: Mode) => Promise<ClipboardFile>
  /** The clipboard's image; null when it holds none. */
  readImagePng: () => Promise<Uint8Array | null>
}

/** How large a copied file may be. What goes to a page as text has to stay small. */
export const clipboardFileLimitBytes = 20 * 1024 * 1024
const maxFiles = 20
const imageName = 'pasted-image.png'

/** The image or the files that somebody has copied; nothing when the clipboard holds neither. */
export async function readClipboardFiles(
  mode: Mode,
  { readPaths, readOne, readImagePng }: ClipboardFilesOptions,
): Promise<ClipboardFileSelection | undefined> {
  const tooLargeLimitBytes = clipboardFileLimitBytes
  // An image that can't be read counts as none, so copied files still get their turn.
  const image = await readImagePng().catch(() => null)
  if (image) {
    if (image.length > clipboardFileLimitBytes) return { files: [], tooLarge: [imageName], tooLargeLimitBytes }
    const data = Buffer.from(image).toString('base64')
    const file = { name: imageName, mimeType: 'image/png', sizeBytes: image.length, data }
    // An image has no path, so it comes as data in both modes. An empty one gives an empty
    // selection, not undefined, and the paths aren't asked for.
    return { files: image.length === 0 ? [] : [file], tooLarge: [] }
  }

  const paths = (await readPaths()).slice(0, maxFiles)
  if (paths.length === 0) return undefined
  const selection: ClipboardFileSelection = { files: [], tooLarge: [] }
  // Results keep the order of the paths, and one unreadable file doesn't lose the others.
  for (const read of await Promise.allSettled(paths.map((path) => readOne(path, mode)))) {
    if (read.status === 'rejected') {
      const name = readTooLargeName(read.reason)
      if (name) selection.tooLarge.push(name)
    } else if (mode === 'bytes' && read.value.sizeBytes > clipboardFileLimitBytes) {
      selection.tooLarge.push(read.value.name)
    } else if (read.value.sizeBytes > 0) selection.files.push(read.value)
  }
  return { ...selection, ...(mode === 'bytes' && { tooLargeLimitBytes }) }
}

/**
 * The name of the file if the error's data gives 'too_large' as its reason; undefined for any
 * other error.
 */
function readTooLargeName(error: unknown): string | undefined {
  const data = recordOf(recordOf(error)?.data)
  return data?.reason === 'too_large' ? textOf(data.name) : undefined
}

export async function readClipboardFile(given: string, mode: Mode): Promise<ClipboardFile> {
  if (mode === 'pointers') return readFileFacts(given)
  // Takes the path out of the facts, so that a page which gets the content doesn't learn where the
  // file lies. The size is taken from the bytes read, as the file may have changed since its facts
  // were.
  const { path, ...facts } = await readFileFacts(given, clipboardFileLimitBytes)
  const content = await readOutsideFile(path, { maxBytes: clipboardFileLimitBytes })
  return { ...facts, sizeBytes: content.length, data: content.toString('base64') }
}
