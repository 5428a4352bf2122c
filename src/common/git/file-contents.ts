import { contentHashKey } from '#common/text/content-hash.ts'
import type { ChangedFileStatus, DiffFileReference, DiffSource } from './diffs.ts'

export type ContentKind = 'text' | 'binary' | 'empty' | 'unavailable'

/** A text comes without its byte-order mark. */
export type FileContent =
  | { kind: 'text'; text: string }
  /** `base64`: the bytes of a picture. */
  | { kind: 'binary'; byteLength: number; base64?: string }
  | { kind: 'tooLarge'; byteLength: number }

/**
 * `unstaged`, the default, sets the working tree against the index, and `staged` the index against the last commit.
 * `worktree` is the working file alone.
 */
export type FileContentsSource = DiffSource | { kind?: 'unstaged' | 'staged' | 'worktree' }

export type FileContentsRequest = FileContentsSource & {
  files: (DiffFileReference & { status?: ChangedFileStatus })[]
}

/** A side that lacks the file is null. */
export interface FileContents extends DiffFileReference {
  oldContent: FileContent | null
  newContent: FileContent | null
}

export interface WriteFileRequest {
  path: string
  text: string
  /** The `editHash` of the text that the edit started from. */
  expectedHash: string
  /** The text that the edit began from. With it, what somebody else has changed in other lines since is kept. */
  base?: string
}

/** Line ends don't count: a save gives the text those of the file, and the next save must still find its hash. */
export const editHash = (text: string): string => contentHashKey(text.replaceAll('\r\n', '\n')).key
