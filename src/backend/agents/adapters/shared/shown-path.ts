import { isAbsolute, relative } from 'node:path'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'

/** A file as a tool call's title names it: from the folder that the agent works in, unless it lies elsewhere. */
export const shownPath = (path: string, cwd: string | undefined): string =>
  (cwd && isAbsolute(path) && holdsPath(cwd, path) && relative(cwd, path)) || path
