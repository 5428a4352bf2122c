import { ExternalLink, FileX } from 'lucide-react'
import { useQuery } from '@tanstack/react-query'
import type { FileResource } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { useFileOpener } from '#ui/session/transcript/rows/content/files/open-file.ts'
import { FileGlyph } from '#ui/shell/marks/file-icons/file-glyph.tsx'
import { dropdownMenuParts } from '#ui/tasks/menus/drawing/menu-kinds.ts'
import { renderMenuSections } from '#ui/tasks/menus/drawing/render-menu-sections.tsx'
import { useResourceMenu } from '../actions/use-resource-menu.tsx'
import { useResourceRename } from '../actions/use-resource-rename.ts'
import { DetailField, DetailFields, DetailFrame } from '../detail/detail-frame.tsx'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { FileTabActions } from './file-tab-actions.tsx'
import styles from './files.module.css'

interface FileDetailProps {
  taskId: string
  file: FileResource
  titleRow?: DetailTitleRow | undefined
}

/** What is known of a file, and how to open it. */
export function FileDetail({ taskId, file, titleRow }: FileDetailProps) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const { path, name, onDisk, owned, description, mimeType, sizeBytes } = file
  const { data: location = null } = useQuery({
    queryKey: queryKeys.fileLocation(path),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).locateFile(path),
    enabled: onDisk,
  })
  const rename = useResourceRename(taskId, file)
  const open = useFileOpener({ inPage: false })
  const { sections, removeDialog } = useResourceMenu(taskId, file)
  return (
    <DetailFrame
      title={name}
      titleRow={{ glyph: <FileGlyph path={name} />, ...titleRow }}
      rename={rename}
      actions={
        <FileTabActions
          taskId={taskId}
          path={path}
          location={location}
          viewer={{ menuItems: renderMenuSections({ sections, parts: dropdownMenuParts, closeMenu() {} }) }}
          onRename={rename.canRename ? rename.start : undefined}
          hasNameMenu={titleRow?.nameMenu !== undefined}
        />
      }
    >
      {removeDialog}
      {!onDisk && (
        <p className={styles.missing}>
          <FileX aria-hidden />
          {t('taskDetail.file.missing')}
        </p>
      )}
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
      {onDisk && open && (
        <Button className={styles.open} onClick={() => void open({ path })}>
          <ExternalLink aria-hidden />
          {t('taskDetail.file.open')}
        </Button>
      )}
    </DetailFrame>
  )
}
