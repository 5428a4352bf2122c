import type { MessageBus } from 'dbus-native'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

export interface RemoteObject {
  service: string
  path: string
  interface: string
}

/** The bus over which the programs of a Linux desktop talk. It is connected anew when it restarts. */
export interface SessionBus extends Pick<MessageBus, 'exportInterface' | 'sendSignal'> {
  /** The name by which the bus knows this connection. */
  readonly name: string
  call: (target: RemoteObject, method: string, signature?: string, args?: unknown[]) => Promise<unknown>
  /** The service may come later, go and come back. */
  onSignal: (target: RemoteObject, signal: string, listener: (...args: unknown[]) => void) => Promise<void>
  /** Hears at once, and whenever the service comes or goes. */
  watchService: (service: string, listener: (isThere: boolean) => void) => Promise<void>
  ownName: (name: string) => Promise<void>
  close: () => Promise<void>
}

/** Values of many types by name, each with the signature of its type. */
export type TypedValues = Record<string, [signature: string, value: unknown]>

/** Values in the form that the bus takes: in an object their types would be guessed. */
export const toDictionary = (values: TypedValues) => Object.entries(values)

/** Where the properties of an object are read. */
export const propertiesOf = (target: RemoteObject): RemoteObject => ({
  ...target,
  interface: 'org.freedesktop.DBus.Properties',
})

const connectTimeoutMs = 5_000
const broker: RemoteObject = {
  service: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

/** Null where there is none, as on a server. */
export async function connectSessionBus(logger: ScopedLogger): Promise<SessionBus | null> {
  const { sessionBus } = await import('dbus-native')
  let bus: MessageBus
  try {
    bus = sessionBus({ reconnect: true })
  } catch (err) {
    logger.debug('this desktop has no session bus', { err })
    return null
  }
  const { connection } = bus
  connection.on('error', (err) => logger.warn('the session bus failed', { err }))
  connection.on('handlerError', (err) => logger.error('a message of the session bus could not be handled', { err }))
  const isConnected = await new Promise<boolean>((resolve) => {
    connection.on('connect', () => resolve(true))
    connection.on('reconnecting', () => resolve(false))
    setTimeout(resolve, connectTimeoutMs, false).unref()
  })
  if (!isConnected) {
    logger.warn('the session bus does not answer')
    connection.end()
    return null
  }

  const call: SessionBus['call'] = async (target, method, signature, args) =>
    bus.invoke({
      destination: target.service,
      path: target.path,
      interface: target.interface,
      member: method,
      ...(signature && { signature, body: args ?? [] }),
    })
  const listen = async (target: RemoteObject, signal: string, listener: (...args: unknown[]) => void, filter = '') => {
    bus.signals.on(bus.mangle(target.path, target.interface, signal), (args: unknown[] = []) => listener(...args))
    const source = `sender='${target.service}',path='${target.path}',interface='${target.interface}'`
    await bus.addMatch(`type='signal',${source},member='${signal}'${filter}`)
  }
  const hasOwner = async (service: string) => (await call(broker, 'NameHasOwner', 's', [service])) === true

  return {
    get name() {
      return bus.name ?? ''
    },
    exportInterface: bus.exportInterface.bind(bus),
    sendSignal: bus.sendSignal.bind(bus),
    call,
    onSignal: (target, signal, listener) => listen(target, signal, listener),
    async watchService(service, listener) {
      const onOwner = (name: unknown, _oldOwner: unknown, newOwner: unknown) => {
        if (name === service) listener(newOwner !== '')
      }
      await listen(broker, 'NameOwnerChanged', onOwner, `,arg0='${service}'`)
      listener(await hasOwner(service))
      bus.on('reconnected', () => void hasOwner(service).then(listener, () => {}))
    },
    async ownName(name) {
      await bus.requestName(name, 0)
    },
    close: () => bus.close(),
  }
}
