import { isRecord } from '#common/json/read.ts'
import { type AttachmentUpload, isAttachmentUpload } from '#common/records/attachment-upload.ts'
import { isCount } from '#common/json/checks.ts'

// Files cross HTTP as raw bytes instead of JSON, so the methods that carry them are served by code of their own at
// both ends. What the two ends must agree on stands here.

export interface FileRange {
  start: number
  /** The most bytes to read. 0 asks for the description only. */
  maxBytes: number
}

export interface FileDescription {
  name: string
  mimeType: string
  /** The size of the whole file. */
  totalBytes: number
  start: number
  /** The position after the last byte that was read. */
  end: number
  mtimeMs: number
}

export type FileWindow = FileDescription & { bytes: Uint8Array<ArrayBuffer> }

/** The header of the answer that describes the file. The answer's body holds only the bytes. */
export const fileDescriptionHeader = 'x-file-description'

export function encodeFileDescription({ name, mimeType, totalBytes, start, end, mtimeMs }: FileDescription): string {
  return encodeURIComponent(JSON.stringify({ name, mimeType, totalBytes, start, end, mtimeMs }))
}

/** Refuses a malformed read before it is sent. */
export function checkReadFileInput(path: unknown, range: unknown): asserts range is FileRange {
  const valid = isRecord(range) && isCount(range.start) && isCount(range.maxBytes)
  if (typeof path !== 'string' || !valid) throw new TypeError('readFile: invalid input')
}

export function readFileAnswer(header: string | null, bytes: Uint8Array<ArrayBuffer>): FileWindow {
  const description = parseFileDescription(header)
  if (!description) throw new Error('The daemon answered readFile without a file description')
  if (bytes.length !== description.end - description.start) {
    throw new Error('The daemon answered readFile with a body whose length does not match its range')
  }
  return { ...description, bytes }
}

function parseFileDescription(header: string | null): FileDescription | undefined {
  let value: unknown
  try {
    value = JSON.parse(decodeURIComponent(header ?? ''))
  } catch {
    return undefined
  }
  if (!isRecord(value)) return undefined
  const { name, mimeType, totalBytes, start, end, mtimeMs } = value
  if (typeof name !== 'string' || typeof mimeType !== 'string' || typeof mtimeMs !== 'number') return undefined
  if (typeof totalBytes !== 'number' || typeof start !== 'number' || typeof end !== 'number') return undefined
  if (!(0 <= start && start <= end && end <= totalBytes)) return undefined
  return { name, mimeType, totalBytes, start, end, mtimeMs }
}

export type AttachmentBytes = ArrayBuffer | ArrayBufferView | Blob
export type AttachmentUploadInput = AttachmentUpload & { bytes: AttachmentBytes }

/** Refuses a malformed upload before it is sent. */
export function checkAttachmentUploadInput(input: unknown): asserts input is AttachmentUploadInput {
  const valid = isAttachmentUpload(input) && 'bytes' in input && isBytes(input.bytes)
  if (!valid) throw new TypeError('uploadAttachment: invalid input')
}

const isBytes = (value: unknown) => ArrayBuffer.isView(value) || value instanceof ArrayBuffer || value instanceof Blob
