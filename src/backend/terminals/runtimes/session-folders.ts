import { join } from 'node:path'
import { socketName } from './socket-folders.ts'

/**
 * ROOT/sessions/ID, private to one Orbiter: `owner` names its data folder, `s` is its socket, `log` holds what it wrote
 * about itself, `ended` says that it left nothing running. A socket that would lie too deep lies elsewhere, and `socket`
 * says where.
 */
export const sessionsOf = (runtimeRoot: string) => join(runtimeRoot, 'sessions')
export const isSessionFolderName = (name: string) => /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(name)
export const logFolderName = 'log'
export const stderrFileName = 'stderr'
export const socketPointerName = 'socket'

export const ownSocketOf = (sessionFolder: string) => join(sessionFolder, socketName)
