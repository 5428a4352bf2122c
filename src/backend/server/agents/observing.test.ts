import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startTerminalServer } from '#backend/agents/terminal/testing/test-terminal-server.ts'
import { answer, prompt, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { waitUntil } from '#test/kit/processes.ts'

const until = <Value>(what: string, check: () => Value | Promise<Value>) =>
  waitUntil(check, { what, timeoutMs: 60_000 })

test.skipIf(process.platform === 'win32')(
  'the transcripts of a session in a terminal and of one outside are followed, each for its own session',
  async () => {
    await using server = await startTerminalServer()
    const { agent, app, home } = server
    // Searches the whole history as JSON, so the text may stand in an update of any kind.
    const shows = (id: string, text: string) =>
      until(text, async () => JSON.stringify(await agent.getSessionHistory(id)).includes(text))
    const own = await server.start({ initialPrompt: 'Polish the marmalade' })
    const { worktreePath: cwd } = await own.rests(1)
    await shows(own.id, 'Polish the marmalade')
    await agent.transcriptSearchOpened()
    await until('the search', async () =>
      JSON.stringify(await agent.searchTranscripts({ query: 'marmalade' })).includes(own.id),
    )

    // The same program in the same folder, started by the person, with hooks that the `qm` tool installed.
    const { port, token } = JSON.parse(readFileSync(join(home, '../data/hooks/endpoint.json'), 'utf8')) as {
      port: number
      token: string
    }
    const transcript = join(home, 'outside.jsonl')
    // All reports share one session id and the folder of the own session, so the folder cannot
    // tell the two sessions apart.
    const report = (event: string) =>
      fetch(`http://127.0.0.1:${port}/agents/hooks`, {
        method: 'POST',
        headers: { authorization: `Bearer ${token}` },
        body: JSON.stringify({
          providerId: 'claude-code',
          event,
          sessionId: 'outside',
          cwd,
          hookInput: { transcript_path: transcript },
        }),
      })
    const outside = async () => (await agent.listSessions()).find(({ external }) => external)
    // The line is in the file before the hook names the file, so the first report already points
    // at a transcript with content.
    appendFileSync(transcript, toLines(prompt('Begun elsewhere')))
    await report('UserPromptSubmit')
    const { id, state } = (await outside())!
    // The prompt outside must not touch the own session, which has finished its turn and waits to
    // be read.
    expect([state, (await own.record()).state]).toEqual(['running', 'unread'])
    await shows(id, 'Begun elsewhere')
    appendFileSync(transcript, toLines(answer('And answered')))
    await report('Stop')
    await shows(id, 'And answered')
    await agent.markSessionRead(id)
    // The hook reports carry neither a model nor token counts, so these values must come from the
    // transcript.
    expect(await outside()).toMatchObject({
      state: 'idle',
      observed: { modelId: 'opus' },
      promptCache: { lastRequest: { input: 10 } },
    })

    await report('SessionEnd')
    await agent.deleteSession(id)
    expect((await agent.listSessions()).map((session) => session.id)).toEqual([own.id])
    await agent.stopSession(own.id, { force: true })
    // The history of the own session stays readable after its program was stopped and the other
    // session was deleted.
    await shows(own.id, 'Polish the marmalade')
    expect(await app.repairHooks('claude-code')).toEqual({ registered: false, hooksInstalled: true })
  },
  180_000,
)

test.skipIf(process.platform === 'win32')(
  'a conversation in a terminal can be read and continued after its program has deleted it',
  async () => {
    await using server = await startTerminalServer()
    const { agent, home } = server
    const session = await server.start({ initialPrompt: 'Polish the marmalade' })
    const saidIn = async () =>
      (await agent.getSessionHistory(session.id)).updates.flatMap(({ update }) =>
        update.type === 'user_prompt' ? update.text : [],
      )
    await session.rests(1)
    await agent.sendPrompt(session.id, 'Wax the toast')
    await session.rests(2)
    await agent.stopSession(session.id, {})
    // As if it had been imported.
    const kept = join(home, '../data/terminal-agents', session.id)
    rmSync(kept, { recursive: true })
    await server.restart()
    // The copy is made in the background after the restart. It must be there before the next step
    // deletes the program's files, or nothing would be left to copy from.
    await until(
      'the kept transcript',
      () => existsSync(kept) && readdirSync(kept).some((name) => name.endsWith('.jsonl')),
    )
    rmSync(join(home, '.claude/projects'), { recursive: true })
    expect(await saidIn()).toEqual(['Polish the marmalade', 'Wax the toast'])

    await agent.reconnectSession(session.id)
    await agent.sendPrompt(session.id, 'Dust the tea')
    const { conversationId } = await session.rests(3)
    // Index 1 is the second start of the program, the one that reconnecting caused. The first was
    // the launch at the top of the test.
    expect(session.noted('start')[1]).toEqual(expect.arrayContaining(['--resume', conversationId]))
    expect(await saidIn()).toEqual(['Polish the marmalade', 'Wax the toast', 'Dust the tea'])
  },
  180_000,
)
