import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** Larger pictures get no thumbnail. */
const maxThumbnailBytes = 20 * 1024 * 1024

/** The bytes of a picture on the back end's disk; null when it is too large. */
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
