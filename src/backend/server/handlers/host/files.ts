/*
 * Finds, lists, searches and creates files and folders for a page. Listing and searching are bound
 * to registered roots: both call requireRoot before they touch the disk, and listing also checks
 * that the folder lies within the root. Opening a root starts reading its files ahead, so that a
 * later search through the same folderFiles can profit from it.
 */
import { readFileSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import { z } from 'zod'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { fileRefusal } from '#backend/foundation/files/outside-files.ts'
import { parseWslDriveMounts, windowsPathToWsl } from '#backend/foundation/files/wsl-paths.ts'
import { searchFolderFiles } from '#backend/foundation/utilities/folder-files.ts'
import { createDirectory } from '#backend/server/files/create-directory.ts'
import { listDirectory } from '#backend/server/files/list-directory.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * The upper limit of hits that one search hands back.
 */
const maxSearchHits = 100

/** Requests for finding files and folders of this machine. */
export const createFileHandlers = ({
  fileLocator,
  folderFiles,
  artifactPreview,
  logger,
}: Pick<BackendServices, 'fileLocator' | 'folderFiles' | 'artifactPreview' | 'logger'>) => {
  // Throws instead of returning a boolean, so a handler that calls it first cannot go on with an
  // unregistered root.
  function requireRoot(rootPath: string): void {
    if (!fileLocator.isRegisteredRoot(rootPath)) throw fileRefusal('File root is not registered')
  }

  return {
    createDirectory: checked([id, id.or(z.literal(''))], createDirectory),
    locateFile: checked([id, optionalText], fileLocator.locateFile),
    locateFileForPreview: checked([id], (path) => fileLocator.locateFile(path)),
    openHtmlPreview: checked([z.string()], artifactPreview.openHtmlFile),
    resolveDesktopPath: checked([id], (path) => {
      const distro = process.env.WSL_DISTRO_NAME
      // Under WSL a Windows path such as C:\work is not absolute to Node, so it comes here to be
      // translated. The mounts are read anew each time, because they tell where the drives are at
      // this moment.
      if (distro && !isAbsolute(path)) {
        return windowsPathToWsl(path, { drives: parseWslDriveMounts(readFileSync('/proc/mounts', 'utf8')), distro })
      }
      // On any other machine the same path would be another file.
      return currentRequestContext().sessionId === null && isAbsolute(path) ? path : null
    }),
    listRootDir: checked([id, optionalText], (rootPath, relPath) => {
      requireRoot(rootPath)
      // resolve lets ".." climb and lets an absolute relPath replace the root: "/r" with "../x"
      // gives "/x". The folder must therefore be checked after it is resolved, not before.
      const folder = resolve(rootPath, relPath ?? '')
      if (!holdsPath(rootPath, folder)) throw fileRefusal(`${relPath} lies outside the file root`)
      // Not awaited, so the listing does not wait for it. The catch is needed because a rejection
      // that nobody handles could end the process.
      if (!relPath) {
        // Who opens a root is about to search it.
        folderFiles
          .files(rootPath, { fresh: true })
          .catch((err: unknown) => logger.child('files').debug('the files of a root were not read ahead', { err }))
      }
      return listDirectory(folder)
    }),
    searchRootFiles: checked([id, optionalText], async (rootPath, query = '') => {
      requireRoot(rootPath)
      // Lowers the case of the query and trims it, so " CART " searches for "cart". Without a
      // query the search gets an empty text.
      return searchFolderFiles(await folderFiles.files(rootPath), query.trim().toLowerCase(), maxSearchHits)
    }),
  } satisfies HandlerSet<'app'>
}
