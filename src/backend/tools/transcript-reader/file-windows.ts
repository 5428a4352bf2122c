import type { TranscriptFileIdentity, TranscriptFileWindow } from '#common/transcript-search/records.ts'
import type { TranscriptSearch } from '#backend/storage/search/transcript-search.ts'
import { mintFileWindowCursor, type WindowPlace } from './cursors.ts'
import type { CursorMinters, DetailLevel, ProjectedMessage } from './transcript-pages.ts'

export interface LoadedWindow {
  place: WindowPlace
  window: TranscriptFileWindow
  projections: Map<DetailLevel, ProjectedMessage[]>
}

export type LoadFileWindow = (
  sessionId: string,
  place: WindowPlace,
  options?: {
    /** Reads the file again, even when it is in the cache. */
    fresh?: boolean
    /** The file as the caller knows it. When it is another one by now, the window is read anew. */
    identity?: TranscriptFileIdentity
  },
) => Promise<LoadedWindow>

/** Caches parts of the files in which agent programs keep their conversations, so that each part is read once. */
export function createFileWindowCache(
  search: Pick<TranscriptSearch, 'readFileWindow' | 'probeFileWindow'>,
): LoadFileWindow {
  const entries = new Map<string, LoadedWindow>()

  return async (sessionId, place, { fresh = false, identity } = {}) => {
    const { fileId, offset, direction } = place
    const key = [sessionId, fileId, offset, direction].join()
    const known = fresh ? undefined : entries.get(key)
    const isCurrent = known && (!identity || holds(known.window, await search.probeFileWindow(sessionId, place)))
    if (isCurrent) return known
    entries.delete(key)
    const loaded = { place, window: await search.readFileWindow(sessionId, place), projections: new Map() }
    entries.set(key, loaded)
    return loaded
  }
}

/** Whether a cached window is still right. A file that has only grown still has the same content at the same place. */
const holds = ({ identity }: TranscriptFileWindow, now: TranscriptFileIdentity) =>
  now.size >= identity.size && now.headHash === identity.headHash

/** Makes the cursors of the pages in a window. They lead on within the window, and behind its edges to the next one. */
export function fileWindowCursorMinters(
  sessionId: string,
  { place, window }: LoadedWindow,
  messages: readonly ProjectedMessage[],
): Required<CursorMinters> {
  const { history, identity, earlier, later } = window
  const within = { sessionId, window: place, identity, epoch: history.epoch }
  const step = (next: WindowPlace) => mintFileWindowCursor({ sessionId, window: next, identity, step: true })
  return {
    older(index) {
      if (index > 0) return mintFileWindowCursor({ ...within, before: messages[index]!.seq })
      return earlier && step({ fileId: earlier.fileId, offset: earlier.beforeOffset, direction: 'before' })
    },
    newer(index) {
      if (index < messages.length - 1) return mintFileWindowCursor({ ...within, after: messages[index]!.seq })
      return later && step({ fileId: later.fileId, offset: later.afterOffset, direction: 'after' })
    },
  }
}
