/*
 * Turns the result of reading a file at a commit into a FileDocument. A blank document in the
 * phase 'locating' is the base, and each outcome copies it and overrides only the fields that
 * differ, so nothing here claims that more is still to load.
 */
import { errorMessage } from '#common/text/error-message.ts'
import type { FileContents } from '#common/git/file-contents.ts'
import { viewerFormatOf } from '../disk/viewer-format.ts'
import type { FileDocument } from '../file-document.ts'

interface RevisionRead {
  contents: readonly FileContents[] | undefined
  error: unknown
  refetch: () => void
}

const nothing = () => {}

/** A file as a commit has it. */
export function buildRevisionDocument(path: string, { contents, error, refetch }: RevisionRead): FileDocument {
  const document: FileDocument = {
    phase: 'locating',
    format: null,
    text: null,
    binary: false,
    completeRanges: null,
    deleted: false,
    partial: false,
    totalBytes: 0,
    loadedBytes: 0,
    loadingRest: false,
    loadRest: nothing,
    retry: nothing,
  }
  const content = contents?.[0]?.newContent
  // Content is looked at before the error, so a file that has been read stays shown when a later
  // read fails.
  if (!content) {
    if (!error) return document
    return { ...document, phase: 'unreadable', errorMessage: errorMessage(error), retry: refetch }
  }
  if (content.kind === 'tooLarge') return { ...document, phase: 'ready', tooLargeBytes: content.byteLength }
  const format = viewerFormatOf(path)
  if (format === 'image' && content.kind === 'binary' && content.base64 !== undefined) {
    return {
      ...document,
      phase: 'ready',
      format,
      completeRanges: [Uint8Array.fromBase64(content.base64)],
      totalBytes: content.byteLength,
      loadedBytes: content.byteLength,
    }
  }
  // Bytes of a picture were handled above, so an image that gets here has none to draw. Text with
  // a NUL character, such as 'a\0b', counts as binary too.
  if (format === 'pdf' || format === 'image' || content.kind !== 'text' || content.text.includes('\0')) {
    return { ...document, phase: 'ready', binary: true }
  }
  return { ...document, phase: 'ready', format, text: content.text }
}
