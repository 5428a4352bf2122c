/*
 * Draws the notices that take the place of a file's contents. Each exported component picks an
 * icon and a translated title and hands them to FileMessage, which lays out icon, title, detail
 * and a row of actions. They hold no state: the caller decides which one applies and passes in the
 * buttons. Only the notice for an unreadable file adds a button of its own, for trying again.
 */
import { FileQuestion, FileWarning, FileX, Folder, Scaling, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import styles from './viewer.module.css'

interface FileMessageProps {
  icon: IconComponent
  title: string
  detail?: ReactNode
  actions?: ReactNode
}

/** Stands where a file can't be shown as text. */
const FileMessage = ({ icon: Icon, title, detail, actions }: FileMessageProps) => (
  <div className={styles.message}>
    <Icon aria-hidden />
    <p>{title}</p>
    {detail}
    {actions && <div className={styles.messageActions}>{actions}</div>}
  </div>
)

interface ActionsProps {
  /** What else can be done with the file. */
  actions?: ReactNode
}

export function NoPreviewMessage({
  mimeType,
  sizeBytes,
  actions,
}: ActionsProps & { mimeType?: string; sizeBytes?: number }) {
  const t = useTranslation()
  // Both values are compared with undefined, so an empty file still gets its size badge: a
  // sizeBytes of 0 draws one, where a plain truth test would drop it. With neither value known,
  // badges is false, which React doesn't draw.
  const badges = (mimeType !== undefined || sizeBytes !== undefined) && (
    <p className={styles.badges}>
      {mimeType !== undefined && <Badge>{mimeType}</Badge>}
      {sizeBytes !== undefined && <Badge>{byteSize(t, sizeBytes)}</Badge>}
    </p>
  )
  return <FileMessage icon={FileQuestion} title={t('fileViewer.noPreview')} detail={badges} actions={actions} />
}

export function TooLargeMessage({ sizeBytes, actions }: ActionsProps & { sizeBytes: number }) {
  const t = useTranslation()
  return (
    <FileMessage icon={Scaling} title={t('fileViewer.tooLarge', { size: byteSize(t, sizeBytes) })} actions={actions} />
  )
}

export function MissingMessage({ actions }: ActionsProps) {
  const t = useTranslation()
  return <FileMessage icon={FileX} title={t('fileViewer.missing')} actions={actions} />
}

export function NotAFileMessage({ kind, actions }: ActionsProps & { kind: 'directory' | 'other' }) {
  const t = useTranslation()
  const icon = kind === 'directory' ? Folder : FileWarning
  return <FileMessage icon={icon} title={t(`fileViewer.notAFile.${kind}`)} actions={actions} />
}

interface UnreadableMessageProps extends ActionsProps {
  message: string | undefined
  onRetry: () => void
}

/**
 * An undefined message becomes an empty text, and trim then takes off any space that this leaves
 * at either end of the title.
 */
export function UnreadableMessage({ message = '', onRetry, actions }: UnreadableMessageProps) {
  const t = useTranslation()
  return (
    <FileMessage
      icon={TriangleAlert}
      title={t('fileViewer.unreadable', { message }).trim()}
      actions={
        <>
          <Button onClick={onRetry}>{t('fileViewer.retry')}</Button>
          {actions}
        </>
      }
    />
  )
}
