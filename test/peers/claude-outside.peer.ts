/*
 * Runs Claude Code directly, outside Orvane but in the same home, and checks that Orvane finds
 * that conversation, reads it, resumes it and later picks up what was said outside in the
 * meantime. The model is scripted by `delegating`, which makes one prompt start a sub-agent and
 * leaves the rest to `messagesDialect`. The order is essential: the conversation is begun outside,
 * taken over, continued in the chat, and then continued outside again while the agent rests.
 */
import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { defaultManagerTimes } from '#backend/agents/sessions/manager/manager-times.ts'
import { readToolCallMeta } from '#common/agents/tool-call-meta.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { installPinned } from './agents/install.ts'
import { closingSentence, messagesDialect, startModel, streamEvents, type Dialect } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import type { Peer } from './run.ts'

const id = 'claude-code'
const delegateWord = 'DELEGATE!'

/** A prompt with `delegateWord` starts a sub-agent. */
const delegating: Dialect = (turn, response) => {
  // The whole history is searched as text, so the word is found in whichever message it stands.
  const history = JSON.stringify(turn.body.messages)
  const canDelegate = turn.body.stream && JSON.stringify(turn.body.tools ?? []).includes('"name":"Agent"')
  // The last condition prevents an endless chain. The request with 'DELEGATE! a look' gets the
  // tool call; the next one carries that call in its history and gets an ordinary answer, and so
  // does each later prompt of the conversation.
  if (!canDelegate || !history.includes(delegateWord) || history.includes('"name":"Agent"'))
    return messagesDialect(turn, response)
  // The prompt leaves out `delegateWord`, so the sub-agent's own request is answered in the
  // ordinary way. It does not run in the background, so its result belongs to the same turn.
  const input = {
    description: 'Look around',
    prompt: 'Say that all is done',
    subagent_type: 'general-purpose',
    run_in_background: false,
  }
  const send = streamEvents(response)
  const usage = { input_tokens: 10, output_tokens: 1 }
  // Ids are built from the turn, which keeps the calls of different requests apart.
  send('message_start', {
    message: { id: `msg_${turn.id}`, type: 'message', role: 'assistant', model: turn.body.model, content: [], usage },
  })
  send('content_block_start', {
    index: 0,
    content_block: { type: 'tool_use', id: `toolu_${turn.id}`, name: 'Agent', input: {} },
  })
  // In this protocol the block begins with an empty input, and the real one follows as JSON text.
  // Here it is sent in a single piece.
  send('content_block_delta', { index: 0, delta: { type: 'input_json_delta', partial_json: JSON.stringify(input) } })
  send('content_block_stop', { index: 0 })
  // This reason tells the program to run the tool and come back with its result, instead of ending
  // the turn.
  send('message_delta', { delta: { stop_reason: 'tool_use' }, usage })
  send('message_stop')
}

export default {
  what: 'a conversation begun outside is found, read and resumed, and may go on there; its cache and sub-agent are shown',
  async run() {
    const program = installPinned({ packageName: '@anthropic-ai/claude-code', version: '2.1.358', command: 'claude' })
    using repository = await createRepository()
    await using model = await startModel(join(repository.path, 'hello.txt'), { '/v1/messages': delegating })
    const env = {
      ANTHROPIC_BASE_URL: model.address,
      ANTHROPIC_AUTH_TOKEN: 'made-up',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    }
    await using orvane = await startOrvaneWith({ id, program, env })
    const { agent, app } = orvane.client
    // Shares the home with the server, so the conversation lands where Orvane looks for it. The
    // environment is given in full and replaces that of the test process; the folder of the
    // running Node is put on the path. A failing exit rejects and ends the run.
    async function sayOutside(words: string, ...args: string[]) {
      const run = promisify(execFile)(program, ['--print', words, ...args], {
        cwd: repository.path,
        env: { ...env, HOME: orvane.server.home, PATH: `${dirname(process.execPath)}:/usr/bin:/bin` },
      })
      // `execFile` leaves the input open as a pipe, and a program that reads it to the end would
      // wait for ever.
      run.child.stdin!.end()
      await run
    }
    await sayOutside('Begun outside')
    // A conversation of one prompt might be a script's.
    await sayOutside('Still outside', '--continue')

    // The conversation exists already, but it is listed only once the setting is on.
    assert.deepEqual(await agent.listDiscoveredSessions(repository.path), { sessions: [] })
    await app.setSetting('externalSessions.enabled', 'true')
    const [found] = (await agent.listDiscoveredSessions(repository.path)).sessions
    assert(found?.title && found.previewAvailable)
    assert.partialDeepStrictEqual(await agent.listResumableSessions(), {
      sessions: [{ sessionId: found.sessionId, title: found.title }],
    })
    const preview = JSON.stringify((await agent.getDiscoveredSessionHistory(found)).updates)
    assert(preview.includes('Begun outside') && preview.includes(closingSentence))
    console.log('  is found and read')

    await app.addTrustedFolder(repository.path)
    // Taken just before resuming. The first prompt must be older, which shows that it kept its own
    // time and was not stamped on being taken over. Both are ISO strings, so comparing them as
    // text follows the time.
    const resumedAt = new Date().toISOString()
    const { id: sessionId } = await agent.resumeDiscoveredSession(found)
    const [first] = (await agent.getSessionHistory(sessionId)).updates
    assert.partialDeepStrictEqual(first!.update, { type: 'user_prompt', text: 'Begun outside' })
    assert(first!.at! < resumedAt)
    await agent.sendPrompt(sessionId, `${delegateWord} a look`)
    // The two prompts said outside count as turns of the session, which makes this the third.
    await orvane.waitForUpdate(sessionId, 'turn_complete', 3)
    const sent = model.requests.map(({ body }) => JSON.stringify(body.messages ?? ''))
    assert(sent.some((messages) => messages.includes('Begun outside') && messages.includes(delegateWord)))
    // Once it has become a session, the conversation must no longer be offered as a discovered
    // one.
    assert.deepEqual(await agent.listDiscoveredSessions(repository.path), { sessions: [] })
    console.log('  goes on as a session')

    const updates = (await orvane.updatesOf(sessionId)).flatMap((update) =>
      update.type === 'session_update' ? [update.update] : [],
    )
    // The main agent ends with the same sentence, so the text is not enough: only an update that
    // names a parent tool call comes from the sub-agent.
    const ofChild = updates.find(
      (update) => JSON.stringify(update).includes(closingSentence) && readToolCallMeta(update._meta)?.parentToolCallId,
    )
    const cardId = readToolCallMeta(ofChild?._meta)?.parentToolCallId
    assert(
      updates.some((update) => 'toolCallId' in update && update.toolCallId === cardId && update.status === 'completed'),
    )
    // The sub-agent's call is the only tool call of the session, so an update with another id
    // would be a second card.
    assert(updates.every((update) => !('toolCallId' in update) || update.toolCallId === cardId))
    console.log('  what its sub-agent says stands under a card')

    // Undefined until a reading exists, which keeps the wait going. The usage sent by `delegating`
    // has no count for the cache, so the value must stem from an answer of `messagesDialect`.
    const cacheOf = async () => (await agent.listSessions())[0]?.promptCache?.lastRequest
    assert.equal((await waitUntil(cacheOf, { what: 'a reading of the prompt cache' })).cacheRead, 100)
    console.log('  its prompt cache is read from the transcript')

    // What is written sooner may be what the chat was sent.
    await delay(defaultManagerTimes.lateWritesMs)
    await sayOutside('Said meanwhile', '--resume', found.sessionId)
    await agent.sendPrompt(sessionId, 'Back again')
    // The order within one request matters: what was said outside has to stand in the history
    // before the new prompt.
    const hasHeard = () =>
      model.requests.some(({ body }) => /Said meanwhile.*Back again/.test(JSON.stringify(body.messages ?? '')))
    await waitUntil(hasHeard, { what: 'a prompt to an agent that has heard it' })
    const prompts = (await orvane.updatesOf(sessionId)).flatMap((update) =>
      update.type === 'user_prompt' ? update.text : [],
    )
    // The prompt from outside must appear once and in its place. A duplicate or a late insertion
    // would shift these last three.
    assert.deepEqual(prompts.slice(-3), [`${delegateWord} a look`, 'Said meanwhile', 'Back again'])
    console.log('  its resting agent hears what was said outside meanwhile')
  },
} satisfies Peer
