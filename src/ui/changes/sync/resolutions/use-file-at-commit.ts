/*
 * Reads one file through useFileContents by asking for a range that starts and ends at the same
 * commit, and takes its new content.
 */
import type { FileVersion } from '#common/git/branch-sync.ts'
import { useFileContents } from '#ui/changes/data/file-reads.ts'

export type FileAtCommit =
  /** Nobody knows the commit, or the file isn't in it. */
  | { kind: 'unavailable' | 'missing' | 'loading' | 'binary' }
  | { kind: 'error'; message: string }
  | { kind: 'tooLarge'; byteLength: number }
  | { kind: 'text'; text: string }

/** A file as it stands in one commit. */
export function useFileAtCommit(repoPath: string, version: FileVersion | undefined): FileAtCommit {
  const { sha, path } = version ?? {}
  const { data, error } = useFileContents(
    repoPath,
    sha && path ? { kind: 'range', from: sha, to: sha, files: [{ path, status: 'added' }] } : null,
  )
  // These two cases come before the look at `data`: nothing is requested for them, so they would
  // otherwise count as loading.
  if (!version) return { kind: 'unavailable' }
  if (!path) return { kind: 'missing' }
  if (error) return { kind: 'error', message: error.message }
  const content = data?.[0]?.newContent
  // An answer without content means that the commit lacks the file.
  if (!content) return { kind: data ? 'missing' : 'loading' }
  return content.kind === 'binary' ? { kind: 'binary' } : content
}
