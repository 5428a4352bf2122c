import { CodedError } from '#common/server/coded-error.ts'
import { requestMethods, type RequestHandlers } from '#contract/requests/calls.ts'
import type { BackendServices } from '../services.ts'
import { handlerSets, incompleteGroups } from './handler-sets.ts'

type AnyHandler = (...args: unknown[]) => unknown

/** One handler object per group of the contract, over these services. Throws when a group is not what it should be. */
export function buildApiHandlers(services: BackendServices): RequestHandlers {
  const groups = new Map<string, Map<string, AnyHandler>>()
  for (const [group, factories] of Object.entries(handlerSets)) {
    const handlers = new Map<string, AnyHandler>()
    for (const [method, handler] of factories.flatMap((create) => Object.entries(create(services)))) {
      if (handlers.has(method)) throw new Error(`Two handler sets offer ${group}.${method}`)
      handlers.set(method, handler as AnyHandler)
    }
    groups.set(group, handlers)
  }

  const bound: Record<string, Record<string, AnyHandler>> = {}
  for (const { group, method, name } of requestMethods) {
    const handler = groups.get(group)?.get(method)
    if (!handler && !incompleteGroups.has(group)) throw new Error(`Nothing handles ${name}`)
    ;(bound[group] ??= {})[method] = handler ?? refuse(name)
  }
  return bound as unknown as RequestHandlers
}

function refuse(name: string): AnyHandler {
  return () => {
    throw new CodedError('method_not_found', `This server does not offer ${name}.`, { kind: 'not-found' })
  }
}
