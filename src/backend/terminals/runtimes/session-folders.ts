import { join } from 'node:path'
import { socketName } from './socket-folders.ts'

/**
 * The folder ROOT/sessions/ID is private to one Orbiter: `owner` names its data folder, `s` is its socket, `log` holds
 * what it wrote about itself, and `ended` says that it left nothing running. Where the path would be too long for a
 * socket, that lies elsewhere, and `socket` says where.
 */
export const sessionsOf = (runtimeRoot: string) => join(runtimeRoot, 'sessions')
export const isSessionFolderName = (name: string) => /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(name)
export const logFolderName = 'log'
export const stderrFileName = 'stderr'
export const socketPointerName = 'socket'

export const ownSocketOf = (sessionFolder: string) => join(sessionFolder, socketName)
