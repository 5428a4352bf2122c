import type { SyncProgressEvent } from '#common/git/branch-sync.ts'

/** What became of one conflicting file. */
export interface ResolvedFile {
  file: string
  state: 'resolving' | 'resolved' | 'skipped' | 'incomplete'
  method?: string
  /** 0 to 100. */
  confidence?: number
}

/** A place where an update ran into conflicts. */
export interface TimelineStop {
  /** The commit that a rebase was replaying. */
  commit?: { sha: string; message?: string }
  files: ResolvedFile[]
  /** The update went on, and no file was left to decide. */
  settled?: true
}

export function buildResolutionTimeline(events: readonly SyncProgressEvent[]): TimelineStop[] {
  const stops: TimelineStop[] = []
  for (const event of events) {
    switch (event.type) {
      case 'conflict-stop':
        stops.push({ ...(event.commit && { commit: event.commit }), files: [] })
        break
      case 'resolution-start': {
        if (stops.length === 0) stops.push({ files: [] })
        stops.at(-1)!.files.push({ file: event.file, state: 'resolving' })
        break
      }
      case 'resolution-complete': {
        const resolved = stops.at(-1)?.files.find(({ file }) => file === event.file)
        if (!resolved) break
        const isSkipped = event.method === 'skipped'
        resolved.state = isSkipped ? 'skipped' : 'resolved'
        resolved.method = event.method
        if (!isSkipped) resolved.confidence = event.confidence
        break
      }
      case 'operation-complete':
        for (const stop of stops) {
          if (stop.files.length === 0) stop.settled = true
          for (const file of stop.files) if (file.state === 'resolving') file.state = 'incomplete'
        }
    }
  }
  return stops
}
