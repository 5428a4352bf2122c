/*
 * Takes one agent program through a whole story: a chat that writes a file, a restart and resume,
 * a reading of the stored conversation, work in a terminal, and then the steps that only some
 * programs support. Each stage uses the session, file and requests left by the earlier ones, so
 * they can't be reordered freely. The server is driven through its client, while a second adapter,
 * built in the test process, reads the same home folder from outside. What the peer declares
 * decides which permission, account and extra steps run.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { defaultModelKey } from '#common/agents/capabilities.ts'
import type { AdapterFactory, AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { allowForSession } from './answer-steps.ts'
import { installPinned } from './install.ts'
import { closingSentence, startModel, writeWord, writtenText, type ScriptedModel } from './model.ts'
import { startOrvaneWith } from './orvane.ts'
import type { AgentProgram } from './programs.ts'
import { goFromChatToTerminalAndBack, workInTerminal, type TerminalPeer } from './terminal-steps.ts'

/** An agent program that takes its model from `/v1/chat/completions`. */
export interface CompletionsAgent extends AgentProgram {
  /**
   * Lets the story build an adapter of its own, apart from the one in the server, to read stored
   * conversations directly.
   */
  createAdapter: AdapterFactory
  /** Where a permission is answered in a terminal. With `none`, a chat asks for none either. */
  permission: TerminalPeer['permission']
  /**
   * Passed to `workInTerminal` only; the later switch between chat and terminal goes without it.
   */
  hidesFailures?: TerminalPeer['hidesFailures']
  /** The agent's tool that writes files refuses one that is there. */
  onlyCreates?: true
  /** What only some of these programs can. */
  goOn?: (stage: { orvane: Orvane; model: ScriptedModel; cwd: string }) => Promise<void>
}

type Orvane = Awaited<ReturnType<typeof startOrvaneWith>>

export const chatStory = 'a chat and a terminal, resumed, and their stored conversations'

export async function runChatStory(peer: CompletionsAgent): Promise<void> {
  const { id } = peer
  const program = installPinned(peer)
  using repository = await createRepository()
  const file = join(repository.path, 'hello.txt')
  await using model = await startModel(file, peer.dialects)
  await using orvane = await startOrvaneWith({ id, program, ...peer.setUp(model.address) })
  const { agent, app } = orvane.client

  assert.partialDeepStrictEqual(await agent.listAdapters(), [{ id, installed: true }])
  assert(await agent.isAdapterAuthenticated(id))
  assert((await agent.getAdapterAuthMethods(id)).some(({ type }) => type === 'terminal'))
  assert((await agent.getAdapterCapabilities(id))?.configOptionsByModel[defaultModelKey]?.length)
  await app.addTrustedFolder(repository.path)
  const initialPrompt = `${writeWord} the file`
  const { sessionId } = await agent.startSession({ adapterId: id, worktreePath: repository.path, initialPrompt })
  // A program that asks for nothing would never send this update, so waiting for it would run into
  // the timeout. Where it does ask, the file must not exist before the answer.
  if (peer.permission !== 'none') {
    const { requestId, options } = await orvane.waitForUpdate(sessionId, 'permission_request')
    assert(!existsSync(file))
    const { optionId } = options.find(({ kind }) => kind === 'allow_once')!
    await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
  }
  await orvane.waitForUpdate(sessionId, 'turn_complete')
  assert.equal(readFileSync(file, 'utf8'), writtenText)
  assert(JSON.stringify(await orvane.updatesOf(sessionId)).includes(closingSentence))
  console.log('  chats, and writes its file')

  await agent.stopSession(sessionId, { force: true })
  await orvane.server.restart()
  await agent.reconnectSession(sessionId)
  await agent.sendPrompt(sessionId, 'Second question')
  await orvane.waitForUpdate(sessionId, 'turn_complete', 2)
  // The fallback keeps each entry a string, as `JSON.stringify(undefined)` would give undefined.
  const sent = model.requests.map(({ body }) => JSON.stringify(body.messages ?? ''))
  // Both texts must be in the same request. The second question alone would also be there if the
  // agent had begun a fresh conversation instead of resuming.
  assert(sent.some((messages) => messages.includes('Second question') && messages.includes(writeWord)))
  console.log('  resumes')

  // The program still runs, and has its store open.
  const home = { HOME: orvane.server.home }
  // The host has only `accountEnv`, and the cast hides the rest, so an adapter step that needs
  // another member of the host would find undefined here.
  const adapter = peer.createAdapter({ accountEnv: () => home } as unknown as AdapterHost)
  const stores = [{ accountId: null, env: home }]
  const listed = await adapter.listExternalSessions!(repository.path, stores)
  // Any entry with a title will do, and its id is then the key for the three lookups that follow:
  // the shallow list, the direct find and the transcript path.
  const stored = listed.find(({ title }) => title)
  assert(stored, JSON.stringify(listed))
  const same = { sessionId: stored.sessionId, cwd: repository.path }
  assert.partialDeepStrictEqual(await adapter.listExternalSessionsShallow!(stores, { sinceMs: 0, cap: 5 }), [same])
  assert.partialDeepStrictEqual(await adapter.findExternalSession!(stored.sessionId, stores), same)
  const path = await adapter.externalTranscripts!.locate!(stored.sessionId, repository.path, null)
  const conversation = { adapterId: id, conversationId: stored.sessionId, path: path! }
  const { updates: replayed } = await readConversation(conversation)
  // A partial match, so fields not named here are ignored. The second user message comes from the
  // prompt sent after the restart, which shows that both turns are in one stored conversation.
  assert.partialDeepStrictEqual(replayed, [
    { update: { sessionUpdate: 'user_message_chunk' } },
    { update: { content: [{ type: 'diff', newText: writtenText }] } },
    { update: { status: 'completed' } },
    { update: { content: { text: closingSentence } } },
    { update: { sessionUpdate: 'user_message_chunk' } },
  ])
  adapter.disposeHistory?.()
  console.log('  its conversation is listed, titled and replayed while the program runs')

  const inTerminal = { orvane, model, adapterId: id, worktreePath: repository.path, file, permission: peer.permission }
  await workInTerminal({ ...inTerminal, hidesFailures: peer.hidesFailures })
  const offered = model.requests.filter(({ body }) => JSON.stringify(body).includes('Resumed question'))
  // Checked only for adapters that bring the workspace tools into a terminal. The pattern allows a
  // prefix within the name, so `"name":"mcp_orvane_x"` matches, but it can't run past the closing
  // quote into another field.
  assert(
    !adapter.terminalWorkspaceMcp || /"name":"[^"]*orvane/.test(JSON.stringify(offered.map(({ body }) => body.tools))),
  )
  await agent.transcriptSearchOpened()
  const isFound = async () => (await agent.searchTranscripts({ query: 'Resumed question' })).sessions.length > 0
  // Polled, because the terminal's conversation need not be searchable at once.
  await waitUntil(isFound, { what: 'the search to find the terminal', timeoutMs: 60_000 })
  await goFromChatToTerminalAndBack(inTerminal)

  if (peer.permission !== 'none') {
    const onlyCreates = peer.onlyCreates ?? false
    await allowForSession({ orvane, adapterId: id, worktreePath: repository.path, file, onlyCreates })
  }

  if (adapter.supportsMultiAccount) {
    // Without `force` this throws if the file is missing, so the earlier steps must have left it.
    // The same prompt then writes it anew.
    rmSync(file)
    const { id: accountId } = await agent.createClaudeAccount(id, 'Second', 'isolated')
    const second = await agent.startSession({ adapterId: id, accountId, worktreePath: repository.path, initialPrompt })
    // Unconditional, so an adapter with several accounts must belong to a peer that asks for
    // permission.
    await orvane.waitForUpdate(second.sessionId, 'permission_request')
    // `stores` names only the null account. A cap of 50 leaves room for a stray entry to show up,
    // where 5 might cut it off.
    const ofOwnLogin = await adapter.listExternalSessionsShallow!(stores, { sinceMs: 0, cap: 50 })
    const { conversationId } = (await agent.listSessions()).find((session) => session.id === second.sessionId)!
    // The id must exist first, or searching the entries for it would prove nothing.
    assert(conversationId && ofOwnLogin.every((entry) => !JSON.stringify(entry).includes(conversationId)))
    await agent.stopSession(second.sessionId, { force: true })
    // Needed a second time, as the listing above used the history again after the first disposal.
    adapter.disposeHistory?.()
    console.log('  keeps a second account apart')
  }
  await peer.goOn?.({ orvane, model, cwd: repository.path })
}
