/*
 * Takes one Codex chat through permission, restart, change of model, stored rollout and two
 * rewinds, then covers terminals, images, running turns, a refusal, MCP servers, usage and login.
 * The scripted model supplies the answers, and its recorded requests show which history was really
 * sent. The parts on login come last because they write, remove and empty files in the program's
 * home that earlier steps depend on. The first chat is stopped after its rewinds and taken up
 * again near the end to report the usage of a plan.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readLastRateLimits } from '#backend/agents/adapters/codex/rollouts/last-turn.ts'
import { storedThreads } from '#backend/agents/adapters/codex/rollouts/stored-threads.ts'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { allowForSession } from './agents/answer-steps.ts'
import { installPinned } from './agents/install.ts'
import { signInToMcpServer, switchMcpServers } from './agents/mcp-steps.ts'
import { closingSentence, refusal, refuseWord, startModel, writeWord, writtenText } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import { codex, codexConfig } from './agents/programs.ts'
import { reportedUsedPercent } from './agents/responses.ts'
import { sendIntoRunningTurn, stopBeforeFollowUp } from './agents/running-turn.ts'
import { follow, goFromChatToTerminalAndBack, workInTerminal } from './agents/terminal-steps.ts'
import type { Peer } from './run.ts'

const id = 'codex'

export default {
  what: 'a chat with a permission, resumed and rewound, its rollout, the same in a terminal, and its MCP servers',
  async run() {
    const program = installPinned(codex)
    using repository = await createRepository()
    const file = join(repository.path, 'hello.txt')
    await using model = await startModel(file, codex.dialects)
    await using orvane = await startOrvaneWith({ id, program, ...codex.setUp(model.address) })
    const { agent, app } = orvane.client
    // Codex keeps configuration, login and rollouts here, so many steps below look into it
    // directly.
    const home = join(orvane.server.home, '.codex')
    // The requests of this program carry the conversation in `input`. A request without it becomes
    // an empty JSON string, as `includes` would throw on undefined.
    const sentWith = (words: string) =>
      model.requests
        .map(({ body }) => JSON.stringify(body.input ?? ''))
        .filter((sent) => sent.includes(words))
        .join()

    assert.partialDeepStrictEqual(await agent.listAdapters(), [{ id, installed: true }])
    await app.addTrustedFolder(repository.path)
    const { sessionId } = await agent.startSession({
      adapterId: id,
      worktreePath: repository.path,
      overrides: { modeId: 'read-only' },
      initialPrompt: `${writeWord} the file`,
    })
    // The session is in `read-only` mode, so the edit has to be asked for. The file must not exist
    // while the request is open.
    const { requestId, options, toolCall } = await orvane.waitForUpdate(sessionId, 'permission_request')
    assert(!existsSync(file))
    assert.equal(toolCall.title, 'Edit hello.txt')
    const { optionId } = options.find(({ kind }) => kind === 'allow_once')!
    await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
    await orvane.waitForUpdate(sessionId, 'turn_complete')
    assert.equal(readFileSync(file, 'utf8'), writtenText)
    console.log('  chats without a stored login, and asks before it writes')

    await agent.stopSession(sessionId, { force: true })
    await orvane.server.restart()
    await agent.reconnectSession(sessionId)
    await agent.sendPrompt(sessionId, 'Second question')
    // The turn before the restart counts as the first.
    await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
    assert(sentWith('Second question').includes(writeWord))
    console.log('  resumes')

    // Only its configuration names the second one.
    for (const modelId of ['gpt-5.5', 'scripted']) await agent.setSessionConfigOption(sessionId, 'model', modelId)
    console.log('  goes over to another model, and back')

    const stores = [{ accountId: null, env: { CODEX_HOME: home } }]
    const [stored, ...others] = await storedThreads.listExternalSessions(repository.path, stores)
    // The title is the text of the first prompt, and no second thread may exist: restart,
    // resumption and change of model all stay in one.
    assert.deepEqual([stored?.title, others], [`${writeWord} the file`, []])
    const conversation = { adapterId: 'codex', conversationId: stored!.sessionId, path: stored!.filePath }
    const { updates: replayed } = await readConversation(conversation)
    // The second prompt closes the list, so the replay must reach beyond the first turn, but the
    // second answer is not asked for.
    assert.partialDeepStrictEqual(replayed, [
      { update: { sessionUpdate: 'user_message_chunk' } },
      { update: { kind: 'edit', content: [{ type: 'diff', newText: writtenText }] } },
      { update: { status: 'completed' } },
      { update: { content: { text: closingSentence } } },
      { update: { sessionUpdate: 'user_message_chunk' } },
    ])
    // Codex adds a message about its surroundings to the conversation under this name. It is not
    // something the person said, so the replay has to leave it out.
    assert(!JSON.stringify(replayed).includes('environment_context'))
    // The share that the scripted model reported must come back from the stored rollout, without
    // asking a running program.
    assert.partialDeepStrictEqual(await readLastRateLimits(home, stored!.sessionId), [
      { usedPercentage: reportedUsedPercent },
    ])
    console.log('  its rollout is listed, titled and replayed, and tells the limits')

    // Stands after the listing, which expects one single thread for this folder.
    await allowForSession({ orvane, adapterId: id, worktreePath: repository.path, file, modeId: 'read-only' })

    // The second time, the message lies in the thread that the first copy came from.
    for (const [gone, text] of [
      ['Second question', 'Other question'],
      ['Other question', 'Last question'],
    ] as const) {
      // Read anew in each round, since a rewind changes the history. The first round cuts 'Second
      // question' and sends 'Other question'; the second cuts 'Other question' and sends 'Last
      // question'.
      const { epoch, updates } = await agent.getSessionHistory(sessionId)
      const beforeSeq = updates.findLast(({ update }) => update.type === 'user_prompt')!.seq
      await agent.rewindSession(sessionId, { epoch, beforeSeq, promptId: randomUUID(), text, keepAttachments: [] })
      // The number is 2 in both rounds: the first turn stays, and the new one takes the place of
      // the one cut off.
      await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
      // The sentence from the first answer shows that the first turn was kept. It also fails if
      // the prompt was never sent, in which case the missing old text would mean nothing.
      assert(sentWith(text).includes(closingSentence) && !sentWith(text).includes(gone))
    }
    await agent.stopSession(sessionId, { force: true })
    console.log('  rewinds, also in a copy')

    // `as const` keeps the literal type of `permission`. The mode is added only for the first of
    // the two steps.
    const inTerminal = {
      orvane,
      model,
      adapterId: id,
      worktreePath: repository.path,
      file,
      permission: 'hook' as const,
    }
    await workInTerminal({ ...inTerminal, overrides: { modeId: 'read-only' } })
    await goFromChatToTerminalAndBack(inTerminal)

    const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
    const path = join(repository.path, 'dot.png')
    // Attachments name a path, so the image has to be on disk before a session is started with it.
    writeFileSync(path, Buffer.from(dot, 'base64'))
    const attachments = [{ name: 'dot.png', mimeType: 'image/png', path }]
    const { sessionId: seeingId } = await agent.startSession({
      adapterId: id,
      strategy: 'terminal',
      worktreePath: repository.path,
      initialPrompt: 'First question with an image',
      attachments,
    })
    const seeing = follow(inTerminal, seeingId)
    await seeing.until('the answer about the first image', ({ state }) => state === 'unread')
    // Without this the session would still be `unread` from the first answer, and the next wait
    // could end before the second prompt is answered.
    await agent.markSessionRead(seeingId)
    await agent.sendPrompt(seeingId, 'Second question with an image', attachments)
    await seeing.until('the answer about the second image', ({ state }) => state === 'unread')
    // The request with the second prompt carries the history, so it holds both images: 1 would
    // mean that one was lost. As matching requests are joined, a second request with the same
    // prompt would raise the number too.
    assert.equal(sentWith('Second question with an image').match(/"input_image"/g)?.length, 2)
    await agent.stopSession(seeingId, {})
    console.log('  sees images in a terminal')

    await sendIntoRunningTurn(orvane, model, id, repository.path)
    await stopBeforeFollowUp(orvane, model, id, repository.path)
    const refused = { adapterId: id, worktreePath: repository.path, initialPrompt: refuseWord }
    const { sessionId: refusedId } = await agent.startSession(refused)
    // A failure arrives as an update of the session, not as a rejected call, so the updates are
    // searched until there is one.
    const failed = async () => (await orvane.updatesOf(refusedId)).find(({ type }) => type === 'error')
    // The text of `refusal` is used as a pattern here, so characters with a meaning in regular
    // expressions would change what matches.
    assert.match(JSON.stringify(await waitUntil(failed, { what: 'the failure' })), new RegExp(refusal))
    await agent.stopSession(refusedId, { force: true })
    console.log('  tells why its model refused')
    await switchMcpServers(orvane, model, id, repository.path)
    await signInToMcpServer(orvane, id)
    // Only the beginning is compared, so more may have been added below. What the person had
    // written must still be there, character for character, after the steps that switch and sign
    // in to MCP servers.
    assert.equal(
      readFileSync(join(home, 'config.toml'), 'utf8').slice(0, codexConfig(model.address).length),
      codexConfig(model.address),
    )

    // A login with a plan, so that the limits which the turns are told count.
    const tokens = { access_token: 'made-up', account_id: 'account' }
    // Written before the reconnect, so that the program finds the login when it starts again.
    writeFiles(home, { 'auth.json': JSON.stringify({ tokens }) })
    await agent.reconnectSession(sessionId)
    await agent.sendPrompt(sessionId, 'With a plan')
    // Undefined as long as there is no snapshot or no window in it, which keeps the wait going.
    const usedPercent = async () => (await agent.getUsageSnapshot(id, null)).snapshot?.windows[0]?.usedPct
    assert.equal(await waitUntil(usedPercent, { what: 'the limits of the turn' }), reportedUsedPercent)
    await agent.stopSession(sessionId, { force: true })
    console.log("  a chat tells the plan's usage")

    // The login goes, and so does the configuration, with which the program could chat without any
    // login at all, as the first step showed. Only then can the check below answer false.
    rmSync(join(home, 'auth.json'))
    writeFiles(home, { 'config.toml': '' })
    assert.equal(await agent.checkAdapterAuth(id, null), false)
    await agent.authenticateAdapter(id, 'api-key', { CODEX_API_KEY: 'made-up' })
    assert(await agent.isAdapterAuthenticated(id, null))
    // Signing in must leave a stored login on disk, not just a state in the server's memory.
    assert(existsSync(join(home, 'auth.json')))
    await agent.clearAdapterAuth(id, null)
    // Both sides again: the file must be gone, and the server must no longer report a login.
    assert(!existsSync(join(home, 'auth.json')) && !(await agent.isAdapterAuthenticated(id, null)))
    console.log('  signs in with a key, and out again')
  },
} satisfies Peer
