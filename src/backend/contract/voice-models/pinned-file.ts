import { pinnedFiles } from './pins.ts'

/** A pinned file of a voice model. */
export interface PinnedFile {
  /** The path, relative to the pinned revision. */
  path: string
  /** The exact size. */
  bytes: number
  /** The SHA-256 of the content in lower-case hexadecimal. Null while it isn't pinned: such a file must not be used. */
  sha256: string | null
}

type Family = keyof typeof pinnedFiles

export function pinnedFile<Name extends Family>(
  family: Name,
  path: Extract<keyof (typeof pinnedFiles)[Name], string>,
): PinnedFile {
  const [bytes, sha256] = pinnedFiles[family][path] as readonly [number, string | null]
  return { path, bytes, sha256 }
}

/** Whether all of these files can be checked. A model whose files can't be checked is never offered. */
export const arePinned = (files: readonly PinnedFile[]): boolean => files.every(({ sha256 }) => sha256 !== null)
