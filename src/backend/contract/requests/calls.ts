import { RequestContract } from '#contract/index.ts'
import type { RequestMethodSpec, RequestTransport } from './method.ts'
import type { ArgumentTypes, RequestSignatures } from './signatures.ts'

export type RequestGroupName = keyof RequestContract
export type RequestMethodName<Group extends RequestGroupName> = keyof RequestContract[Group] & string

/** Every method's dotted name, such as `agent.sendPrompt`. */
export type RequestName = { [Group in RequestGroupName]: `${Group}.${RequestMethodName<Group>}` }[RequestGroupName]

export type RequestArguments<
  Group extends RequestGroupName,
  Method extends RequestMethodName<Group>,
> = `${Group}.${Method}` extends keyof RequestSignatures
  ? Parameters<RequestSignatures[`${Group}.${Method}`]>
  : DeclaredArguments<RequestContract[Group][Method]>

export type RequestAnswer<
  Group extends RequestGroupName,
  Method extends RequestMethodName<Group>,
> = `${Group}.${Method}` extends keyof RequestSignatures ? ReturnType<RequestSignatures[`${Group}.${Method}`]> : unknown

/** What pages and the desktop shell call: one function per method, whatever carries the call. */
export type RequestClient = {
  readonly [Group in RequestGroupName]: {
    readonly [Method in RequestMethodName<Group>]: (
      ...args: RequestArguments<Group, Method>
    ) => Promise<RequestAnswer<Group, Method>>
  }
}

/** What the back end serves: one handler per method, written once for every transport. */
export type RequestHandlers = {
  readonly [Group in RequestGroupName]: {
    readonly [Method in RequestMethodName<Group>]: (
      ...args: RequestArguments<Group, Method>
    ) => RequestAnswer<Group, Method> | Promise<RequestAnswer<Group, Method>>
  }
}

/** A method with its place in the contract. */
export interface RequestMethod {
  group: RequestGroupName
  method: string
  name: RequestName
  entry: RequestMethodSpec
}

/** Every method, in the contract's order: routes, channels and clients are built from this list. */
export const requestMethods: readonly RequestMethod[] = Object.entries(RequestContract).flatMap(([group, entries]) =>
  Object.entries<RequestMethodSpec>(entries).map(([method, entry]) => ({
    group: group as RequestGroupName,
    method,
    name: `${group}.${method}` as RequestName,
    entry,
  })),
)

export function isOffered(entry: RequestMethodSpec, transport: RequestTransport): boolean {
  return entry.transports !== (transport === 'http' ? 'local-only' : 'http-only')
}

/**
 * Names of the arguments, in call order, for readers such as redaction that go by names. An argument beyond the list is
 * a record whose members have names of their own.
 */
export function argumentNames(entry: RequestMethodSpec): readonly string[] {
  return entry.bodyFields ?? entry.queryFields ?? []
}

/** Builds the client of one transport; `send` carries a call in the entry's lane and answers the handler's result. */
export function createRequestClient(
  transport: RequestTransport,
  send: (method: RequestMethod, args: unknown[]) => Promise<unknown>,
): RequestClient {
  const client: Record<string, Record<string, unknown>> = {}
  for (const method of requestMethods) {
    const group = (client[method.group] ??= {})
    group[method.method] = async (...args: unknown[]) => {
      if (!isOffered(method.entry, transport)) throw new Error(`${method.name} is not offered over ${transport}`)
      return send(method, args)
    }
  }
  return client as unknown as RequestClient
}

/** Calls a method's handler with arguments that came over either transport. */
export async function handleRequest(
  handlers: RequestHandlers,
  { group, method }: RequestMethod,
  args: readonly unknown[],
): Promise<unknown> {
  const groupHandlers = handlers[group] as unknown as Record<string, (...args: readonly unknown[]) => unknown>
  return groupHandlers[method]!(...args)
}

type DeclaredArguments<Method> = Method extends { body: 'first-arg' }
  ? [input: unknown]
  : Method extends { body: { bodyFields: infer Names extends readonly string[] } }
    ? NamedArguments<Names>
    : Method extends { query: { queryFields: infer Names extends readonly string[] } }
      ? NamedArguments<Names>
      : Method extends { get: true }
        ? []
        : unknown[]

/** The types of the arguments in order. Those at the end that may be absent can be left out. */
type NamedArguments<Names extends readonly string[], Rest extends unknown[] = []> = Names extends readonly [
  ...infer Before extends string[],
  infer Last extends string,
]
  ? NamedArguments<
      Before,
      undefined extends ArgumentType<Last> ? AddOptional<ArgumentType<Last>, Rest> : [ArgumentType<Last>, ...Rest]
    >
  : Rest

type AddOptional<Argument, Rest extends unknown[]> = [] extends Rest ? [Argument?, ...Rest] : [Argument, ...Rest]

type ArgumentType<Name extends string> = Name extends keyof ArgumentTypes ? ArgumentTypes[Name] : unknown
