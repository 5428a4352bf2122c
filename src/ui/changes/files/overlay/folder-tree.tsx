/*
 * Lists a folder as a tree and loads its subfolders as they are opened. The root listing comes
 * first; the folders marked open in `expansion` decide which further listings are queried, and
 * `expandListedFolders` merges them into rows. Rows are named relative to the folder with forward
 * slashes, so names are turned back into full paths with the folder's own separator before they
 * leave here. A failed, pending or empty root listing replaces the tree with a notice.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { baseName } from '#common/text/base-name.ts'
import { expandListedFolders } from '#ui/changes/tree/model/listed-folders.ts'
import { ChangedFilesTree, type ChangedFilesTreeHandle } from '#ui/changes/tree/view/changed-files-tree.tsx'
import { useFolderExpansion } from '#ui/changes/tree/view/folder-expansion.ts'
import type { RowParts } from '#ui/changes/tree/view/tree-file.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFolderListing, useSubfolderListings } from './folder-listing.ts'
import styles from './overlay.module.css'

interface FolderTreeProps {
  folder: string
  /** The file that is shown. */
  path: string
  onOpen: (path: string) => void
}

/**
 * The rows and the selection must carry the same section, since both name a row by path and
 * section.
 */
const section = 'untouched'
/**
 * Stands outside the component, so the tree gets the same object on each render.
 */
const parts: RowParts = { renderKey: () => '' }

/** What a folder holds. Its own folders are listed when they are opened. */
export function FolderTree({ folder, path, onOpen }: FolderTreeProps) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const tree = useRef<ChangedFilesTreeHandle>(null)
  const { listing, files, folders, isLoading, error, refetch } = useFolderListing(folder, path, true)
  // Keyed by folder, which keeps the choices of one folder apart from those of another.
  const expansion = useFolderExpansion(`folder:${folder}`, false)
  // A folder that was opened and closed again stays in `choices` as false and is not queried.
  const opened = [...expansion.choices].filter(([, isOpen]) => isOpen).map(([name]) => name)
  const listings = useSubfolderListings(folder, path, opened)
  const separator = folder.includes('\\') ? '\\' : '/'
  // The separator at the end keeps '/work' from matching '/workspace/a.ts'. A root such as '/'
  // already has it.
  const prefix = folder.endsWith(separator) ? folder : folder + separator

  // The slash at the end tells folders from files in the one list. `files` and `folders` are new
  // arrays on each render, so the memo depends on what they are made from: the listing and, for
  // '.git', the path.
  const expanded = useMemo(
    () => expandListedFolders([...folders.map((name) => `${name}/`), ...files], listings),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- both come from the listing
    [listing, path, listings],
  )
  // 'C:\code\src\a.ts' in 'C:\code' becomes 'src/a.ts'. Undefined means the file lies elsewhere
  // and no row is selected.
  const shown = path.startsWith(prefix) ? path.slice(prefix.length).replaceAll(separator, '/') : undefined

  const isListed = listing !== undefined
  const reveal = useEffectEvent(() => {
    // Reveals only a direct entry of the folder. A deeper one, like 'src/a.ts', is passed as the
    // selection but not revealed.
    if (shown !== undefined && !shown.includes('/')) tree.current?.revealPath(shown)
  })
  useEffect(() => {
    // Without a listing the tree isn't rendered and its ref is empty, so the reveal waits for it.
    // It runs again for another file of the same folder.
    if (isListed) reveal()
  }, [isListed, path])

  // A listing can arrive and still carry an error, or the query itself can fail. Both lead to the
  // same notice and retry.
  const message = listing?.error ?? error?.message
  if (message !== undefined) {
    return (
      <div className={styles.notice}>
        <p role="alert">{t('fileOverlay.listingFailed', { message })}</p>
        <Button size="sm" onClick={() => void refetch()}>
          {t('fileViewer.retry')}
        </Button>
      </div>
    )
  }
  if (isLoading || !listing) return <LoadingStatus label={t('fileViewer.loading')} />
  // Counts what is left after filtering: a folder that holds just a hidden '.git' is shown as
  // empty.
  if (files.length + folders.length === 0) return <p className={styles.notice}>{t('fileOverlay.emptyFolder')}</p>
  return (
    <>
      <ChangedFilesTree
        ref={tree}
        label={t('fileOverlay.treeLabel', { folder: baseName(folder) })}
        layout="tree"
        files={expanded.paths.map((name) => ({ key: { path: name, section } }))}
        folders={expanded.folders.map(({ path: name, state, retrying, outcome, cutOffCount }) => ({
          path: name,
          onDemand: { state, joins: false, ...(retrying && { retrying }) },
          ...(outcome && { outcome: { outcome, ...(cutOffCount !== undefined && { cutOffCount }) } }),
        }))}
        expansion={expansion}
        selection={shown === undefined ? [] : [{ path: shown, section }]}
        select={() => {}}
        onOpen={({ path: name }) => onOpen(prefix + name.replaceAll('/', separator))}
        onShowFolder={(name) => {
          // Rebuilds the path as the subfolder query spells it, without the slash at the end:
          // 'src/ui/' below '/work' gives '/work/src/ui'.
          const failed = prefix + name.slice(0, -1).replaceAll('/', separator)
          // `exact` limits this to the one folder, leaving alone queries whose key merely begins
          // the same way.
          void queryClient.refetchQueries({ queryKey: queryKeys.directoryListings(failed), exact: true })
        }}
        parts={parts}
      />
      {listing.truncated && <p className={styles.truncated}>{t('fileOverlay.truncated')}</p>}
    </>
  )
}
