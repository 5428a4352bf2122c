/*
 * Shows pictures in a Markdown document and reads those beside the document through the backend. A
 * local address is resolved against the document's path; once its place comes near the view, a
 * first query finds the file and its facts, and a second one reads the bytes when the shared
 * budget has room. The bytes become a blob address for the image. An address that names no file, a
 * failed read or an image that won't load leaves a placeholder with the alt text.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { ImageOff } from 'lucide-react'
import { createContext, use, useEffect, useRef, useState, type ComponentProps } from 'react'
import { useFileWatch } from '#ui/changes/files/disk/file-reading.ts'
import { useBlobAddress } from '#ui/changes/files/viewer/blob-address.ts'
import { MarkdownImage } from '#ui/components/markdown/markdown-image.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ImageBudget } from './image-budget.ts'
import { resolveLocalAddress } from './local-paths.ts'
import styles from './markdown-document.module.css'

export interface MarkdownImageContext {
  /** The path of the document around the picture. */
  path: string
  budget: ImageBudget
}

/**
 * Null outside a document; pictures are then left to MarkdownImage.
 */
export const MarkdownImages = createContext<MarkdownImageContext | null>(null)

const maxImageBytes = 20 * 1024 * 1024
const freshMs = 30_000
/** Pictures are read before they scroll into sight. */
const earlyPx = 400

const imageLocationQuery = ({ app }: Pick<BackendClient, 'app'>, path: string) =>
  queryOptions({
    queryKey: queryKeys.filePreviewLocation(path),
    async queryFn() {
      const location = await app.locateFileForPreview(path)
      // The path is returned even when no file is there, so the watch in LocalImage gets it too.
      if (location.kind !== 'file') return { path: location.path }
      // Asks for no bytes, just for type, size and time: the size must be known before the budget
      // is asked for room.
      const { mimeType, totalBytes, mtimeMs } = await app.readFileForPreview(location.path, { start: 0, maxBytes: 0 })
      return { path: location.path, file: { mimeType, sizeBytes: totalBytes, mtimeMs } }
    },
    retry: false,
  })

type ImageProps = ComponentProps<'img'> & { 'data-local'?: string }

/** A picture in a document, also one that lies beside it. */
export function DocumentImage({ 'data-local': address, ...props }: ImageProps) {
  const context = use(MarkdownImages)
  // An address that names no local file still goes to LocalImage, which then shows the placeholder
  // and looks nothing up.
  const target = context && address !== undefined && resolveLocalAddress(context.path, address)
  if (!context || address === undefined) return <MarkdownImage {...props} />
  return <LocalImage alt={props.alt} title={props.title} budget={context.budget} target={target || undefined} />
}

interface LocalImageProps {
  alt: string | undefined
  title: string | undefined
  budget: ImageBudget
  target: { path: string; fragment: string } | undefined
}

function LocalImage({ alt = '', title, budget, target }: LocalImageProps) {
  const client = useBackendClient()
  const box = useRef<HTMLSpanElement>(null)
  const isSeen = useIsSeen(box)
  const { data: location } = useQuery({
    ...imageLocationQuery(client, target?.path ?? ''),
    enabled: isSeen && target !== undefined,
  })
  useFileWatch([location?.path])
  const file = location?.file
  // Empty files are turned away, and so are those above 20 MiB; exactly 20,971,520 bytes still
  // pass.
  const isPicture = (each: NonNullable<typeof file>) =>
    each.mimeType.startsWith('image/') && each.sizeBytes > 0 && each.sizeBytes <= maxImageBytes
  const picture = location && file && isPicture(file) ? { path: location.path, ...file } : undefined
  return (
    <span ref={box} className={styles.picture}>
      {picture ? (
        <ReservedPicture
          key={`${picture.path}\0${picture.sizeBytes}`}
          {...picture}
          budget={budget}
          alt={alt}
          title={title}
          fragment={target?.fragment ?? ''}
        />
      ) : (
        <Placeholder alt={alt} />
      )}
      {title && <span className={styles.caption}>{title}</span>}
    </span>
  )
}

const Placeholder = ({ alt }: { alt: string }) => (
  <span role="img" aria-label={alt} className={styles.placeholder}>
    <ImageOff aria-hidden />
    {alt}
  </span>
)

interface ReservedPictureProps {
  path: string
  sizeBytes: number
  mtimeMs: number
  budget: ImageBudget
  alt: string
  title: string | undefined
  fragment: string
}

function ReservedPicture({ path, sizeBytes, mtimeMs, budget, alt, title, fragment }: ReservedPictureProps) {
  const { app } = useBackendClient()
  const [isGranted, setGranted] = useState(false)
  // What reserve returns is the cleanup, so room is given back on unmount and a wait is called
  // off. The key in LocalImage holds the size: a file of another size mounts a new picture, whose
  // isGranted starts as false, so it can't read on the old grant.
  useEffect(() => budget.reserve(sizeBytes, () => setGranted(true)), [budget, sizeBytes])
  const { data } = useQuery({
    queryKey: queryKeys.filePreviewImage(path, sizeBytes, mtimeMs),
    async queryFn() {
      const read = await app.readFileForPreview(path, { start: 0, maxBytes: sizeBytes })
      // If the file grew since its size was read, the end falls short of the total, and the answer
      // is null instead of half a picture.
      const isWhole = read.end === read.totalBytes && read.bytes.length <= sizeBytes
      return isWhole && read.mimeType.startsWith('image/') ? { type: read.mimeType, bytes: [read.bytes] } : null
    },
    enabled: isGranted,
    staleTime: freshMs,
    gcTime: 0,
    retry: false,
    structuralSharing: false,
  })
  const address = useBlobAddress(data?.bytes ?? null, data?.type ?? '')
  // Holds the address that failed rather than a flag, so new bytes under a new address get another
  // try.
  const [failed, setFailed] = useState<string>()
  if (!address || failed === address) return <Placeholder alt={alt} />
  return <img src={address + fragment} alt={alt} title={title} onError={() => setFailed(address)} />
}

/** Whether the element has come near the visible part of the page. */
function useIsSeen(element: React.RefObject<HTMLElement | null>): boolean {
  const [isSeen, setSeen] = useState(false)
  useEffect(() => {
    // Once the element was seen, the observer is disconnected and none follows, so scrolling away
    // doesn't take the answer back.
    if (isSeen || !element.current) return
    const observer = new IntersectionObserver((entries) => setSeen(entries.some((entry) => entry.isIntersecting)), {
      rootMargin: `${earlyPx}px`,
    })
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [element, isSeen])
  return isSeen
}
