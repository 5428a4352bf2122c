import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { findOpenFiles } from './open-files.ts'

/** `live`: something still writes to the file. `unknown`: nobody can tell. */
export type OutputLiveness = 'live' | 'done' | 'unknown'

/** Tells by its output file whether a background task goes on. */
export interface OutputChecker {
  check(path: string): Promise<OutputLiveness>
  /** Looks at many files at the cost of one. */
  checkMany?(paths: readonly string[]): Promise<ReadonlyMap<string, OutputLiveness>>
}

/** Looks whether any process holds the file open, as a task does with its output file while it works. */
export function createOpenFileChecker(
  logger: ScopedLogger,
  findOpen: typeof findOpenFiles = findOpenFiles,
): OutputChecker {
  async function checkMany(paths: readonly string[]) {
    const open = await findOpen(paths)
    if (!open) logger.debug('the open files of some processes cannot be read')
    const livenessOf = (path: string): OutputLiveness => (open?.has(path) ? 'live' : open ? 'done' : 'unknown')
    return new Map(paths.map((path) => [path, livenessOf(path)]))
  }
  return { checkMany, check: async (path) => (await checkMany([path])).get(path)! }
}
