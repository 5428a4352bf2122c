import { chmodSync, existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import type { Server } from 'node:net'
import { dirname } from 'node:path'
import { isPrivateFolder } from '#backend/terminals/runtimes/files.ts'

/** Completes when the endpoint takes connections. */
export async function listenAt(server: Server, endpoint: string): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(endpoint, () => {
      server.off('error', reject)
      resolve()
    })
  })
  if (process.platform !== 'win32') chmodSync(endpoint, 0o600)
}

/** Cleaners of temporary folders also take sockets that are in use, and no back end would find the program again. */
export async function restoreEndpoint(server: Server, endpoint: string): Promise<void> {
  if (process.platform === 'win32' || !server.listening || existsSync(endpoint)) return
  const folder = dirname(endpoint)
  if (!existsSync(folder)) {
    for (const path of [dirname(folder), folder]) {
      await mkdir(path, { recursive: true, mode: 0o700 })
      // Whoever else made it could put a socket of their own in this one's place.
      if (!(await isPrivateFolder(path))) throw new Error(`The folder of the endpoint belongs to others: ${path}`)
    }
  }
  server.close()
  await listenAt(server, endpoint)
}
