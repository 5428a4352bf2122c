/*
 * Joins locating, reading and watching a file into the one document that a viewer shows. The given
 * path is located first; the real path from that answer then feeds the read and the watch, so
 * neither has a path to work on before. What they return is folded into a phase, the text or
 * bytes, and the actions to retry or load more.
 */
import { useMemo } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import type { FileDocument } from '../file-document.ts'
import type { DiskFileState } from './disk-state.ts'
import { useFileReading, useFileWatch } from './file-reading.ts'
import { useLocateFile } from './use-locate-file.ts'
import { viewerFormatOf } from './viewer-format.ts'

const nothing = () => {}

export interface DiskFile {
  document: FileDocument
  disk?: DiskFileState
}

/** A file of the back end's disk as it is now, and stays while it changes. */
export function useFileDocument(path: string): DiskFile {
  const { location, error: locationError, retry: locateAgain } = useLocateFile(path)
  const realPath = location?.path
  const isFile = location?.kind === 'file'
  const reading = useFileReading(realPath, isFile)
  useFileWatch([realPath])
  const { data, error: readError, isFetching, loadRest, refetch } = reading

  return useMemo(() => {
    // Absent while `data` is there when the file is too large: one of 100 MiB has its `totalBytes`
    // but no text.
    const state = data?.state
    const decoded = state?.decoded
    const deleted = location !== undefined && !location.exists
    // A failed read counts only while there is no data, so a failed refresh leaves the earlier
    // contents on show. A failure to locate always counts.
    const error = locationError ?? (isFile && !data ? readError : null)
    // Anything but a file is ready once located, as its contents are never read.
    const isReady = location !== undefined && (!isFile || data !== undefined)
    const document: FileDocument = {
      phase: error ? 'unreadable' : isReady ? 'ready' : 'locating',
      ...(location && { location }),
      format: viewerFormatOf(path),
      text: decoded?.kind === 'text' ? decoded.text : null,
      binary: decoded?.kind === 'binary',
      completeRanges: state?.complete ? state.ranges.map(({ bytes }) => bytes) : null,
      deleted,
      partial: state !== undefined && !state.complete,
      totalBytes: data?.totalBytes ?? 0,
      loadedBytes: state?.ranges.at(-1)?.end ?? 0,
      loadingRest: isFetching && data?.wantsRest === true && state?.complete === false,
      loadRest: state && !state.complete ? loadRest : nothing,
      ...(error && { errorMessage: errorMessage(error) }),
      retry: locationError ? locateAgain : () => void refetch(),
      ...(data && !state && isFile && { tooLargeBytes: data.totalBytes }),
    }
    return { document, ...(state && { disk: state }) }
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the functions act on the same query
  }, [path, location, locationError, isFile, data, readError, isFetching])
}
