import type { BackendEventEmitter, BusEventName, BusPayloads } from './backend-events.ts'

/** Listens to several events of the bus at once. Answers a function that ends all of these subscriptions. */
export function listen(
  events: BackendEventEmitter,
  listeners: { [Name in BusEventName]?: (payload: BusPayloads[Name]) => unknown },
): () => void {
  const entries = Object.entries(listeners) as [BusEventName, (payload: unknown) => unknown][]
  for (const [name, listener] of entries) events.on(name, listener)
  return () => entries.forEach(([name, listener]) => events.off(name, listener))
}
