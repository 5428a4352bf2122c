/*
 * Takes one Claude Code chat through permission, restart, transcript and rewind, then repeats the
 * work in a terminal and runs the shared steps for session permissions, a killed program, running
 * turns and MCP servers. Each stage of the chat needs the one before: the transcript must hold two
 * prompts, and the rewind cuts off the second. Whether history was kept or dropped is read from
 * the requests that the scripted model recorded, not from what the client shows.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { findTranscriptPath } from '#backend/agents/adapters/claude-code/transcripts/locate.ts'
import { listExternalSessions } from '#backend/agents/adapters/claude-code/transcripts/stored-conversations.ts'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { allowForSession } from './agents/answer-steps.ts'
import { installPinned } from './agents/install.ts'
import { outlastKilledProgram } from './agents/killed-program.ts'
import { signInToMcpServer, switchMcpServers } from './agents/mcp-steps.ts'
import { closingSentence, startModel, writeWord, writtenText } from './agents/model.ts'
import { startOrvaneWith } from './agents/orvane.ts'
import { claudeCode } from './agents/programs.ts'
import { sendIntoRunningTurn } from './agents/running-turn.ts'
import { goFromChatToTerminalAndBack, workInTerminal } from './agents/terminal-steps.ts'
import type { Peer } from './run.ts'

const id = 'claude-code'

export default {
  what: 'a chat with a permission, resumed and rewound, its transcript, and the same in a terminal',
  async run() {
    const program = installPinned(claudeCode)
    using repository = await createRepository()
    const file = join(repository.path, 'hello.txt')
    await using model = await startModel(file, claudeCode.dialects)
    await using orvane = await startOrvaneWith({ id, program, ...claudeCode.setUp(model.address) })
    const { agent, app } = orvane.client
    // Looks only at the messages of a request. The fallback to an empty string matters:
    // `JSON.stringify(undefined)` gives undefined, and `includes` would then throw for a request
    // without messages.
    const sentWith = (words: string) =>
      model.requests
        .map(({ body }) => JSON.stringify(body.messages ?? ''))
        .filter((sent) => sent.includes(words))
        .join()

    assert.partialDeepStrictEqual(await agent.listAdapters(), [{ id, installed: true }])
    await app.addTrustedFolder(repository.path)
    const { sessionId } = await agent.startSession({
      adapterId: id,
      worktreePath: repository.path,
      overrides: { modeId: 'default' },
      initialPrompt: `${writeWord} the file`,
    })
    const { requestId, options } = await orvane.waitForUpdate(sessionId, 'permission_request')
    // The request is still open at this point, so a file that exists already would mean the
    // program wrote before it asked.
    assert(!existsSync(file))
    const { optionId } = options.find(({ kind }) => kind === 'allow_once')!
    await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
    await orvane.waitForUpdate(sessionId, 'turn_complete')
    assert.equal(readFileSync(file, 'utf8'), writtenText)
    assert(JSON.stringify(await orvane.updatesOf(sessionId)).includes(closingSentence))
    console.log('  chats, and asks before it writes')

    await agent.stopSession(sessionId, { force: true })
    await orvane.server.restart()
    await agent.reconnectSession(sessionId)
    await agent.sendPrompt(sessionId, 'Second question')
    // The turn from before the restart counts as the first, so this one is number 2.
    await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
    assert(sentWith('Second question').includes(writeWord))
    console.log('  resumes')

    // The server's home stands in for the user's, since that is where the program kept its
    // transcripts. Nothing may be in `others`: resuming has to continue the conversation, not
    // begin a second one.
    const [stored, ...others] = await listExternalSessions(repository.path, [
      { accountId: null, env: { HOME: orvane.server.home } },
    ])
    assert(stored?.title && others.length === 0)
    const path = await findTranscriptPath(stored.sessionId, [join(orvane.server.home, '.claude')])
    const conversation = { adapterId: 'claude-code', conversationId: stored.sessionId, path: path! }
    const { updates: replayed } = await readConversation(conversation)
    // Both prompts must be replayed. The list stops at the second, so its answer is not demanded
    // here.
    assert.partialDeepStrictEqual(replayed, [
      { type: 'user_prompt' },
      { update: { title: 'Write hello.txt', content: [{ type: 'diff', newText: writtenText }] } },
      { update: { status: 'completed' } },
      { update: { content: { text: closingSentence } } },
      { type: 'user_prompt' },
    ])
    console.log('  its transcript is listed, titled and replayed')

    const { epoch, updates } = await agent.getSessionHistory(sessionId)
    // The last prompt is 'Second question', so everything from it onwards is cut and the first
    // turn stays. Its number and the epoch come from the same reading of the history.
    const beforeSeq = updates.findLast(({ update }) => update.type === 'user_prompt')!.seq
    await agent.rewindSession(sessionId, {
      epoch,
      beforeSeq,
      promptId: randomUUID(),
      text: 'Other question',
      keepAttachments: [],
    })
    // Number 2 once more: the first turn stays, and the new one takes the place of the turn that
    // was cut off.
    await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
    // The first half also guards the second: if the new prompt had never been sent, `sentWith`
    // would be empty, and the absence of the old question would prove nothing.
    assert(sentWith('Other question').includes(writeWord) && !sentWith('Other question').includes('Second question'))
    const { label } = (await agent.listSessions()).find((session) => session.id === sessionId)!
    // The label is passed as the message too, so a failure shows what it was.
    assert(!label.includes('fork'), label)
    console.log('  rewinds')

    // The part that both terminal steps share. Only the first of them adds a mode.
    const inTerminal = { orvane, model, adapterId: id, worktreePath: repository.path, file }
    await workInTerminal({ ...inTerminal, overrides: { modeId: 'default' }, permission: 'hook' })
    await goFromChatToTerminalAndBack({ ...inTerminal, permission: 'hook' })

    const modes = { modeId: 'default', answeredModeId: 'acceptEdits' }
    await allowForSession({ orvane, adapterId: id, worktreePath: repository.path, file, ...modes })
    // These steps are awaited one by one, as they share the server, the repository and the list of
    // requests.
    await outlastKilledProgram(orvane, model, id, repository.path)
    await sendIntoRunningTurn(orvane, model, id, repository.path)
    await switchMcpServers(orvane, model, id, repository.path)
    await signInToMcpServer(orvane, id)
  },
} satisfies Peer
