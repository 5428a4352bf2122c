import { whyUneditable } from '#ui/changes/edits/editable-text.ts'
import type { DiskFileState } from '../disk/disk-state.ts'
import type { FileDocument } from '../file-document.ts'

export type ReadOnlyReason = 'commits' | 'incoming' | 'symlink' | 'encoding' | 'other'

interface ReadOnlyQuestion {
  document: FileDocument | undefined
  /** The state of the working copy on the disk. */
  disk: (Pick<DiskFileState, 'complete' | 'decoded'> & { deleted: boolean }) | undefined
  /** The file is shown as a commit has it. */
  isFromHistory: boolean
  isIncoming: boolean
  /** The file is shown as it reads, not as it is written. */
  isPreview: boolean
  isSymbolicLink: boolean
  isBehindLink: boolean
}

/** Why nobody can type into a file. Nothing for one that is edited, and for one that has no text. */
export function findReadOnlyReason(question: ReadOnlyQuestion): ReadOnlyReason | undefined {
  const { document, disk, isFromHistory, isIncoming, isPreview, isSymbolicLink, isBehindLink } = question
  if (!document) return undefined
  const revision = isIncoming ? 'incoming' : 'commits'
  const hasText = document.phase === 'ready' && document.text !== null
  if (isPreview) return isFromHistory && hasText ? revision : undefined
  if (!hasText || document.binary || document.format === 'image' || document.format === 'pdf') return undefined
  if (isSymbolicLink) return 'symlink'
  if (isFromHistory) return revision
  if (isBehindLink) return 'symlink'
  if (!disk?.complete) return undefined
  if (disk.deleted) return 'other'
  const { decoded } = disk
  if (decoded.kind !== 'text') return 'other'
  if (decoded.encoding !== 'utf-8' || !decoded.lossless) return 'encoding'
  return whyUneditable(decoded.text, true)
}
