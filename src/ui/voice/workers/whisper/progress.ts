/*
 * Keeps the latest loaded and total bytes of each file, and turns every library event into a
 * combined percentage. A message is posted when the percentage or the phase changes, and `finish`
 * closes the report with 100.
 */
import type { WhisperProgress } from '../messages.ts'

/** A progress event of the model library. */
export interface LoadEvent {
  status: string
  file?: string
  loaded?: number
  total?: number
}

const phases = ['initiate', 'download', 'progress', 'done'] as const

/**
 * Combines the progress of all files into one whole number that never falls. `finish` answers how many bytes were
 * loaded.
 */
export function reportModelProgress(expectedTotal: number, post: (progress: WhisperProgress) => void) {
  const files = new Map<string, { loaded: number; total: number }>()
  let percent = 0
  let lastPosted = -1
  let isInitializing = false
  const sumOf = (field: 'loaded' | 'total') => [...files.values()].reduce((sum, file) => sum + file[field], 0)

  return {
    note({ status, file, loaded, total }: LoadEvent): void {
      if (file && total && total > 0) {
        const before = files.get(file)?.loaded ?? 0
        // A late event with a smaller count can't lower a file's bytes, and a `done` event without
        // a count means the whole file.
        files.set(file, { loaded: Math.max(before, loaded ?? (status === 'done' ? total : before)), total })
      }
      const [allLoaded, allTotal] = [sumOf('loaded'), sumOf('total')]
      // Totals become known file by file. With 100 expected and 30 of 50 loaded so far, this gives
      // 30 percent, not 60.
      const base = Math.max(expectedTotal, allTotal)
      percent = Math.min(99, Math.max(percent, base > 0 ? Math.round((allLoaded / base) * 100) : 0))
      const sums = { loaded: allLoaded, ...(allTotal > 0 && { total: allTotal }) }

      // Small files are often whole before a large one is announced, so the percentage must be
      // high as well.
      const isWhole = files.size > 0 && [...files.values()].every((each) => each.loaded >= each.total)
      if (!isInitializing && percent >= 97 && isWhole) {
        isInitializing = true
        lastPosted = 99
        post({ phase: 'initializing', ...sums, percent: 99 })
      } else if (percent !== lastPosted) {
        lastPosted = percent
        post({ phase: phases.find((phase) => phase === status) ?? 'progress', ...(file && { file }), ...sums, percent })
      }
    },
    finish(): number {
      const loaded = sumOf('loaded')
      post({ phase: 'done', loaded, total: loaded, percent: 100 })
      return loaded
    },
  }
}
