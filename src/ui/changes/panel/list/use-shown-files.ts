/*
 * Adds to a scope's files those of its untracked folders that are shown and those that only the
 * index has, and describes each folder for the tree. The summary's folder paths are narrowed to
 * the shown ones, their listings are read, and two memos merge what has come so far. A ref keeps
 * the paths of the newest request until each has an answer, and an effect then announces the
 * outcome once.
 */
import { useEffect, useMemo, useRef } from 'react'
import type { StatusAnswer, UntrackedFolder } from '#common/git/status.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFolderFiles } from '#ui/changes/data/file-reads.ts'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import type { UntrackedFolderRecord } from '#ui/changes/tree/model/build-tree.ts'
import { nameOfPath } from '#ui/changes/tree/model/path-order.ts'
import { reconcileShownFolders, useShownFolders } from '#ui/changes/tree/model/shown-folders.ts'
import { addIndexOnlyFiles, addListedFiles } from './scope-rows.ts'

export interface ShownFiles {
  /** The scope's, with what only the index has, and the files of untracked folders that are shown. */
  files: ScopeFiles
  folders: readonly UntrackedFolderRecord[]
  /** Shows the files of folders, or tries again. */
  show: (paths: readonly string[]) => void
  hide: (path: string) => void
}

/**
 * One array for every render: a new one each time would change `untracked` and run the memos and
 * the effect that hang on it again.
 */
const noFolders: readonly UntrackedFolder[] = []
/**
 * Constant too, since its three arrays are dependencies of `enriched`.
 */
const nothingInIndex: Pick<StatusAnswer, 'conflicted' | 'staged' | 'unstaged'> = {
  conflicted: [],
  staged: [],
  unstaged: [],
}

/** What a scope lists. Views of one worktree show the same folders, and may add to what another one has added already. */
export function useShownFiles(worktreePath: string, files: ScopeFiles, status: StatusAnswer | undefined): ShownFiles {
  const t = useTranslation()
  const { summary, section } = files
  const untracked = summary?.untrackedFolders ?? noFolders
  const current = useMemo(() => untracked.map(({ path }) => path), [untracked])
  // Without a summary the list is empty because nothing was read, not because the folders are
  // gone, so it must not be reconciled.
  const isKnown = summary !== undefined && section !== 'commit'
  useEffect(() => {
    if (isKnown) reconcileShownFolders(worktreePath, current)
  }, [isKnown, worktreePath, current])
  const { shown, show, hide } = useShownFolders(worktreePath, current)
  const wanted = useMemo(() => current.filter((path) => shown.has(path)), [current, shown])
  const { loaded, failed, pending, retry } = useFolderFiles(worktreePath, wanted)

  const { conflicted, staged, unstaged } = (section === 'working' && status) || nothingInIndex
  const enriched = useMemo<ScopeFiles>(() => {
    if (!summary) return files
    const listed = addListedFiles(summary, loaded)
    const all = addIndexOnlyFiles(listed.files, { conflicted, staged, unstaged })
    // The same array means that nothing was added, and the caller's object goes on unchanged.
    // Otherwise files and keys come from one list, so they stay in step.
    if (all === summary.files) return files
    return { ...files, summary: { ...listed, files: [...all] }, keys: all.map(({ path }) => ({ path, section })) }
  }, [files, summary, section, loaded, conflicted, staged, unstaged])

  const folders = useMemo(
    () =>
      untracked.map(({ path, fileCount }): UntrackedFolderRecord => {
        const isShown = shown.has(path)
        const listing = loaded.get(path)
        // Hidden wins over a listing that is there already, and a listing over a failure. A shown
        // folder with neither is loading.
        const state = !isShown ? 'unloaded' : listing ? 'loaded' : failed.includes(path) ? 'failed' : 'loading'
        return { path, fileCount, isShown, state, ...(isShown && listing?.length === 0 && { outcome: 'empty' }) }
      }),
    [untracked, shown, loaded, failed],
  )

  /** Folders that were asked for together are told of together. */
  const waiting = useRef<readonly string[]>([])
  useEffect(() => {
    const asked = waiting.current
    if (asked.length === 0 || asked.some((path) => pending.includes(path))) return
    const answered = asked.filter((path) => loaded.has(path))
    const refused = asked.filter((path) => failed.includes(path))
    // A path may be in none of the three lists: with two asked for and one loaded, 1 < 2 waits on.
    if (answered.length + refused.length < asked.length) return
    // Emptied before the announcement, so that a later change of the listings doesn't repeat it.
    waiting.current = []
    const number = (count: number) => count.toLocaleString(t.locale)
    const count = answered.reduce((sum, path) => sum + loaded.get(path)!.length, 0)
    const shownFiles = { count, countText: number(count) }
    const [only] = answered
    const loadedText = () => {
      if (only === undefined) return []
      // What was asked for decides the wording, not what came: if one of two folders is refused,
      // the other is still told as a number of folders.
      if (asked.length === 1) {
        return [
          t('changesOverlay.untrackedFolder.loaded', { ...shownFiles, name: nameOfPath(only).replace(/\/$/, '') }),
        ]
      }
      const folders = { count: answered.length, countText: number(answered.length) }
      return [
        t('changesOverlay.untrackedHidden.loaded', {
          ...shownFiles,
          folders: t('changesOverlay.untrackedFolder.folders', folders),
        }),
      ]
    }
    announceText(
      [
        ...loadedText(),
        ...refused.map((path) =>
          t('changesOverlay.untrackedFolder.loadFailed', { folder: nameOfPath(path).replace(/\/$/, '') }),
        ),
      ].join(' '),
    )
  }, [loaded, failed, pending, t])

  return {
    files: enriched,
    folders,
    hide,
    show(paths) {
      // A newer request takes the place of one that still waits. One `retry` serves all the
      // folders that failed.
      waiting.current = paths
      if (paths.some((path) => failed.includes(path))) retry()
      for (const path of paths) show(path)
    },
  }
}
