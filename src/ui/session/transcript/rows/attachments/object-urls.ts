/*
 * Keeps a table of object URLs in step with the given attachments. One effect revokes and creates
 * URLs and publishes a new map only after a change; another releases the rest on unmount.
 */
import { useEffect, useRef, useState } from 'react'

interface HeldFile {
  id: string
  mimeType: string
  blob?: Blob | undefined
}

const noUrls: ReadonlyMap<string, string> = new Map()

/**
 * Object URLs for the pictures whose bytes the page has, by attachment id. They are valid while the component is
 * mounted.
 */
export function useAttachmentObjectUrls(attachments: readonly HeldFile[]): ReadonlyMap<string, string> {
  const [urls, setUrls] = useState(noUrls)
  const held = useRef(new Map<string, { blob: Blob; url: string }>())

  useEffect(() => {
    const table = held.current
    const pictures = new Map(
      attachments.flatMap(({ id, mimeType, blob }) => (blob && mimeType.startsWith('image/') ? [[id, blob]] : [])),
    )
    let hasChanged = false
    for (const [id, { blob, url }] of table) {
      // Compares the Blob itself, so a removed picture and one with new bytes under the same id
      // both lose their URL.
      if (pictures.get(id) === blob) continue
      URL.revokeObjectURL(url)
      table.delete(id)
      hasChanged = true
    }
    for (const [id, blob] of pictures) {
      if (table.has(id)) continue
      table.set(id, { blob, url: URL.createObjectURL(blob) })
      hasChanged = true
    }
    // Publishing without a change would render again, endlessly if the caller builds its array
    // during render.
    if (hasChanged) setUrls(new Map([...table].map(([id, { url }]) => [id, url])))
  }, [attachments])

  useEffect(() => {
    const table = held.current
    return () => {
      for (const { url } of table.values()) URL.revokeObjectURL(url)
      // React's Strict Mode runs effects again with the same ref; an uncleared table would keep
      // revoked URLs.
      table.clear()
    }
  }, [])
  return urls
}
