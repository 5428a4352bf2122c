import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { acquireBackendDatabaseLock, BackendDatabaseOwnedError } from '#backend/storage/app-database.ts'
import { ServerOptionsError, readServerOptions } from './options.ts'
import { pagesFolder } from './page-files.ts'
import { startPagesServer } from './pages-server.ts'

/** The back end without a window: serves the pages until it is told to stop or nobody has used it for long enough. */
async function serve(): Promise<void> {
  const { port, dataDir, idleShutdownMs } = readServerOptions(process.argv.slice(2))
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  const lock = acquireBackendDatabaseLock(join(dataDir, 'orvane.db'))

  let lastUse = Date.now()
  const server = await startPagesServer({ folder: pagesFolder, port, onRequest: () => (lastUse = Date.now()) })
  console.log(`Orvane is running. Open this address in a browser; it works once:\n${server.signInAddress}`)

  const stop = async () => {
    await server.close()
    lock.release()
    process.exit()
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => void stop())
  if (idleShutdownMs) {
    setInterval(() => {
      if (Date.now() - lastUse < idleShutdownMs) return
      console.log('Nobody has used Orvane for a while, so it stops.')
      void stop()
    }, 1000)
  }
}

await serve().catch((err: unknown) => {
  if (!(err instanceof ServerOptionsError || err instanceof BackendDatabaseOwnedError || isPortInUse(err))) throw err
  console.error(isPortInUse(err) ? 'That port is in use. Name another one with --port.' : (err as Error).message)
  process.exit(1)
})

function isPortInUse(err: unknown): boolean {
  return (err as NodeJS.ErrnoException).code === 'EADDRINUSE'
}
