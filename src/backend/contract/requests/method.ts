/** The client-side queue that a call waits in; the limits behind each lane belong to the pages' client. */
export type RequestLane = 'interactive' | 'background' | 'upstream' | 'upstream-slow'

/** `http` is a request to a server; `ipc` is the desktop shell's invoke channel, which passes arguments as they are. */
export type RequestTransport = 'http' | 'ipc'

/** How positional arguments become a JSON body and back; a body of `undefined` is not sent at all. */
export interface BodyCodec {
  toBody(args: readonly unknown[]): unknown
  fromBody(body: unknown): unknown[]
  /** Members of the body that hold one argument each, in call order. */
  bodyFields?: readonly string[]
}

/** How positional arguments become URL parameters and back. */
export interface QueryCodec {
  toQuery(args: readonly unknown[]): Record<string, string>
  fromQuery(query: URLSearchParams): unknown[]
  /** Names of the arguments, in call order. */
  queryFields?: readonly string[]
}

/** A method as its group's table writes it down. Neither `get` nor `delete` makes it a POST. */
export interface RequestDeclaration {
  get?: true
  delete?: true
  /** A POST that changes nothing: it can be asked again, and its answer is often too large to be held. */
  reads?: true
  /** Absent: derived from the method's name, under the prefix of its group. */
  path?: string
  lane: RequestLane
  body?: 'first-arg' | BodyCodec
  query?: QueryCodec
  /** Transports on which both ends carry the method with code of their own. */
  ownHandler?: readonly RequestTransport[]
  /** Absent: offered on both transports. */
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
