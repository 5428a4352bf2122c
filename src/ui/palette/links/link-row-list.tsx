/*
 * Draws the palette rows for a pasted link or path. Rows and status are worked out beforehand and
 * come in as `link`: a status takes the place of the rows, and otherwise the `id` of a row decides
 * its icon, title and action. Adding a location ends in a toast, and on success it also
 * invalidates the cached repositories and folder resources, so that lists read them again.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { ExternalLink, FileText, Folder, FolderPlus, Plus } from 'lucide-react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { openFilePreview } from '#ui/work/files/file-preview.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useItemStarts } from '#ui/dashboard/todo/use-item-starts.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { cachedRepos } from '#ui/foundation/helpers/place-context.ts'
import { followAppLinkHere } from '#ui/foundation/links/open-app-link.ts'
import { translate, useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PaletteGroup, PaletteRow } from '../view/row.tsx'
import { TodoRow } from '../view/todo-row.tsx'
import styles from '../view/palette.module.css'
import type { PaletteLinkRow } from './link-rows.ts'
import type { PaletteLink } from './use-palette-link.ts'

/** Where the pasted text leads to. */
export function LinkRows({ link, onClose }: { link: PaletteLink; onClose: () => void }) {
  const t = useTranslation()
  const { mutate: addLocation } = useAddLocation()
  const { compose } = useItemStarts()
  const { rows, status } = link
  // The order narrows the type: once the two strings are dealt with, a status that is left is the
  // object with the `ref` that wasn't found.
  if (status === 'loading') return <LoadingStatus label={t('common.loading')} />
  if (status === 'failed') return <p className={styles.note}>{t('goToAll.link.failed')}</p>
  if (status) return <p className={styles.note}>{t('goToAll.link.notFound', { ref: status.ref })}</p>
  if (rows.length === 0) return null

  // Makes a handler, so nothing runs while the rows are drawn. The palette is told to close before
  // the action opens a preview or the composer.
  const then = (act: () => void) => () => {
    onClose()
    act()
  }
  // Keys and values are fixed for each `id`, so `rows` may hold at most one row of a kind.
  const drawRow = (row: PaletteLinkRow) => {
    switch (row.id) {
      case 'open':
        return (
          <PaletteRow
            key="open"
            value="link:open"
            icon={<ExternalLink aria-hidden className={iconClass()} />}
            title={t('goToAll.link.open')}
            detail={row.url}
            onChoose={then(() => followAppLinkHere(row.url))}
          />
        )
      case 'todo':
        return <TodoRow key="todo" value="link:todo" entry={row.entry} onClose={onClose} />
      case 'start-task':
        return (
          <PaletteRow
            key="start"
            value="link:start"
            icon={<Plus aria-hidden className={iconClass()} />}
            title={t('goToAll.link.startTask', { ref: row.ref })}
            onChoose={then(() => compose(row.entry.item))}
          />
        )
      // With a line the detail reads like `/src/a.ts:12`, and the same line goes to the preview;
      // without one the path stands alone.
      case 'path': {
        const Icon = row.folder ? Folder : FileText
        return (
          <PaletteRow
            key="path"
            value="link:path"
            icon={<Icon aria-hidden className={iconClass()} />}
            title={t(row.folder ? 'goToAll.path.openFolder' : 'goToAll.path.openFile')}
            detail={row.line === undefined ? row.path : `${row.path}:${row.line}`}
            onChoose={then(() => openFilePreview({ path: row.path, line: row.line }))}
          />
        )
      }
      case 'add-location':
        return (
          <PaletteRow
            key="add"
            value="link:add"
            icon={<FolderPlus aria-hidden className={iconClass()} />}
            title={t('goToAll.path.add', { name: row.name })}
            onChoose={then(() => addLocation(row.path))}
          />
        )
    }
  }
  return <PaletteGroup heading={t('goToAll.section.link')}>{rows.map(drawRow)}</PaletteGroup>
}

/** Says what became of it, since the palette has closed by then. */
function useAddLocation() {
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  // The name is worked out together with the cached repositories. A cached record with the same id
  // gives way to the fresh one, so the id is in the list just once and the lookup can rely on it.
  const displayNameOf = (repo: RepoRecord) => {
    const known = cachedRepos(queryClient)
    return repoDisplayNames([...known.filter(({ id }) => id !== repo.id), repo]).get(repo.id)!
  }
  // The callbacks are given to the hook and not to `mutate`: those of `mutate` are dropped when
  // the component unmounts, which it does as the palette closes, while these still run.
  return useMutation({
    mutationFn: (path: string) => app.addLocationByPath(path),
    onSuccess(added, path) {
      // A call that resolves may still have added nothing. An answer with `path` is such a case,
      // and its `kind` tells a missing path from one that is no folder. A call that rejects goes
      // to `onError` instead.
      if ('path' in added) {
        const text = added.kind === 'missing' ? 'pathMissing' : 'pathNotDirectory'
        toast.error({ title: translate(`taskDetail.addDialog.locationList.${text}`, { path }) })
      } else {
        const name = added.kind === 'folder' ? added.resource.name : displayNameOf(added.repo)
        toast.success({ title: translate('goToAll.path.added', { name }) })
        void queryClient.invalidateQueries({ queryKey: queryKeys.repos() })
        void queryClient.invalidateQueries({ queryKey: queryKeys.fsResources() })
      }
    },
    onError: (error, path) =>
      toast.error({ title: translate('taskDetail.addDialog.locationList.openFailed', { path }), cause: error }),
  })
}
