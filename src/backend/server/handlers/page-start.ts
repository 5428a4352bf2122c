/*
 * Gives a page its role, the home directory and facts about files, and takes in its errors and
 * usage events. What it asks about files has to fit a schema, while an error report is read
 * leniently, so that a malformed one still leaves a line in the log.
 */
import { z } from 'zod'
import { homedir } from 'node:os'
import { recordOf, textOf } from '#common/json/read.ts'
import { cleanUsageData, isUsageEventName } from '#contract/usage-events.ts'
import { statPaths } from '../files/path-facts.ts'
import { readFileWindow } from '../files/file-window.ts'
import { listDirectory } from '../files/list-directory.ts'
import { currentRequestContext } from '../request-context.ts'
import type { BackendServices } from '../services.ts'
import { checked, optionalText } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

const maxPageTextLength = 20_000
/**
 * A longer list is refused whole, unlike the texts of an error report, which are cut to their
 * limit.
 */
const maxStattedPaths = 1_000
const fileRange = z.object({ start: z.int().min(0), maxBytes: z.int().min(0) })

/** Requests that every page sends from its start on. */
export const createPageStartHandlers = ({
  logger,
  telemetry,
  fileLocator,
}: Pick<BackendServices, 'logger' | 'telemetry' | 'fileLocator'>) => {
  const pageLogger = logger.child('page')
  return {
    getConnectionRole: () => currentRequestContext().role,
    getHomeDirectory: () => homedir(),
    listDirectory: checked([optionalText], listDirectory),
    readFile: checked([z.string(), fileRange], readFileWindow),
    readFileForPreview: checked([z.string(), fileRange], readFileWindow),
    statPaths: checked([z.array(z.string()).max(maxStattedPaths), optionalText], (paths, baseDir) =>
      statPaths(paths, baseDir ?? homedir(), fileLocator.isInRegisteredRoot),
    ),
    recordRendererError(payload) {
      // Without a usable record all five fields are undefined, and the line is still logged as 'a
      // page failed'.
      const { level, message, stack, url, source } = recordOf(payload) ?? {}
      const read = (text: unknown) => textOf(text)?.slice(0, maxPageTextLength)
      // Any level but 'warn', a missing one included, becomes an error, so the page's text never
      // picks the logger's method.
      pageLogger[level === 'warn' ? 'warn' : 'error'](read(message) ?? 'a page failed', {
        source: read(source),
        url: read(url),
        stack: read(stack),
      })
    },
    track(event, data) {
      // An unknown event name is dropped without an answer, and so is every event when there is no
      // telemetry.
      if (isUsageEventName(event)) telemetry?.track(event, cleanUsageData(data))
    },
  } satisfies HandlerSet<'app'>
}
