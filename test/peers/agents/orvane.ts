import { delimiter, dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { SessionUpdate } from '#common/session/updates.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { startServer } from '#test/kit/server.ts'

const patienceMs = 90_000

interface AgentSetUp {
  id: string
  env: Record<string, string>
  files?: Record<string, string>
}

/** A real server that knows one agent, with a scratch home and nothing of this process's environment. */
export function startServerFor(agent: AgentSetUp, loginFolders: string[] = []) {
  const emptied = Object.fromEntries(Object.keys(process.env).map((name) => [name, undefined]))
  const { HOME: _home, USERPROFILE: _profile, ...removed } = emptied
  const PATH = [dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter)
  // The server asks the login shell for its search path as it starts.
  const homeFiles = { '.profile': `PATH="${[...loginFolders, PATH].join(delimiter)}"\n`, ...agent.files }
  return startServer({ env: { ...removed, PATH, ORVANE_AGENTS: agent.id, ...agent.env }, homeFiles })
}

/** Starts a real server with the agent's program as a setting, and a client of it. */
export async function startOrvaneWith(agent: AgentSetUp & { program: string }) {
  const server = await startServerFor(agent)
  const client = await pageClientAt(server.signInAddress)
  // Before anything looks for the program, so that the machine's own is never found.
  await client.app.setSetting(agentSettingKey(agent.id, 'binaryPath'), JSON.stringify(agent.program))

  const updatesOf = async (sessionId: string): Promise<SessionUpdate[]> =>
    (await client.agent.getSessionHistory(sessionId)).updates.map(({ update }) => update)

  /** The session's `nth` update of this type, once it is there. Fails as soon as the session reports an error. */
  async function waitForUpdate<Type extends SessionUpdate['type']>(sessionId: string, type: Type, nth = 1) {
    for (const end = Date.now() + patienceMs; ; await delay(100)) {
      const updates = await updatesOf(sessionId)
      const found = updates.filter((update) => update.type === type)[nth - 1]
      if (found) return found as Extract<SessionUpdate, { type: Type }>
      if (Date.now() > end || updates.some((update) => update.type === 'error')) {
        throw new Error(`No ${type} came. The last updates: ${JSON.stringify(updates.slice(-5))}`)
      }
    }
  }

  return { server, client, updatesOf, waitForUpdate, [Symbol.asyncDispose]: () => server[Symbol.asyncDispose]() }
}
