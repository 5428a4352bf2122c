/*
 * Shows a resource that comes down to a path: a frame with one wide field in it. `FolderDetail`
 * maps a folder record onto `PathDetail`, which takes plain values and needs no such record.
 */
import type { ReactNode } from 'react'
import type { FolderResource } from '#common/tasks/task-resources.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { DetailField, DetailFields, DetailFrame } from '../detail/detail-frame.tsx'
import { OpenInButtons } from '../detail/open-in-buttons.tsx'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { useKeptScroll } from '../detail/kept-scroll.ts'

interface PathDetailProps {
  resourceId: string
  name: string
  path: string
  titleRow?: DetailTitleRow | undefined
  /** Without a header: the pane around it names the folder. */
  chromeless?: boolean
  actions?: ReactNode
}

/**
 * The buttons that open the path are offered only for a folder that is on disk.
 */
export const FolderDetail = ({
  folder,
  ...pane
}: { folder: FolderResource } & Omit<PathDetailProps, 'resourceId' | 'name' | 'path' | 'actions'>) => (
  <PathDetail
    {...pane}
    resourceId={folder.id}
    name={folder.name}
    path={folder.path}
    actions={folder.onDisk && <OpenInButtons path={folder.path} />}
  />
)

/**
 * With `chromeless` the spread adds nothing, so title, title row, actions and subtitle all drop
 * out together, even if they were passed. Otherwise the subtitle shows only where no title row is
 * given.
 */
export function PathDetail({ resourceId, name, path, titleRow, chromeless = false, actions }: PathDetailProps) {
  const t = useTranslation()
  return (
    <DetailFrame
      {...(!chromeless && {
        title: name,
        titleRow,
        actions,
        subtitle: titleRow ? undefined : t('taskDetail.folder.subtitle'),
      })}
      bodyRef={useKeptScroll(`folder:${resourceId}`)}
    >
      <DetailFields>
        <DetailField wide label={t('taskDetail.folder.path')}>
          {path}
        </DetailField>
      </DetailFields>
    </DetailFrame>
  )
}
