import type { RequestContract } from '#contract/index.ts'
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

type DeclaredArguments<Method> = Method extends { body: 'first-arg' }
  ? [input: unknown]
  : Method extends { body: { bodyFields: infer Names extends readonly string[] } }
    ? NamedArguments<Names>
    : Method extends { query: { queryFields: infer Names extends readonly string[] } }
      ? NamedArguments<Names>
      : Method extends { get: true }
        ? []
        : unknown[]

/** The arguments' types in order; those at the end that may be absent can be left out. */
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
