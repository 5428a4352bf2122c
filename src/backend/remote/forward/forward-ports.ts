import type { Server } from 'node:net'
import { recordOf } from '#common/json/read.ts'
import { isPort } from '#common/remote/connection-config.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/**
 * Chooses the local ports of forwards. A page keeps its drafts and its sign-in by the address that it came from, so
 * each forward gets the same port in every run, and no port ever serves another machine's pages.
 */
export interface ForwardPorts {
  read(): Readonly<Record<string, number>>
  write(ports: Readonly<Record<string, number>>): void
}

const portsKey = 'remote.forwardPorts'
/** The key of this machine's own pages in a browser, which stands among the keys of other machines. */
export const ownPagesKey = 'own-pages'

export const storedForwardPorts = (db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>): ForwardPorts => ({
  read: () => Object.fromEntries(Object.entries(recordOf(db.getSettingParsed(portsKey)) ?? {}).filter(isKnownPort)),
  write: (ports) => db.setSetting(portsKey, JSON.stringify(ports)),
})

const isKnownPort = (entry: [string, unknown]): entry is [string, number] => isPort(entry[1])

const maxAttempts = 20

export async function listenForForward(
  server: Server,
  key: string,
  ports: ForwardPorts,
  host = '127.0.0.1',
): Promise<number> {
  const known = ports.read()
  // While another program has the first port. It stays the machine's own: what its pages could not send waits there.
  const spareKey = `${key}|spare`
  const ownKeys = [key, spareKey]
  const others = new Set(Object.entries(known).flatMap(([other, port]) => (ownKeys.includes(other) ? [] : [port])))
  let lastFailure: NodeJS.ErrnoException | undefined
  const tryPort = (port: number) =>
    listen(server, port, host).catch((err: NodeJS.ErrnoException) => {
      lastFailure = err
      return undefined
    })

  for (const each of ownKeys) {
    const own = Object.hasOwn(known, each) ? await tryPort(known[each]!) : undefined
    if (own !== undefined) return own
  }
  for (let attempt = 0; attempt < maxAttempts; attempt++) {
    const port = await tryPort(0)
    if (port === undefined) break
    if (!others.has(port)) {
      ports.write({ ...ports.read(), [Object.hasOwn(known, key) ? spareKey : key]: port })
      return port
    }
    await new Promise((resolve) => server.close(resolve))
  }
  const message = 'No local port could be taken for the connection'
  throw lastFailure
    ? new Error(`${message} (last error: ${lastFailure.code ?? 'unknown'}: ${lastFailure.message})`, {
        cause: lastFailure,
      })
    : new Error(message)
}

function listen(server: Server, port: number, host: string): Promise<number> {
  return new Promise((resolve, reject) => {
    const settle = () => {
      server.off('error', fail)
      server.off('listening', succeed)
    }
    const fail = (err: Error) => {
      settle()
      reject(err)
    }
    const succeed = () => {
      settle()
      const address = server.address()
      if (address && typeof address === 'object') resolve(address.port)
      else reject(new Error('The listener has no port'))
    }
    server.on('error', fail).on('listening', succeed)
    server.listen(port, host)
  })
}
