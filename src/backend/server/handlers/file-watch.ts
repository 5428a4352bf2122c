import { isAbsolute } from 'node:path'
import { z } from 'zod'
import type { BackendServices } from '../services.ts'
import { checked, id, optional } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/** The most paths that one page may watch, which is more than any page shows. A longer list is refused. */
const maxPathsPerLease = 1000
const absolutePaths = z.array(id.refine(isAbsolute, 'It is not an absolute path')).max(maxPathsPerLease)

export const createFileWatchHandlers = ({ fileWatch }: Pick<BackendServices, 'fileWatch'>) =>
  ({
    setFileWatch: checked([id, absolutePaths, optional(absolutePaths)], (leaseId, paths, previewPaths) =>
      fileWatch.setFileWatch(leaseId, paths, previewPaths),
    ),
  }) satisfies HandlerSet<'app'>
