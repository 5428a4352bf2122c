/*
 * Drives one installed Auggie program against a scripted model and checks, through the client of
 * an Orvane server, what a person would get from it. Evidence comes from two sides: what the
 * client, the disk or the screen shows, and what `model.requests` recorded as sent to the model.
 * The steps share one server home, one repository and one request list, so their order matters:
 * the history step expects just the one conversation that the chat left, and later steps work on
 * the file it wrote. A failed assertion ends the run, and the `using` declarations then release
 * server, model and repository in reverse order.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { listCopies } from '#backend/agents/adapters/auggie/history/listing.ts'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { referenceServer } from '#test/kit/mcp-servers.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { remainingCredits } from './agents/auggie-service.ts'
import { installPinned } from './agents/install.ts'
import { closingSentence, startModel, refuseWord, writeWord, writtenText } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import { auggie } from './agents/programs.ts'
import { follow, goFromChatToTerminalAndBack, startInTask, workInTerminal } from './agents/terminal-steps.ts'
import type { Peer } from './run.ts'

const id = 'auggie'

export default {
  what: 'a chat, resumed, with its history, its credits and its MCP servers, and the same in a terminal',
  async run() {
    const program = installPinned(auggie)
    using repository = await createRepository()
    const file = join(repository.path, 'hello.txt')
    await using model = await startModel(file, auggie.dialects)
    await using orvane = await startOrvaneWith({ id, program, ...auggie.setUp(model.address) })
    const { agent, app } = orvane.client
    // Joins every request that contains the words, or gives an empty string when none does, so a
    // check on the result fails instead of throwing. A request carries the conversation so far,
    // which is why an earlier prompt found in the request of a later one proves that the history
    // was kept.
    const sentWith = (words: string) =>
      model.requests
        .map(({ body }) => JSON.stringify(body))
        .filter((sent) => sent.includes(words))
        .join()

    assert.partialDeepStrictEqual(await agent.listAdapters(), [{ id, installed: true }])
    await app.addTrustedFolder(repository.path)
    await agent.addMcpServer({
      adapterId: id,
      cwd: null,
      name: 'reference',
      scope: 'user',
      definition: referenceServer,
    })
    const { sessionId } = await agent.startSession({
      adapterId: id,
      worktreePath: repository.path,
      initialPrompt: `${writeWord} the file`,
    })
    // Answers the `nth` permission request of the session. The option is looked up by its kind,
    // since its id is whatever the request gave it.
    const declineIndexing = async (nth: number) => {
      const { requestId, options } = await orvane.waitForUpdate(sessionId, 'permission_request', nth)
      const { optionId } = options.find(({ kind }) => kind === 'reject_always')!
      await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
    }
    // Has to come before the wait for the end of the turn, because nothing else here would answer
    // the question.
    await declineIndexing(1)
    await orvane.waitForUpdate(sessionId, 'turn_complete')
    assert.equal(readFileSync(file, 'utf8'), writtenText)
    console.log('  chats, and leaves the question of indexing to the person')

    // Stopping the session and restarting the server leaves only what was stored, so the next
    // prompt can know of the first turn only if the conversation was really resumed.
    await agent.stopSession(sessionId, { force: true })
    await orvane.server.restart()
    await agent.reconnectSession(sessionId)
    // Ended turns are counted from the start of the session, across the restart. The first turn
    // makes 1, so the first try below waits for number 2, a second try for number 3.
    let turns = 1
    // Each try sends a new prompt, because the list of tools can only be seen in a request to the
    // model, and a server may not be ready for the first one. The tries are read together, so the
    // two servers may turn up in different requests.
    const hasBothServers = async () => {
      await agent.sendPrompt(sessionId, 'Second question')
      await orvane.waitForUpdate(sessionId, 'turn_complete', ++turns)
      return /get.tiny.image/.test(sentWith('Second question')) && /_orvane"/.test(sentWith('Second question'))
    }
    await waitUntil(hasBothServers, { what: 'the tools of both MCP servers' })
    assert(sentWith('Second question').includes(writeWord))
    console.log("  resumes, and keeps the person's MCP servers beside the workspace's")

    // However many tries the step above took, they must all have gone into one conversation. A
    // reconnect that began another would leave something in `others`.
    const [stored, ...others] = await listCopies(join(orvane.server.home, '.augment'), { cwd: repository.path })
    assert(stored?.title && others.length === 0)
    const conversation = { adapterId: id, conversationId: stored.sessionId, path: stored.filePath }
    const { updates: replayed } = await readConversation(conversation)
    // The comparison is partial: the first turn must be replayed as given, while the turns of the
    // second question, whose number depends on the tries, may follow.
    assert.partialDeepStrictEqual(replayed, [
      { update: { sessionUpdate: 'user_message_chunk' } },
      { update: { title: 'Write hello.txt', content: [{ type: 'diff', newText: writtenText }] } },
      { update: { status: 'completed' } },
      { update: { content: { text: closingSentence } } },
    ])
    console.log('  its history is listed, titled and replayed')

    assert.partialDeepStrictEqual(await agent.refreshUsage(id, null), {
      snapshot: { planBalance: { remaining: remainingCredits } },
    })
    console.log('  tells its credits')
    // Asks for the capabilities anew at each try. As long as the record, the model or its options
    // are missing, the result is undefined and the wait goes on.
    const offersEfforts = async () => {
      const lists = (await agent.refreshAdapterCapabilities(id))?.configOptionsByModel
      return lists?.scripted?.some((option) => option.id === 'reasoning_effort')
    }
    await waitUntil(offersEfforts, { what: 'the efforts of the model' })
    console.log('  lists the efforts of its models')

    // `as const` keeps the literal types of these fields. Without it they would widen to `string`
    // and `boolean`, and the object could no longer be passed where a certain value is required.
    const inTerminal = {
      orvane,
      model,
      adapterId: id,
      worktreePath: repository.path,
      file,
      permission: 'none' as const,
      hidesFailures: true as const,
      alwaysAnswered: true as const,
    }
    const first = await startInTask(inTerminal, 'terminal', 'Behind the tips')
    const { screen, until } = follow(inTerminal, first.sessionId)
    // The state alone could mean any kind of waiting, so the screen must show the tips too. The
    // restart then falls into the time when the prompt is still held up behind them.
    await until('the first-run tips', async ({ state }) => state === 'waiting' && /esc to skip/.test(await screen()))
    await orvane.server.restart()
    // The terminal's id is taken from the session as it stands after the restart, not from before
    // it.
    const { terminalId } = await until('the tips, after a restart', ({ state }) => state === 'waiting')
    // This is the escape key, which the tips name as the way to skip them.
    await orvane.client.terminal.sendInput(terminalId!, '\x1b')
    // Both must hold: the session knows its conversation, and the prompt has reached the model. An
    // empty result of `sentWith` counts as not yet.
    await until('its conversation', ({ conversationId }) => conversationId && sentWith('Behind the tips'))
    await agent.stopSession(first.sessionId, { force: true })
    console.log('  its first-run tips swallow no prompt, and its conversation is found after a restart')

    // The chat left this file behind, and the check below that nothing was written would fail on
    // it.
    rmSync(file)
    // A copy with its own mode, so that the later steps with `inTerminal` are not bound to it.
    const answering = { ...inTerminal, overrides: { modeId: 'ask' } }
    const { sessionId: answeringId } = await startInTask(answering, 'terminal', `${writeWord} nothing`)
    const itsTerminal = follow(answering, answeringId)
    // The absence of the file proves something only after the attempt to write it, so the refusal
    // must be on the screen first.
    await itsTerminal.until('the refused file', async () => /Permission Denied/.test(await itsTerminal.screen()))
    assert(!existsSync(file))
    await agent.stopSession(answeringId, { force: true })
    console.log('  changes nothing in a terminal while it is only to answer')

    await workInTerminal(inTerminal)
    const failing = await startInTask(inTerminal, 'terminal', refuseWord)
    const shown = follow(inTerminal, failing.sessionId)
    // The error must carry the status line of the model's answer, not just say that the turn
    // failed. The question after it is answered, and that has to clear the error again.
    await shown.until('the reason of the failure', ({ lastError }) => lastError?.message.includes('400 Bad Request'))
    await shown.ask('Last question')
    await shown.until('the end of the failure', ({ lastError }) => !lastError)
    await agent.stopSession(failing.sessionId, { force: true })
    console.log('  tells why a turn failed in its terminal')
    await agent.transcriptSearchOpened()
    // Polled for up to a minute, since a turn need not be searchable as soon as it has ended.
    const findsIt = async () =>
      JSON.stringify(await agent.searchTranscripts({ query: 'Resumed question' })).includes('Resumed')
    await waitUntil(findsIt, { what: 'the search to find a turn of the terminal', timeoutMs: 60_000 })
    console.log('  the search finds what was said in its terminal')
    await goFromChatToTerminalAndBack(inTerminal)
  },
} satisfies Peer
