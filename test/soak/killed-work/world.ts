import { setTimeout as sleep } from 'node:timers/promises'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { RequestClient } from '#contract/requests/calls.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { scriptedAgent, type ScriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer, type TestServer } from '#test/kit/server.ts'

/** A server that is killed again and again, and what it works with. */
export interface World extends AsyncDisposable {
  server: TestServer
  requests: Pick<RequestClient, 'agent' | 'aiTriggers' | 'app' | 'git' | 'sync'>
  scripted: ScriptedAgent
  adapterId: string
  /** A repository of its own that the server knows and trusts. It goes with the world. */
  addRepository(this: void, files?: Record<string, string>): Promise<TestRepository & { id: string }>
}

/** One piece of work in one round. */
export interface Attempt {
  /** What the kill may interrupt. Lasts until all of it is done, also what the server does by itself. */
  start(this: void): Promise<unknown>
  /** After the next start: finishes what was begun as a person would, and throws when anything was lost or doubled. */
  finish(this: void): Promise<void>
}

/** The rounds of a work follow each other in the same places. */
export type KilledWork = (world: World) => Promise<(round: number) => Promise<Attempt>>

export async function openWorld(): Promise<World> {
  await using stack = new AsyncDisposableStack()
  const scripted = stack.use(scriptedAgent())
  const server = stack.use(await startServer({ env: { CLAUDE_CONFIG_DIR: undefined } }))
  const requests = await pageClientAt(server.signInAddress)
  const { command, args } = scripted
  const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  await requests.app.setSetting(customAgentsKey, JSON.stringify(agents))
  const owned = stack.move()
  return {
    server,
    requests,
    scripted,
    adapterId: 'custom:a',
    async addRepository(files) {
      const repository = owned.use(await createRepository(files))
      const { id } = await requests.app.addRepo({ path: repository.path })
      await requests.app.updateRepo(id, { trusted: true })
      return Object.assign(repository, { id })
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}

const pollMs = 200

/** Nothing here is about speed, the machine may be busy with many such servers, and each question keeps one busier. */
export const waitPatiently = (check: () => Promise<boolean>, what: string | (() => string)) =>
  waitUntil(async () => (await check()) || sleep(pollMs, false), { what, timeoutMs: 240_000 })

/** How often the agents were sent a prompt with this word. */
export const countPrompts = ({ scripted }: World, word: string) =>
  scripted.received('session/prompt').filter(({ params }) => JSON.stringify(params.prompt).includes(word)).length
