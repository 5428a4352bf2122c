import type { ProviderRequestOptions } from './request.ts'

/** Methods as the facade calls them: with their input, and the request options in place of the connection. */
export type BoundMethods<Methods> = {
  [Name in keyof Methods]: Methods[Name] extends (connection: never, input: infer Input) => infer Answer
    ? (input: Input, options?: ProviderRequestOptions) => Answer
    : never
}

/** Makes an API object of functions that each take a connection and an input. A refused input rejects, and never throws. */
export function bindMethods<
  Connection,
  Methods extends Record<string, (connection: Connection, input: never) => unknown>,
>(methods: Methods, connect: (options?: ProviderRequestOptions) => Connection): BoundMethods<Methods> {
  const bound = Object.entries(methods).map(([name, method]) => [
    name,
    async (input: never, options?: ProviderRequestOptions) => method(connect(options), input),
  ])
  return Object.fromEntries(bound) as BoundMethods<Methods>
}
