/*
 * Holds which file is shown as its copy on disk, and at which line. Showing one first reads the
 * diffs that are needed to carry the line over, then sets the state and announces it; leaving
 * clears the state.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { DiffSource, DiffSummaryFile } from '#common/git/diffs.ts'
import { baseName } from '#common/text/base-name.ts'
import { diffFileQuery } from '#ui/changes/data/diff-reads.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { carryLine } from '../navigation/change-map.ts'
import { referenceOf } from '../viewer/use-stack-files.ts'

interface WorkingCopyOptions {
  repoPath: string
  /** What the commits are compared by. */
  source: DiffSource | null
  /** The commit before the first of them. */
  parent: string | undefined
}

/** Leads from a file as it was committed to the one on disk and back, to the same line of code. */
export function useWorkingCopy({ repoPath, source, parent }: WorkingCopyOptions) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  // Undefined while the committed files are shown. The line can be missing even when a path is
  // set.
  const [shown, setShown] = useState<{ path: string; line: number | undefined }>()

  async function show(path: string, row: DiffSummaryFile | undefined, line: number | undefined) {
    const file = baseName(path)
    try {
      // Asks for a single file, hence the first entry. Without a row the path alone identifies it.
      const read = async (from: DiffSource) =>
        (await queryClient.fetchQuery(diffFileQuery(client, repoPath, from, row ? referenceOf(row) : { path })))
          .files[0]
      // If the line, the source or the parent is missing, nothing is read and the line stays as it
      // was given.
      const canCarry = line !== undefined && source && parent !== undefined
      // The order matters: carryLine gets the diff of the commits first, then the one based on
      // their parent.
      const diffs = canCarry ? await Promise.all([read(source), read({ kind: 'base', baseSha: parent })]) : undefined
      setShown({ path, line: diffs && line !== undefined ? carryLine(line, ...diffs) : line })
      announceText(translate('changesOverlay.editingWorkingCopy', { file }))
    } catch (err) {
      const title = translate('changesOverlay.workingCopyUnavailable', { file })
      // A failed read gets here before setShown has run, so the view stays as it was.
      toast.error({ id: 'working-copy', title, cause: err })
    }
  }
  return {
    shown,
    show,
    // The path serves only the announcement; whatever is shown gets cleared.
    leave(path: string) {
      setShown(undefined)
      announceText(translate('changesOverlay.showingCommitted', { file: baseName(path) }))
    },
  }
}
