/*
 * Runs the find query of the code view on the back end, for the part of a diff that the view
 * hasn't read, and turns the state of that search into at most one translated notice. An effect
 * has the back end prepare as soon as the find is open and something is unread, while the query
 * itself goes through useDiffSearch once there is one.
 */
import { useEffect } from 'react'
import type { DiffSource } from '#common/git/diffs.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { CodeFindControls } from '#ui/changes/code/find/use-code-find.ts'
import { useDiffSearch } from '#ui/changes/data/diff-reads.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface UnreadSearchOptions {
  repoPath: string
  source: DiffSource
  controls: CodeFindControls
  hasUnread: boolean
}

/** Searches on the back end what the view hasn't read. */
export function useUnreadSearch({ repoPath, source, controls, hasUnread }: UnreadSearchOptions) {
  const t = useTranslation()
  const { git } = useBackendClient()
  const { scope, view } = controls
  // The effect compares its dependencies by identity, so a source built anew with the same content
  // would have the search prepared again. Its text stays equal.
  const sourceKey = JSON.stringify(source)
  const isWanted = view.isOpen && hasUnread
  useEffect(() => {
    if (!isWanted || repoPath === '') return
    const target = { source: JSON.parse(sourceKey) as DiffSource, ...(scope === 'files' && { scope }) }
    // It only makes the first search quicker.
    git.diffSearchPrepare(repoPath, target).catch(() => {})
  }, [git, repoPath, sourceKey, scope, isWanted])

  // With nothing unread the query is null, and no notice is shown, even if an earlier answer is
  // still at hand.
  const search = useDiffSearch(repoPath, source, hasUnread ? controls.search : null)
  const key = controls.search && hasUnread ? noticeOf(search) : undefined
  return { search, notice: key && t(key) }
}

/**
 * The order decides: a running search hides the last error, and a cancelled one is no failure, so
 * it falls through to what the data says.
 */
function noticeOf({ data, error, isFetching }: ReturnType<typeof useDiffSearch>): PlainMessageKey | undefined {
  if (isFetching) return 'changesOverlay.findSearchingUnread'
  const code = errorCodeOf(error)
  if (code === 'SEARCH_TOO_SLOW') return 'changesOverlay.findUnreadTooSlow'
  if (error && code !== 'CANCELLED') return 'changesOverlay.findUnreadFailed'
  if (data?.tooLarge) return 'changesOverlay.findUnreadTooLarge'
  return data?.narrowedToChanges ? 'changesOverlay.findNarrowedToChanges' : undefined
}
