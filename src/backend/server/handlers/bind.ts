import {
  argumentNames,
  requestMethods,
  type RequestGroupName,
  type RequestHandlers,
  type RequestMethod,
} from '#contract/requests/calls.ts'
import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import { reportApiError } from '../reports/call-reports.ts'
import type { BackendServices } from '../services.ts'
import { applyArgumentSchemas } from './checked.ts'
import { handlerSets, type HandlerSet } from './handler-sets.ts'
import { chainResultHooks, type ResultHooks } from './result-hooks.ts'

type AnyHandler = (...args: unknown[]) => unknown

const requestEntries = new Map<string, RequestMethod['entry']>(requestMethods.map(({ name, entry }) => [name, entry]))

/** Functions that change the answers of single methods before they are sent. */
export type GroupResultHooks = Partial<Record<RequestGroupName, ResultHooks>>

export type HandlerSets = {
  readonly [Group in RequestGroupName]: readonly ((services: BackendServices) => HandlerSet<Group>)[]
}

/** Makes a handler object for every group of the contract. Throws unless each request has exactly one handler. */
export function buildApiHandlers(services: BackendServices, sets: HandlerSets = handlerSets): RequestHandlers {
  const found = new Map<string, AnyHandler>()
  for (const [group, factories] of Object.entries(sets)) {
    // Terminals answer many times a second, with nothing that a hook would change.
    const hooks = group === 'terminal' ? undefined : services.egress.results[group as RequestGroupName]
    const hooked = factories.map((create) => chainResultHooks(checkArguments(group, create(services)), hooks))
    for (const [method, handler] of hooked.flatMap((set) => Object.entries(set))) {
      const name = `${group}.${method}`
      if (found.has(name)) throw new Error(`Two handler sets offer ${name}`)
      found.set(name, handler)
    }
  }

  const bound: Record<string, Record<string, AnyHandler>> = {}
  for (const method of requestMethods) {
    const handler = found.get(method.name)
    if (!handler) throw new Error(`Nothing handles ${method.name}`)
    found.delete(method.name)
    const group = (bound[method.group] ??= {})
    group[method.method] = reportFailures(method, handler)
  }
  if (found.size > 0) throw new Error(`No request of the contract: ${[...found.keys()].join(', ')}`)
  return bound as unknown as RequestHandlers
}

function checkArguments(group: string, set: object): Record<string, AnyHandler> {
  const handlers = Object.entries(set).map(([method, handler]) => {
    const entry = requestEntries.get(`${group}.${method}`)
    return [method, applyArgumentSchemas(handler as AnyHandler, entry ? argumentNames(entry) : [])] as const
  })
  return Object.fromEntries(handlers)
}

/**
 * Reports the failure of a handler, and throws it again. A full disk, or a database that another program holds, isn't
 * our fault: for those the person gets an explanation.
 */
function reportFailures(method: RequestMethod, handler: AnyHandler): AnyHandler {
  return async (...args) => {
    try {
      return await handler(...args)
    } catch (err) {
      const unsaved = explainUnsaved(err)
      if (unsaved) throw unsaved
      reportApiError(method, err, args)
      throw err
    }
  }
}
