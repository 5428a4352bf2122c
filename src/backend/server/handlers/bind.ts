import { CodedError } from '#common/server/coded-error.ts'
import {
  requestMethods,
  type RequestGroupName,
  type RequestHandlers,
  type RequestMethod,
} from '#contract/requests/calls.ts'
import { reportApiError } from '../reports/call-reports.ts'
import type { BackendServices } from '../services.ts'
import { handlerSets, incompleteGroups, type HandlerSet } from './handler-sets.ts'

type AnyHandler = (...args: unknown[]) => unknown

/** Changes the answers of single methods on their way out, by group and method. */
export type ResultHooks = Partial<Record<RequestGroupName, Record<string, (answer: unknown) => unknown>>>

export interface HandlerSets {
  sets: { readonly [Group in RequestGroupName]: readonly ((services: BackendServices) => HandlerSet<Group>)[] }
  incomplete: ReadonlySet<RequestGroupName>
}

/** One handler object per group of the contract, over these services. Throws when a group is not what it should be. */
export function buildApiHandlers(
  services: BackendServices,
  { sets, incomplete }: HandlerSets = { sets: handlerSets, incomplete: incompleteGroups },
): RequestHandlers {
  const found = new Map<string, AnyHandler>()
  for (const [group, factories] of Object.entries(sets)) {
    for (const [method, handler] of factories.flatMap((create) => Object.entries(create(services)))) {
      const name = `${group}.${method}`
      if (found.has(name)) throw new Error(`Two handler sets offer ${name}`)
      found.set(name, handler as AnyHandler)
    }
  }

  const bound: Record<string, Record<string, AnyHandler>> = {}
  for (const method of requestMethods) {
    const handler = found.get(method.name)
    if (!handler && !incomplete.has(method.group)) throw new Error(`Nothing handles ${method.name}`)
    found.delete(method.name)
    const group = (bound[method.group] ??= {})
    group[method.method] = handler ? wrap(method, handler, services.egress.results) : refuse(method)
  }
  if (found.size > 0) throw new Error(`No request of the contract: ${[...found.keys()].join(', ')}`)
  return bound as unknown as RequestHandlers
}

/** Reports a failure, and passes it on as it is. */
function wrap(method: RequestMethod, handler: AnyHandler, hooks: ResultHooks): AnyHandler {
  // Terminals answer many times a second, with nothing that a hook would change.
  const hook = method.group === 'terminal' ? undefined : hooks[method.group]?.[method.method]
  return async (...args) => {
    try {
      const answer = await handler(...args)
      return hook ? await hook(answer) : answer
    } catch (err) {
      reportApiError(method, err, args)
      throw err
    }
  }
}

function refuse({ name }: RequestMethod): AnyHandler {
  return () => {
    throw new CodedError('method_not_found', `This server does not offer ${name}.`, { kind: 'not-found' })
  }
}
