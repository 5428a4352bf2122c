/*
 * Draws a small picture for an image file that is on disk, and the given icon for any other
 * resource. The thumbnail goes from a query to a blob, then to an object URL for the `img`, and
 * the icon stands in until that URL exists or when the picture can't be drawn.
 */
import { useQuery } from '@tanstack/react-query'
import { useMemo, useState, type ReactNode } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAttachmentObjectUrls } from '#ui/session/transcript/rows/attachments/object-urls.ts'
import { fileThumbnailQuery } from '#ui/session/transcript/rows/content/images/file-thumbnail.ts'
import styles from './resource-thumbnail.module.css'

interface ResourceThumbnailProps {
  resource: TaskResourceRecord
  /** For everything that has no picture. */
  icon: ReactNode
}

/**
 * The path is the key of `Picture`, so a changed path mounts a new one and a past load error
 * doesn't stick to it.
 */
export const ResourceThumbnail = ({ resource, icon }: ResourceThumbnailProps): ReactNode =>
  resource.kind === 'file' && resource.onDisk && resource.mimeType?.startsWith('image/') ? (
    <Picture key={resource.path} path={resource.path} icon={icon} />
  ) : (
    icon
  )

function Picture({ path, icon }: { path: string; icon: ReactNode }) {
  const { app } = useBackendClient()
  const { data: blob } = useQuery(fileThumbnailQuery(app, path))
  const [isBroken, setBroken] = useState(false)
  // Keeps the same array until the blob or path changes, so the URL hook isn't handed a new list
  // at each render.
  const files = useMemo(() => (blob ? [{ id: path, mimeType: blob.type, blob }] : []), [blob, path])
  const src = useAttachmentObjectUrls(files).get(path)
  if (!src || isBroken) return icon
  return <img src={src} alt="" className={styles.picture} onError={() => setBroken(true)} />
}
