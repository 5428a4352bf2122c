import { queryOptions, useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { FileWindow } from '#contract/requests/file-bytes.ts'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { FileReader } from '../read-file-in-chunks.ts'
import { fileVersionOf, nextDiskState, type DiskFileState } from './disk-state.ts'
import { watchFilesOf } from './file-watch.ts'
import { viewerFormatOf } from './viewer-format.ts'

/** What of a long text is shown at once. */
const firstBytes = 1024 * 1024
const windowBytes = 4 * 1024 * 1024
/** The editor and the search hold all of a text, and a picture's bytes grow when it is drawn. */
const maxShownBytes = 64 * 1024 * 1024
/** An agent that writes a file again and again is waited for. */
const maxTries = 5

export interface FileReading {
  /** Absent for a file that is too large to show. */
  state?: DiskFileState
  totalBytes: number
  /** The person asked for the rest, so the next version is read whole too. */
  wantsRest: boolean
}

type AppReader = FileReader['app']

/** Reads on where the last answer ended, unless the file has changed since. */
async function readFile(app: AppReader, path: string, previous: FileReading | undefined): Promise<FileReading> {
  const wantsRest = previous?.wantsRest ?? false
  const readsAll = wantsRest || viewerFormatOf(path) !== null
  for (let tries = 1; ; tries++) {
    const facts = await app.readFile(path, { start: 0, maxBytes: 0 })
    const { totalBytes } = facts
    if (totalBytes > maxShownBytes) return { totalBytes, wantsRest }
    const fileVersion = fileVersionOf(facts)
    const windows: FileWindow[] = previous?.state?.fileVersion === fileVersion ? [...previous.state.ranges] : []
    const isDone = () => windows.length > 0 && ((windows.at(-1)?.end ?? 0) >= totalBytes || !readsAll)
    let isSame = true
    while (isSame && !isDone()) {
      const start = windows.at(-1)?.end ?? 0
      const window = await app.readFile(path, { start, maxBytes: windows.length === 0 ? firstBytes : windowBytes })
      isSame = fileVersionOf(window) === fileVersion && window.start === start
      isSame &&= window.end > start || totalBytes === start
      if (isSame) windows.push(window)
    }
    if (isSame) {
      const state = nextDiskState(previous?.state, windows)
      if (previous && state === previous.state) return previous
      return { ...(state && { state }), totalBytes, wantsRest }
    }
    if (tries === maxTries) throw new Error('File changed while being read')
  }
}

const readingKey = (path: string): CacheKey => queryKeys.fileView(path, 'contents')

export const fileReadingQuery = (
  { app }: { app: AppReader & Partial<BackendClient['app']> },
  queryClient: QueryClient,
  path: string,
) =>
  queryOptions({
    queryKey: readingKey(path),
    queryFn: ({ signal }) =>
      readFile(withAbortSignal(app, { signal }), path, queryClient.getQueryData<FileReading>(readingKey(path))),
    // Bytes are not compared one by one.
    structuralSharing: false,
    staleTime: 0,
    // It holds the whole file.
    gcTime: 30_000,
  })

/** Follows a file of the back end's disk, under its real path. */
export function useFileReading(path: string | undefined, enabled: boolean) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const query = useQuery({
    ...fileReadingQuery(client, queryClient, path ?? ''),
    enabled: enabled && path !== undefined,
  })
  const loadRest = () => {
    if (path === undefined) return
    queryClient.setQueryData<FileReading>(readingKey(path), (reading) => reading && { ...reading, wantsRest: true })
    void query.refetch()
  }
  return { ...query, loadRest }
}

/** A read that is under way may have begun before the last change that nobody announced, so another follows it. */
export async function readAgainOnceWatched(queryClient: QueryClient, path: string): Promise<void> {
  const queryKey = queryKeys.fileViewOf(path)
  const readAgain = () => queryClient.invalidateQueries({ queryKey }, { cancelRefetch: false })
  const isUnderWay = queryClient.isFetching({ queryKey }) > 0
  await readAgain()
  if (isUnderWay) await readAgain()
}

/** The back end says when one of these files changes, for as long as they are shown. */
export function useFileWatch(paths: readonly (string | undefined)[]): void {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const text = paths.filter((path) => path !== undefined).join('\0')
  useEffect(() => {
    if (text === '') return
    const releases = text
      .split('\0')
      .map((path) => watchFilesOf(client).acquire(path, () => void readAgainOnceWatched(queryClient, path)))
    return () => releases.forEach((release) => release())
  }, [client, queryClient, text])
}
