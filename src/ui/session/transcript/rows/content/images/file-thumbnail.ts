import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** Larger pictures show without their thumbnail. */
const maxThumbnailBytes = 20 * 1024 * 1024

/** A picture on the back end's disk. Null for one that is too large. */
export const fileThumbnailQuery = (app: Pick<BackendClient['app'], 'readFile'>, path: string) =>
  queryOptions({
    queryKey: queryKeys.fileThumbnail(path),
    async queryFn() {
      const { bytes, mimeType, end, totalBytes } = await app.readFile(path, { start: 0, maxBytes: maxThumbnailBytes })
      return end === totalBytes ? new Blob([bytes], { type: mimeType }) : null
    },
    staleTime: Infinity,
    retry: false,
  })
