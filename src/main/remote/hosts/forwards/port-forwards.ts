import { createServer } from 'node:net'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { portForwardCodes } from '#common/remote/port-forward-codes.ts'
import type { PortForward, PortForwardRequest } from '#common/remote/remote-bridge.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { openPortForward } from '#backend/remote/ssh/forward/port-forward.ts'
import { findFreePort } from '#backend/remote/ssh/forward/wait-for-port.ts'

const maxForwards = 20
/** Below it, ports are for the system. */
const firstOwnPort = 1024

/** The way to the host of a window. */
export interface ForwardLink {
  config: ConnectionConfig
  controlPath?: string | undefined
  password?: string | undefined
}

/** A forward that is to be open, with the port of this computer that was so before. */
type WantedForward = PortForwardRequest & Partial<PortForward>

/** Ports of other machines that are open on this one, for each window that shows such a machine. */
export interface PortForwards {
  /** A port that is forwarded already is answered as it is. */
  open(windowKey: number, link: ForwardLink, request: WantedForward): Promise<PortForward>
  close(windowKey: number, request: PortForwardRequest): Promise<void>
  list(windowKey: number): PortForward[]
  /** The window has left its host, or has lost it. Answers what was open until then. */
  closeAll(windowKey: number): Promise<PortForward[]>
}

interface Entry {
  opened: Promise<PortForward>
  /** Once it is open. */
  forward?: PortForward
  /** The forward has ended with its connection. */
  isLost?: boolean
  close?: () => Promise<void>
}

/** The host tries both of its loopback addresses: development servers often listen on one alone. */
const itself = 'localhost'

const keyOf = ({ remoteHost = itself, remotePort }: PortForwardRequest) => `${remoteHost}|${remotePort}`

export function createPortForwards({
  onChanged,
}: {
  onChanged: (windowKey: number, forwards: PortForward[]) => void
}): PortForwards {
  const windows = new Map<number, Map<string, Entry>>()
  const list = (windowKey: number) =>
    [...(windows.get(windowKey)?.values() ?? [])].flatMap(({ forward, isLost }) => (forward && !isLost ? forward : []))

  function forget(windowKey: number, key: string, entry: Entry) {
    const entries = windows.get(windowKey)
    if (entries?.get(key) !== entry) return
    entries.delete(key)
    if (entries.size === 0) windows.delete(windowKey)
    if (entry.forward && !entry.isLost) onChanged(windowKey, list(windowKey))
  }

  async function start(link: ForwardLink, request: WantedForward, onExit: () => void) {
    const localPort = await choosePort(request.localPort ?? request.remotePort)
    const opened = await openPortForward({ remoteHost: itself, ...link, ...request, localPort, onExit })
    return { forward: { ...request, localPort }, close: () => opened.close() }
  }

  async function closeEntry(windowKey: number, key: string) {
    const entry = windows.get(windowKey)?.get(key)
    if (!entry) return
    await entry.opened.catch(() => {})
    forget(windowKey, key, entry)
    await entry.close?.()
  }

  return {
    open(windowKey, link, request) {
      const entries = windows.get(windowKey) ?? new Map<string, Entry>()
      windows.set(windowKey, entries)
      const key = keyOf(request)
      const known = entries.get(key)
      if (known && !known.isLost) return known.opened
      entries.delete(key)
      if (entries.size >= maxForwards) {
        const message = `Only ${maxForwards} ports can be forwarded at once. Stop one that you don't need.`
        return Promise.reject(new CodedError(portForwardCodes.capReached, message))
      }
      const started = start(link, request, () => {
        entry.isLost = true
        onChanged(windowKey, list(windowKey))
      })
      const entry: Entry = {
        opened: started.then(({ forward, close }) => {
          Object.assign(entry, { forward, close })
          onChanged(windowKey, list(windowKey))
          return forward
        }),
      }
      entries.set(key, entry)
      entry.opened.catch(() => forget(windowKey, key, entry))
      return entry.opened
    },
    close: (windowKey, request) => closeEntry(windowKey, keyOf(request)),
    list,
    async closeAll(windowKey) {
      const entries = [...(windows.get(windowKey) ?? [])]
      await Promise.all(entries.map(([key]) => closeEntry(windowKey, key)))
      return entries.flatMap(([, { forward }]) => forward ?? [])
    },
  }
}

/** A free port of this computer, if possible the same number as on the host: people and programs know it. */
async function choosePort(wanted: number): Promise<number> {
  if (wanted >= firstOwnPort && (await isFree(wanted))) return wanted
  return findFreePort().catch((cause: unknown) => {
    throw new CodedError(portForwardCodes.noFreePort, 'This computer has no free port left.', { cause })
  })
}

const isFree = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const server = createServer()
    server.once('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
