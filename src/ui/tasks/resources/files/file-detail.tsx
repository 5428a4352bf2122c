/*
 * Shows one file of a task: in the viewer while it is on disk, else as a notice with the facts
 * that the record still holds. The title, the rename state and the menu are made before that
 * choice, so both views share them. The viewer hands its toggles and location to `renderHeader`,
 * where they join the actions of the file, and gets the line to show from the latest pane request.
 */
import { FileX } from 'lucide-react'
import { Suspense, useState } from 'react'
import type { FileResource } from '#common/tasks/task-resources.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { usePendingPaneRequest } from '#ui/foundation/routes/pane-requests.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { FileGlyph } from '#ui/shell/marks/file-icons/file-glyph.tsx'
import { dropdownMenuParts } from '#ui/components/menus/menu-kinds.ts'
import { renderMenuSections } from '#ui/work/menus/drawing/render-menu-sections.tsx'
import { useResourceMenu } from '../actions/use-resource-menu.tsx'
import { useResourceRename } from '../actions/use-resource-rename.ts'
import { DetailField, DetailFields, DetailFrame, DetailHeader } from '../detail/detail-frame.tsx'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { FileTabActions } from './file-tab-actions.tsx'
import styles from './files.module.css'

/**
 * The viewer's code is loaded on demand, and the `Suspense` below covers the wait. It is created
 * once for the module; created during a render, it would be a new component each time and lose its
 * state.
 */
const FileViewer = trackLazyResidency(() => import('#ui/changes/files/viewer/file-viewer.tsx'), 'FileViewer')

interface FileDetailProps {
  taskId: string
  file: FileResource
  titleRow?: DetailTitleRow | undefined
}

/** A file of a task. */
export function FileDetail({ taskId, file, titleRow }: FileDetailProps) {
  const t = useTranslation()
  const { id, path, name, onDisk, owned, description, mimeType, sizeBytes } = file
  const rename = useResourceRename(taskId, file)
  // Without handlers of its own, the menu has what the hook provides, and removal asks through
  // `removeDialog`. Both branches below must render that, or the entry would seem to do nothing.
  const { sections, removeDialog } = useResourceMenu(taskId, file)
  const [line, setLine] = useState<number>()
  // The id in the key ties a request to this file. A request that names no line sets `line` back
  // to undefined.
  usePendingPaneRequest(`file:${id}`, [], (request) => setLine(request.line))
  // `titleRow` is spread after the glyph, so a glyph from the pane replaces the icon of the file.
  const title = { title: name, titleRow: { glyph: <FileGlyph path={name} />, ...titleRow }, rename }

  // The size is compared with null because an empty file has size 0, which is still worth showing.
  // For an owned file the last field names the task's folder in place of the path.
  if (!onDisk) {
    return (
      <DetailFrame {...title}>
        {removeDialog}
        <p className={styles.missing}>
          <FileX aria-hidden />
          {t('taskDetail.file.missing')}
        </p>
        <DetailFields>
          {description && (
            <DetailField wide label={t('taskDetail.tip.description')}>
              {description}
            </DetailField>
          )}
          {sizeBytes !== null && <DetailField label={t('taskDetail.file.size')}>{byteSize(t, sizeBytes)}</DetailField>}
          {mimeType && <DetailField label={t('taskDetail.file.type')}>{mimeType}</DetailField>}
          <DetailField wide label={t('taskDetail.tip.path')}>
            {owned ? t('taskDetail.row.taskFolder') : path}
          </DetailField>
        </DetailFields>
      </DetailFrame>
    )
  }
  // A file that can't be renamed passes no `onRename` at all, where `rename.start` would be a
  // callback without effect.
  return (
    <Suspense fallback={<LoadingStatus label={t('fileViewer.loading')} />}>
      {removeDialog}
      <FileViewer
        path={path}
        line={line}
        opensPage
        renderHeader={({ toggles, location = null }) => (
          <DetailHeader
            {...title}
            subtitle={description}
            actions={
              <>
                {toggles}
                <FileTabActions
                  taskId={taskId}
                  path={path}
                  location={location}
                  line={line}
                  viewer={{ menuItems: renderMenuSections({ sections, parts: dropdownMenuParts, closeMenu() {} }) }}
                  onRename={rename.canRename ? rename.start : undefined}
                  hasNameMenu={titleRow?.nameMenu !== undefined}
                />
              </>
            }
          />
        )}
      />
    </Suspense>
  )
}
