/** The client-side queue in which a call waits. The limits behind each lane belong to the pages' client. */
export type RequestLane = 'interactive' | 'background' | 'upstream' | 'upstream-slow'

/** `http` is a request to a server; `ipc` is the desktop shell's invoke channel, which passes arguments as they are. */
export type RequestTransport = 'http' | 'ipc'

/** How positional arguments become a JSON body and back. A body of `undefined` is not sent at all. */
export interface BodyCodec {
  toBody(args: readonly unknown[]): unknown
  fromBody(body: unknown): unknown[]
  /** The members of the body that hold one argument each, in call order. */
  bodyFields?: readonly string[]
}

/** How positional arguments become URL parameters and back. */
export interface QueryCodec {
  toQuery(args: readonly unknown[]): Record<string, string>
  fromQuery(query: URLSearchParams): unknown[]
  /** The names of the arguments, in call order. */
  queryFields?: readonly string[]
}

/** A method as its group's table declares it. Without `get` or `delete`, the method is a POST. */
export interface RequestDeclaration {
  get?: true
  delete?: true
  /** Set for a POST that changes nothing. It can be sent again, and its answer is often too large to be kept. */
  reads?: true
  /**
   * The method's path. When it is absent, the path is derived from the method's name, under the prefix of its group.
   */
  path?: string
  lane: RequestLane
  body?: 'first-arg' | BodyCodec
  query?: QueryCodec
  /** The transports on which both ends carry the method with code of their own. */
  ownHandler?: readonly RequestTransport[]
  /** The only transport on which the method is offered. When it is absent, the method is offered on both. */
  transports?: 'local-only' | 'http-only'
}

/** A method of the contract. The entry is the wire protocol: both ends build their side from it and nothing else. */
export interface RequestMethodSpec extends RequestDeclaration, Partial<BodyCodec>, Partial<QueryCodec> {
  path: string
}

/** A built group keeps what each declaration says in its type, so that calls can be typed from the table. */
export type RequestGroup<Declarations> = {
  readonly [Method in keyof Declarations]: Declarations[Method] & { path: string } & Partial<BodyCodec & QueryCodec>
}
