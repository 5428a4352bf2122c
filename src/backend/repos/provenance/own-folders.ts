import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'

/** Where chats of the docked assistant work. */
export const panelWorkspaceOf = (dataDir: string): string => join(dataDir, 'ask-orvane')

/**
 * Tells the folders in which agents work without a place of the catalog: those that Orvane has made for them, and the person's
 * home, whose settings are those that agent programs read everywhere. What lies in such a folder is not meant.
 */
export const createOwnFolderTest =
  ({ db, dataDir }: { db: Pick<AppDatabase, 'findTaskFolderPaths' | 'listTaskFolderPaths'>; dataDir: string }) =>
  (folder: string): boolean => {
    const path = resolve(folder)
    const key = locationKey(path)
    // Each agent that starts and each prompt asks, and there may be tens of thousands of tasks.
    const hasPlainEnd = /^[\x20-\x7e]+$/.test(path.slice(-36))
    const ofTasks = hasPlainEnd ? db.findTaskFolderPaths(path) : db.listTaskFolderPaths()
    return [homedir(), panelWorkspaceOf(dataDir), ...ofTasks].some((own) => locationKey(resolve(own)) === key)
  }
