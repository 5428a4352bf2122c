/*
 * Stops the back end from saving while an agent is in the middle of a reply, and checks that the
 * whole reply is there once saving works again. Each case gives a `bring` function that causes the
 * trouble and returns the function that ends it, and the rest of the test is shared. During the
 * trouble the history must be an unbroken beginning of the text, and afterwards all of it, from an
 * agent that was started once and prompted once.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test, vi } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import { signInAt } from './kit/requests.ts'
import { promptOf, scriptedAgent } from './kit/scripted-agent.ts'
import { startServer, type TestServer } from './kit/server.ts'
import { skipWithout } from './kit/system-programs.ts'
import { customAgentsKey } from '#common/agents/custom-agents.ts'

/** Files can't grow, as on a full disk. */
function fillDisk(server: TestServer): () => void {
  const limitFiles = (size: string) => {
    // Lists the processes whose group id is the program's process id, so the limit also reaches
    // the children in that group.
    const backEnd = execFileSync('pgrep', ['-g', `${server.program.pid}`], { encoding: 'utf8' })
    // A short-lived helper may have ended by now.
    for (const pid of backEnd.trim().split('\n')) spawnSync('prlimit', ['--pid', pid, `--fsize=${size}`])
  }
  // The part before the colon is the soft limit, here one byte. The hard limit stays unlimited,
  // because a process without special rights could not raise it again afterwards.
  limitFiles('1:unlimited')
  return () => limitFiles('unlimited')
}

/** Holds the database as a backup program or a tool that shows databases may do. */
function holdDatabase({ dataDir }: TestServer): () => void {
  const database = new DatabaseSync(join(dataDir, 'app.db'), { timeout: 10_000 })
  // Takes the write lock at once, though nothing is written, so that other connections can't
  // write. The timeout above gives the back end up to ten seconds to finish a write of its own
  // first.
  database.exec('BEGIN IMMEDIATE')
  // Closing the connection rolls the open transaction back, which frees the lock.
  return () => database.close()
}

test.for([
  { state: 'the disk is full', bring: fillDisk, program: 'prlimit' as const },
  { state: 'another program is using its database', bring: holdDatabase },
])(
  'an agent that speaks while $state loses nothing, and is taken up again by itself',
  async ({ state, bring, program }, { skip }) => {
    if (program) skipWithout(program, skip)
    using agent = scriptedAgent()
    await using server = await startServer()
    const request = await signInAt(server.signInAddress)
    const agents = [{ id: 'a', name: 'Scripted', command: agent.command, args: agent.args, env: {}, kind: 'acp' }]
    await request('/api/settings', { key: customAgentsKey, value: JSON.stringify(agents) })
    await request('/api/trusted-folders-add', { path: agent.folder })
    const start = { adapterId: 'custom:a', worktreePath: agent.folder }
    const { sessionId } = await request<StartSessionResult>('/agent/sessions', start)
    const record = async () => (await request<SessionRecord[]>('/agent/sessions'))[0]
    const spoken = async () => {
      const { updates } = await request<SessionHistoryPage>(`/agent/session-history?sessionId=${sessionId}`)
      const chunks = updates.flatMap(({ update }) => (update.type === 'session_update' ? update.update : []))
      return chunks
        .map((chunk) =>
          chunk.sessionUpdate === 'agent_message_chunk' && chunk.content.type === 'text' ? chunk.content.text : '',
        )
        .join('')
    }

    // Gives `0 1 2` and so on up to `299`. No number comes twice, so a lost, repeated or swapped
    // piece shows in the comparison.
    const text = Array.from({ length: 300 }, (_, word) => word).join(' ')
    await request('/agent/send-prompt', { sessionId, prompt: promptOf({ do: 'say', text, everyMs: 20 }) })
    // The trouble must begin only after some words are stored, or it would not interrupt a reply.
    await vi.waitFor(async () => expect(await spoken()).not.toBe(''))
    const mend = bring(server)
    await vi.waitFor(async () => expect((await record())?.lastError?.message).toContain(state))
    expect(text.startsWith(await spoken())).toBe(true)
    // A back end that waits for its database may drop a connection that has rested.
    await vi.waitFor(() =>
      expect(request('/agent/send-prompt', { sessionId, prompt: 'say More.' })).rejects.toThrow(`because ${state}`),
    )

    mend()
    await vi.waitFor(async () => expect(await record()).toMatchObject({ state: 'unread' }))
    expect(await record()).not.toHaveProperty('lastError')
    expect(await spoken()).toBe(text)
    // One start and one prompt mean that the same agent process went on. The prompts refused
    // during the trouble never reached it.
    expect([
      agent.log().filter(({ kind }) => kind === 'start').length,
      agent.received('session/prompt').length,
    ]).toEqual([1, 1])
  },
)
