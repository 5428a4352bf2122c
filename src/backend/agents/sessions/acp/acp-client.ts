import {
  methods,
  type AuthenticateRequest,
  type AuthenticateResponse,
  type CancelNotification,
  type ForkSessionRequest,
  type ForkSessionResponse,
  type InitializeRequest,
  type InitializeResponse,
  type ListSessionsRequest,
  type ListSessionsResponse,
  type LoadSessionRequest,
  type LoadSessionResponse,
  type NewSessionRequest,
  type NewSessionResponse,
  type PromptRequest,
  type PromptResponse,
  type ResumeSessionRequest,
  type ResumeSessionResponse,
  type SendRequestOptions,
  type SetSessionConfigOptionRequest,
  type SetSessionConfigOptionResponse,
  type SetSessionModeRequest,
  type SetSessionModeResponse,
} from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '#common/json/read.ts'

/** A session's only handle on its agent, whether that is a child process or runs in an Orbiter. */
export interface AcpClient {
  initialize(params: InitializeRequest): Promise<InitializeResponse>
  authenticate(params: AuthenticateRequest): Promise<AuthenticateResponse>
  newSession(params: NewSessionRequest): Promise<NewSessionResponse>
  loadSession(params: LoadSessionRequest): Promise<LoadSessionResponse>
  resumeSession(params: ResumeSessionRequest): Promise<ResumeSessionResponse>
  forkSession(params: ForkSessionRequest): Promise<ForkSessionResponse>
  listSessions(params: ListSessionsRequest): Promise<ListSessionsResponse>
  prompt(params: PromptRequest): Promise<PromptResponse>
  cancel(params: CancelNotification): Promise<void>
  setSessionMode(params: SetSessionModeRequest): Promise<SetSessionModeResponse>
  setSessionConfigOption(params: SetSessionConfigOptionRequest): Promise<SetSessionConfigOptionResponse>
  /** Sends any request. An agent in an Orbiter is not told when the request is cancelled. */
  request(method: string, params: unknown, options?: SendRequestOptions): Promise<unknown>
  /** Aborted when the link ends. */
  readonly signal: AbortSignal
  /** Resolves when the link has closed. */
  readonly closed: Promise<unknown>
}

/** A connection that carries requests and notifications to an agent. */
export interface AgentLink {
  request(method: string, params: unknown, options?: SendRequestOptions): Promise<unknown>
  notify(method: string, params: unknown): Promise<void>
  readonly signal: AbortSignal
  readonly closed: Promise<unknown>
}

export function createAcpClient(link: AgentLink): AcpClient {
  const { agent } = methods
  const calls =
    <Params, Result>(method: string) =>
    (params: Params) =>
      link.request(method, params) as Promise<Result>
  return {
    initialize: calls(agent.initialize),
    authenticate: calls(agent.authenticate),
    newSession: calls(agent.session.new),
    loadSession: calls(agent.session.load),
    resumeSession: calls(agent.session.resume),
    forkSession: async (params) => readForkResult(await link.request(agent.session.fork, params)),
    listSessions: calls(agent.session.list),
    prompt: calls(agent.session.prompt),
    cancel: (params) => link.notify(agent.session.cancel, params),
    setSessionMode: calls(agent.session.setMode),
    setSessionConfigOption: calls(agent.session.setConfigOption),
    request: (method, params, options) => link.request(method, params, options),
    signal: link.signal,
    closed: link.closed,
  }
}

/** The client of an agent in an Orbiter. */
export function durableAcpClient(rpc: AgentLink): AcpClient {
  return createAcpClient({
    request: (method, params) => rpc.request(method, params),
    notify: (method, params) => rpc.notify(method, params),
    signal: rpc.signal,
    closed: rpc.closed,
  })
}

/** Reads the answer to a fork. Fails without the new conversation's id, since the fork is of no use then. */
export function readForkResult(answer: unknown): ForkSessionResponse {
  if (isRecord(answer) && typeof answer.sessionId === 'string' && answer.sessionId !== '') {
    return answer as unknown as ForkSessionResponse
  }
  throw new Error('The agent forked the session without naming the new one')
}
