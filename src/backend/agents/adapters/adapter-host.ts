import type { AgentAdapter, AgentAdapterId, Environment } from './agent-adapter.ts'

/** What a built-in adapter may ask of Orvane. Don't call any of it while the adapter is being made. */
export interface AdapterHost {
  /**
   * The person's own program, the file by which they start it, and variables that are added when it runs. Fails when
   * they chose a program that isn't there.
   */
  resolveProgram(adapter: AgentAdapter): { path: string; launcher: string; env: Environment } | null
  /** Null when the program is missing or doesn't tell. */
  programVersion(adapter: AgentAdapter): Promise<string | null>
  /** The whole environment of an account, which says where its home is. With null, that of the program's own login. */
  accountEnv(adapterId: AgentAdapterId, accountId: string | null): Environment
  /** Requests go through the person's proxy, where they have one. */
  fetch: (url: string, init: RequestInit) => Promise<Response>
  /** The command that starts one of the `bridgeSources`. */
  bridgeStart(bridgeId: string): { command: string; args: string[] }
}

export type AdapterFactory = (host: AdapterHost) => AgentAdapter
