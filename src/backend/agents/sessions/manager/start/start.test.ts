/*
 * Checks how sessions start, fail, and go on later, by driving a manager from the test kit whose
 * agent follows a script. Most tests start a session, wait with settled or waitUntil for a state,
 * and then compare three things: the answer, the stored rows, and the requests that the agent
 * received. Prompts such as "say hello" make the scripted agent answer with those words. Where a
 * past is needed that no start could make, a test saves rows straight to the database before it
 * asks the manager or one of its helpers.
 */
import { existsSync, mkdirSync, renameSync, writeFileSync, rmSync } from 'node:fs'
import { describe, expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { chooseResumeAccount } from '../reconnect/resume-account.ts'
import { hasConversation } from '../records/stored-conversation.ts'
import { noTranscriptFiles } from '../testing/quiet-ports.ts'
import { openTestManager, scripted, transcript } from '../testing/test-manager.ts'
import { launchKindOf } from './launch-chat.ts'

const at = '2026-01-01T00:00:00.000Z'
/**
 * The base for rows that are saved without a start. Tests spread it and replace what they need;
 * those that keep the id 's' look the session up by it later.
 */
const row = { id: 's', adapterId: scripted, createdAt: at, lastActiveAt: at, worktreePath: '/' }

// The options overlap on purpose. The first case also has a handle and the fork mode, so it shows
// that reattaching wins over both; the second shows that a fork needs no handle.
test.each([
  { kind: 'orbiter-reattach', options: { orbiterReattach: true, resumeHandle: 'c', resumeMode: 'fork' } },
  { kind: 'fork', options: { resumeMode: 'fork' } },
  { kind: 'resume', options: { resumeHandle: 'c' } },
  { kind: 'new', options: {} },
] as const)('a launch with $options is a $kind', ({ kind, options }) => {
  expect(launchKindOf(options)).toBe(kind)
})

describe('a start', () => {
  test('asked for twice makes one session, and its id is taken from then on', async () => {
    const { manager, folder, agent } = openTestManager()
    const request = { adapterId: scripted, worktreePath: folder, sessionId: crypto.randomUUID() }
    // The second request is a copy, so it's found equal by its content and not by identity. The
    // first call has noted its start before it waits for anything, which is why the second one
    // gets the same pending answer.
    const answers = await Promise.all([manager.startSession(request), manager.startSession({ ...request })])
    expect(answers).toEqual([{ sessionId: request.sessionId }, { sessionId: request.sessionId }])
    expect(agent.received('session/new')).toHaveLength(1)
    // Once the start has settled it's no longer pending, so the very same request now counts as a
    // new one and meets a taken id.
    await expect(manager.startSession(request)).rejects.toThrow('already')
    // With no id a fresh one is made for each request, so the last two refusals come from the
    // folder and the adapter and not from the id that is taken.
    const refused = { ...request, sessionId: undefined }
    await expect(manager.startSession({ ...refused, sessionId: '../up' })).rejects.toThrow('UUID')
    await expect(manager.startSession({ ...refused, worktreePath: '' })).rejects.toThrow('folder')
    await expect(manager.startSession({ ...refused, adapterId: 'none' })).rejects.toThrow('Unknown adapter: none')
    // A deleted id is checked before a taken one, so the message tells of the deletion.
    await manager.deleteSession(request.sessionId)
    await expect(manager.startSession(request)).rejects.toThrow('was deleted')
  })

  test('in a terminal is refused when its rights cannot be passed on, and not for what only chats have', async () => {
    // Answers with the strategies of the stored rows and the refusal, if there was one. The check
    // runs before the row is saved, so a refused start shows an empty list.
    async function startWith(more: Partial<AgentAdapter>, overrides: LaunchOverrides) {
      const adapter = { terminalCommand: 'a', defaultStrategy: 'terminal', ...more } as const
      const { manager, folder, db } = openTestManager({ adapter })
      // Only a first turn from the composer, without a preset or a source session, has its
      // overrides checked for a terminal.
      const request = { adapterId: scripted, worktreePath: folder, composerFirstTurn: true, overrides }
      const refusal = await manager.startSession(request).then(
        () => undefined,
        (err: Error) => err.message,
      )
      return [db.getAllSessionMetadata().map(({ strategy }) => strategy), refusal]
    }
    // An adapter with modeLevels treats its modes as rights, and only then is the mode among what
    // a terminal has to accept.
    const withRights = { modeLevels: { launchAs: {}, modes: { plan: { rank: 0 } } } }
    expect(await startWith(withRights, { modeId: 'plan' })).toEqual([[], expect.stringContaining('no "mode"')])
    // Of the overrides only the model and the mode are checked, so the option "fast" doesn't stop
    // the start.
    expect(await startWith(withRights, { configOverrides: { fast: true } })).toEqual([['terminal'], undefined])
    // This adapter has no modeLevels, so its mode is no right and isn't checked.
    expect(await startWith({}, { modeId: 'long thoughts' })).toEqual([['terminal'], undefined])
  })

  test('in a folder waits until the person trusts that one, and its agent goes on only while they do', async () => {
    const { manager, context, folder, db, agent } = openTestManager()
    const { id } = db.addFsResource({ kind: 'folder', path: folder, name: 'plain' })
    const request = { adapterId: scripted, repoId: id, worktreePath: folder }
    const refusal = { code: 'REPO_UNTRUSTED', data: { locations: [{ kind: 'folder', id }] } }
    await expect(manager.startSession(request)).rejects.toMatchObject(refusal)
    // The row was saved before the folder was checked. As the folder never opened and no prompt
    // waits, 0 <= 0 holds and the start is discarded together with its row.
    expect(db.getAllSessionMetadata()).toEqual([])
    db.updateFsResource(id, { trusted: true })
    const { sessionId } = await manager.startSession(request)
    // The agent is running by now, so this shows that trust is asked for again at each prompt and
    // not just at the start.
    db.updateFsResource(id, { trusted: false })
    await expect(manager.sendPrompt(sessionId, { text: 'Go on' })).rejects.toMatchObject(refusal)
    expect(context.delivery.inboxWakeStatus(sessionId)).toBe('dormant')
    await manager.terminate(sessionId)
    await expect(manager.reconnectSession(sessionId)).rejects.toMatchObject(refusal)
    db.updateFsResource(id, { trusted: true })
    await manager.reconnectSession(sessionId)
    // The refused "Go on" wasn't queued either: reconnecting with trust restored sends the agent
    // nothing.
    expect(agent.received('session/prompt')).toEqual([])
  })

  test('in a folder leaves its agent none of the prompts that still wait when the person no longer trusts it', async () => {
    const { manager, folder, db, agent, settled } = openTestManager()
    const { id: repoId } = db.addFsResource({ kind: 'folder', path: folder, name: 'plain', trusted: true })
    const { sessionId } = await manager.startSession({ adapterId: scripted, repoId, worktreePath: folder })
    // Keeps the agent busy for 300 ms, so that the next prompt has to queue behind this one.
    await manager.sendPrompt(sessionId, { text: promptOf({ do: 'wait', ms: 300 }) })
    await settled(sessionId, 'running')
    // Not awaited yet, because the trust has to be withdrawn while this prompt still waits for the
    // running turn to end.
    const later = manager.sendPrompt(sessionId, { text: 'Go on' })
    db.updateFsResource(repoId, { trusted: false })
    await settled(sessionId, 'unread')
    await later
    // The one request is the prompt that was already running. The queued one stays in the database
    // and isn't lost.
    expect(agent.received('session/prompt')).toHaveLength(1)
    expect(db.getSessionPendingPrompts(sessionId)).toMatchObject([{ text: 'Go on' }])

    db.updateFsResource(repoId, { trusted: true })
    await manager.sendPrompt(sessionId, { text: 'And then stop' })
    await waitUntil(() => agent.received('session/prompt').length > 1, { what: 'the prompts' })
    // The new prompt takes the waiting one along: both arrive in the second request, the older
    // words first.
    expect(JSON.stringify(agent.received('session/prompt')[1])).toMatch(/Go on.*And then stop/)
  })

  test('gives the agent the folders of its task, without those that were taken out of it', async () => {
    // The agent has to announce this capability in its answer to initialize for the test to find
    // the folders in session/new.
    const sessionCapabilities = { additionalDirectories: {} }
    const script = { initialize: { agentCapabilities: { sessionCapabilities } } }
    const { manager, folder, db, agent } = openTestManager({ script })
    const { id: taskId } = db.createTask({ name: 'Doors', prompt: '' })
    for (const name of ['kept', 'archived']) {
      const { id } = db.addFsResource({ kind: 'folder', path: `${folder}/${name}`, name })
      db.bindTaskFsResource(taskId, id)
      if (name === 'archived') db.setFsBindingState(taskId, id, 'archived')
    }
    await manager.startSession({ adapterId: scripted, taskId, worktreePath: folder })
    // The session's own folder isn't listed here, as it's where the agent works anyway; only the
    // other active folder of the task is.
    expect(agent.received('session/new')[0]!.params.additionalDirectories).toEqual([`${folder}/kept`])
  })

  test('without a sign-in leaves nothing behind', async () => {
    const { manager, context, folder, db } = openTestManager({ script: { needsSignIn: true } })
    const request = { adapterId: scripted, worktreePath: folder, initialPrompt: 'say hello' }
    const told = new Set<string>()
    // Listens before the start, since a state that is announced during it would be missed
    // otherwise.
    context.events.on('state-changed', ({ state }) => told.add(state))
    await expect(manager.startSession(request)).rejects.toThrow(AdapterAuthRequiredError)
    // Pages would take it for a session that is there, and give up the draft that it was started from.
    expect(told).not.toContain('errored')
    // The request had a first prompt, so up to one waiting prompt counts as its own and doesn't
    // keep the session. Both the list of the manager and the database have to be empty.
    expect([manager.listSessions(), db.getAllSessionMetadata()]).toEqual([[], []])
  })

  test('without a sign-in keeps what was written to the session meanwhile', async () => {
    const { manager, context, agent, folder, db, settled } = openTestManager({ script: { needsSignIn: true } })
    const sessionId = crypto.randomUUID()
    const request = { adapterId: scripted, worktreePath: folder, sessionId, initialPrompt: 'say hello' }
    const started = manager.startSession(request)
    // From here on the session has its row and its chat, so a prompt can reach it while the
    // sign-in is still failing.
    await waitUntil(() => context.live.acp.has(sessionId), { what: 'the chat' })
    // Beside others that are starting, it has its name already.
    expect(manager.findSessionRecord(sessionId)?.label).toBe('Say hello')
    // This makes two waiting prompts where only the first one belongs to the request. 2 <= 1 is
    // false, so the start isn't discarded and the request is answered instead of failing.
    await manager.sendPrompt(sessionId, { text: 'say the moon is full' })
    expect(await started).toEqual({ sessionId, promptRetained: true })
    expect(manager.findSessionRecord(sessionId)).toMatchObject({ state: 'errored', lastError: { code: 'auth_failed' } })

    // The scripted agent takes this file as its sign-in. It has to be there before the manager is
    // told, because that makes the session go on at once.
    writeFileSync(`${agent.folder}/signed-in`, '')
    manager.noteSignInRecovered(scripted, null)
    await settled(sessionId, 'unread')
    // Nobody sent anything again, yet no prompt is left waiting.
    expect(db.getSessionPendingPrompts(sessionId)).toEqual([])
  })

  test('that the person stops keeps the prompt, so that nobody sends it again', async () => {
    const { manager, context, folder } = openTestManager()
    const sessionId = crypto.randomUUID()
    const request = { adapterId: scripted, worktreePath: folder, sessionId, initialPrompt: 'say hello' }
    const started = manager.startSession(request)
    await waitUntil(() => context.live.acp.has(sessionId), { what: 'the chat' })
    await manager.stopSession(sessionId)
    // The stop comes after the folder was opened and is no missing sign-in, so the start answers
    // instead of throwing. promptRetained tells whoever asked that the session still holds the
    // prompt.
    expect(await started).toEqual({ sessionId, promptRetained: true })
  })

  test('whose agent is broken keeps the prompt until there is one that works', async () => {
    const adapter: Partial<AgentAdapter> = {}
    const setup = openTestManager({ adapter })
    const { manager, db, folder, agent, settled } = setup
    const task = db.createTask({ name: 'Doors', prompt: 'Mend them' })
    db.addTaskFile({ taskId: task.id, kind: 'markdown', title: 'Keys', content: 'Under the mat.' })
    const source = { adapterId: scripted, worktreePath: folder, initialPrompt: 'say the moon is full' }
    const { sessionId: sourceSessionId } = await manager.startSession(source)
    await settled(sourceSessionId, 'unread')
    // Nothing was put at this path, so launching it fails as a missing program.
    const program = `${folder}/agent`
    // Taken from the scripted agent so that the working command can be put back later.
    const { command, args } = agent
    const launching = setup.context.chat.launchCommands
    const build = vi
      .spyOn(launching, 'buildLaunchCommand')
      .mockReturnValue({ command: program, args: [], env: {} } as never)
    const started = await manager.startSession({
      adapterId: scripted,
      worktreePath: folder,
      initialPrompt: 'say hello',
      taskId: task.id,
      sourceSessionId,
    })
    const { sessionId } = started
    // A broken agent doesn't fail the request. The answer still has an id, and the reason is in
    // the session's record.
    expect(started).toEqual({ sessionId, promptRetained: true })
    expect(manager.findSessionRecord(sessionId)).toMatchObject({
      state: 'errored',
      lastError: { code: 'binary_missing' },
    })

    build.mockReturnValue({ command, args, env: {} } as never)
    await manager.reconnectSession(sessionId)
    await settled(sessionId, 'unread')
    // The prompt wasn't sent again by the test: the reconnect alone delivers what was retained.
    expect(transcript(setup, sessionId)).toContain('agent: hello')
    const record = manager.findSessionRecord(sessionId)
    expect(record).toMatchObject({ process: { pid: expect.any(Number) as number }, sourceSessionId })
    expect(record).not.toHaveProperty('lastError')

    await manager.sendPrompt(sessionId, { text: 'say more' })
    await waitUntil(() => transcript(setup, sessionId).includes('agent: more'), { what: 'the next answer' })
    // The first request is skipped because it belongs to the source session, which used the same
    // agent.
    const [, first, next] = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
    // The failed launch must not use up the context. The first prompt that arrives has the task's
    // file, then the excerpt of the source, then the person's words.
    expect(first).toMatch(/Keys.*the moon is full.*say hello/)
    // The context goes along once; later prompts have only their own text.
    expect(next).not.toMatch(/Keys|the moon is full/)
  })

  test.each([
    { how: 'itself', isDirect: true },
    { how: 'by way of one that got no prompt', isDirect: false },
  ])('tells the agent what was said in the session that it goes on from, $how', async ({ isDirect }) => {
    const { manager, folder, settled, agent, db } = openTestManager()
    const start = (request: object) => manager.startSession({ adapterId: scripted, worktreePath: folder, ...request })
    const source = await start({ initialPrompt: 'say the moon is full' })
    await settled(source.sessionId, 'unread')
    // The indirect case puts a session without any prompt in between. The start steps over it to
    // the one it came from itself.
    const shown = isDirect ? source : await start({ sourceSessionId: source.sessionId })
    const { sessionId } = await start({
      initialPrompt: 'say yes',
      sourceSessionId: shown.sessionId,
      startedBySessionId: source.sessionId,
      startedAs: 'reviewer',
      forkedFromSessionId: 'gone',
    })
    await settled(sessionId, 'unread')
    // The session in between sent no prompt, so the second request is the new session's in both
    // cases.
    const [, second] = agent.received('session/prompt')
    expect(JSON.stringify(second!.params.prompt)).toContain('the moon is full')
    expect(manager.findSessionRecord(sessionId)).toMatchObject({
      sourceSessionId: source.sessionId,
      startedBySessionId: source.sessionId,
      startedAs: 'reviewer',
    })
    expect(db.sessionRelationships.listFor(sessionId)).toHaveLength(1)
  })

  test('tells the agent also what was said to a program in its terminal', async () => {
    // Wraps an older inbox block around the words, as a prompt with injected context has it. Only
    // the person's part may be passed on.
    const { text } = injectContextBlock('<orvane-inbox>Old news</orvane-inbox>', 'The moon is full')
    const chunk = (sessionUpdate: 'agent_message_chunk' | 'user_message_chunk', words: string) => {
      const update = { sessionUpdate, content: { type: 'text' as const, text: words } }
      return { type: 'session_update' as const, update }
    }
    // Marks a chunk as part of a helper's work by the id of its parent tool use. Such chunks are
    // no words of the person or the main agent.
    const ofSubagent = (...said: Parameters<typeof chunk>) => {
      const { type, update } = chunk(...said)
      return { type, update: { ...update, _meta: { claudeCode: { parentToolUseId: 'helper' } } } }
    }
    // Each program's transcript tells in one way or the other what the person said.
    const updates = [
      { type: 'user_prompt' as const, text },
      chunk('agent_message_chunk', 'It is'),
      chunk('user_message_chunk', text.replace('moon', 'cup')),
      ofSubagent('user_message_chunk', 'Count the stars'),
      ofSubagent('agent_message_chunk', 'Seven stars'),
    ]
    const log = updates.map((update, index) => ({ seq: index + 1, update, at }))
    const read = async () => ({ epoch: 'file', log, transcriptStatus: 'ok', transcriptTruncated: false })
    const { manager, folder, settled, agent, db } = openTestManager({
      adapter: { externalTranscripts: {} },
      options: { transcripts: { ...noTranscriptFiles, read, locate: async () => undefined, readWhole: read } },
    })
    // Gives the terminal session a source to fall back to. Were its transcript not read, the start
    // would take it for unwritten and go on from this empty one, and the words would be missing.
    db.saveSessionMetadata({ ...row, id: 'before' })
    // Its hooks were silent, so only the transcript knows that there was a prompt.
    db.saveSessionMetadata({ ...row, strategy: 'terminal', resumeHandle: 'c', sourceSessionId: 'before' })
    const request = { adapterId: scripted, worktreePath: folder, initialPrompt: 'say yes', sourceSessionId: row.id }
    const { sessionId } = await manager.startSession(request)
    await settled(sessionId, 'unread')
    const prompt = JSON.stringify(agent.received('session/prompt')[0]!.params.prompt)
    expect(prompt).toContain('The moon is full')
    expect(prompt).toContain('The cup is full')
    expect(prompt).not.toMatch(/Old news|stars/)
  })
})

test('a session whose worktree is missing goes on once it is back', async () => {
  const first = openTestManager()
  const place = `${first.folder}/place`
  mkdirSync(place)
  const { sessionId } = await first.manager.startSession({
    adapterId: scripted,
    worktreePath: place,
    initialPrompt: 'say one',
  })
  await first.settled(sessionId, 'unread')
  // Clears the unread mark of the first answer, so that the unseen mark expected further down can
  // only come from the failure.
  first.context.live.require(sessionId).markRead()
  const { manager, settled, db } = await first.restart()

  renameSync(place, `${place}-away`)
  // A file in the folder's place shows that it isn't enough for the path to exist: it has to be a
  // directory.
  writeFileSync(place, 'A file is no place to work in.')
  await expect(manager.sendPrompt(sessionId, { text: 'say two' })).rejects.toThrow('no longer exists on disk')
  expect(manager.findSessionRecord(sessionId)).toMatchObject({
    state: 'errored',
    lastError: { code: 'worktree_missing' },
    resumableOnceWorktreeBack: true,
    unseen: true,
  })
  rmSync(place)
  renameSync(`${place}-away`, place)
  // Listing the sessions is enough to notice that the folder is back. The failure disappears from
  // the record and from the stored row before anything is reconnected.
  const [record] = manager.listSessions()
  expect(record).toMatchObject({ state: 'disconnected' })
  expect([record!.lastError, record!.unseen, db.getSessionMetadata(sessionId)?.lastTerminalError]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  await manager.reconnectSession(sessionId)
  await settled(sessionId, 'unread')
  // The prompt that was refused while the folder was missing had been kept, and the reconnect
  // delivers it.
  expect(transcript({ db }, sessionId)).toContain('agent: two')
})

test('queued prompts come back with their attachments, also with one whose disk is away', () => {
  const { context, db, folder, lines } = openTestManager()
  const file = { name: 'a.txt', mimeType: 'text/plain', path: `${folder}/a.txt` }
  writeFileSync(file.path, 'a')
  db.saveSessionMetadata(row)
  const inline = { name: 'old.txt', mimeType: 'text/plain', data: Buffer.from('old').toString('base64') }
  // Each key serves as both the id and the text of a prompt. The first has neither text nor
  // attachments, and it's the only one that doesn't come back.
  const attachments = {
    '': [],
    vanished: [file, { ...file, path: `${folder}/gone.txt` }],
    older: [file, inline],
    odd: [file, { name: 'x' }],
    many: Array.from({ length: 21 }, () => file),
  }
  const stored = Object.entries(attachments).map(([promptId, list], position) => ({
    promptId,
    position,
    text: promptId,
    attachments: list as never,
    afterTurn: true as const,
  }))
  db.replaceSessionPendingPrompts('s', stored)

  const { prompts, hasRows } = context.prompts.restoreQueuedPrompts('s')
  expect(hasRows).toBe(true)
  const rest = { afterTurn: true }
  // The older form has its data inline. Restoring writes that to a file, whose path isn't known
  // beforehand beyond the name in it.
  const made = { name: 'old.txt', mimeType: 'text/plain', path: expect.stringContaining('old.txt') as string }
  expect(prompts).toEqual([
    { promptId: 'vanished', text: 'vanished', attachments: attachments.vanished, ...rest },
    { promptId: 'older', text: 'older', attachments: [file, made], ...rest },
    { promptId: 'odd', text: 'odd', ...rest },
    { promptId: 'many', text: 'many', attachments: attachments.many, ...rest },
  ])
  expect(existsSync(prompts[1]!.attachments![1]!.path)).toBe(true)
  expect(lines.filter(({ message }) => message.startsWith('discarding'))).toHaveLength(1)
  // The stored row is rewritten too, so the inline data is turned into a file only once. Its index
  // is 1 because the empty prompt is gone.
  expect(db.getSessionPendingPrompts('s')[1]).toMatchObject({ attachments: [file, made] })

  // The id "gone" isn't queued and changes nothing; the transcript gets a single note for the
  // call.
  context.prompts.dropQueuedPrompts('s', 'removed', ['odd', 'gone'])
  expect(db.getSessionPendingPrompts('s').map(({ promptId }) => promptId)).toEqual(['vanished', 'older', 'many'])
  expect(transcript({ db }, 's')).toEqual(['dropped: removed'])
})

describe('the account of a resumed conversation', () => {
  // Null stands for the program's own login. That one holds only the conversation "general", and
  // an account holds only "own".
  const listIds = (accountId: string | null) => new Set(accountId === null ? ['general'] : ['own'])
  const adapter = { supportsMultiAccount: true, accountTranscripts: { listIds } }

  test.each([
    { name: 'is the stored one', resumeHandle: 'own', account: 'work' },
    { name: 'stays when nobody has the conversation', resumeHandle: 'lost', account: 'work' },
    { name: 'is the program’s own login when only that has it', resumeHandle: 'general', account: null },
  ])('$name', async ({ resumeHandle, account }) => {
    const { context, db } = openTestManager({ adapter })
    db.saveSessionMetadata({ ...row, accountId: 'work', resumeHandle })
    expect(await chooseResumeAccount(context, db.getSessionMetadata('s')!)).toBe(account)
    expect(db.getSessionMetadata('s')!.accountId).toBe(account)
  })

  test('has to be proven where nobody knows it', async () => {
    const proof = { accountId: 'work', assertCurrent: vi.fn<() => void>() }
    // Finds no proof at first, and the choice is refused rather than guessed, although the account
    // listing would know the handle.
    const proveConversation = vi.fn<() => Promise<typeof proof | undefined>>(async () => undefined)
    const { context, db } = openTestManager({ adapter, options: { proveConversation } })
    db.saveSessionMetadata({ ...row, accountUnknown: true, resumeHandle: 'own' })
    // Reads the row anew on each call, since a successful choice changes it.
    const choose = () => chooseResumeAccount(context, db.getSessionMetadata('s')!)
    await expect(choose()).rejects.toMatchObject({ code: 'account_unknown' })
    proveConversation.mockResolvedValue(proof)
    expect(await choose()).toBe('work')
    expect(db.getSessionMetadata('s')).toMatchObject({ accountId: 'work', accountUnknown: false })
  })
})

test('a transcript of the agent’s own is a conversation, and the session remembers it', async () => {
  const locate = vi.fn<() => string | undefined>(() => '/transcript')
  const { context, db } = openTestManager({ adapter: { externalTranscripts: { locate } } })
  db.saveSessionMetadata({ ...row, resumeHandle: 'c', hostStarted: false })
  const ask = () => hasConversation(context, db.getSessionMetadata('s')!)
  expect([await ask(), await ask()]).toEqual([true, true])
  // The first answer is stored as hasMessages, so the second comes from the row and doesn't look
  // for the transcript again.
  expect(locate).toHaveBeenCalledTimes(1)
  expect(db.getSessionMetadata('s')).toMatchObject({ hasMessages: true, hostStarted: true })
  // This row has no resume handle and no messages, so there is nothing that could be a
  // conversation.
  db.saveSessionMetadata({ ...row, id: 'empty' })
  expect(await hasConversation(context, db.getSessionMetadata('empty')!)).toBe(false)
})

test('sessions that rest on a missing sign-in go on after it, those of other accounts do not', async () => {
  const { manager, context, folder, settled } = openTestManager()
  const ids = []
  for (let count = 0; count < 2; count++) {
    const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder })
    ids.push(sessionId)
  }
  const [blocked, fine] = ids as [string, string]
  // Kept to compare by identity: a session that is started again gets another object, and one that
  // is left alone keeps this.
  const before = context.live.acp.get(blocked)!
  // The agent had started without trouble, so the sign-in goes missing during a turn here and not
  // at the launch.
  await manager.sendPrompt(blocked, { text: JSON.stringify({ do: 'fail', code: -32000, message: 'Please sign in' }) })
  await settled(blocked, 'errored')
  manager.noteSignInRecovered('another', null)
  expect(context.live.acp.get(blocked)).toBe(before)
  const untouched = context.live.acp.get(fine)
  manager.noteSignInRecovered(scripted, null)
  await settled(blocked, 'idle')
  expect(manager.findSessionRecord(blocked)).toMatchObject({ authRecovered: true })
  // The healthy session uses the same adapter and account, yet its agent wasn't started again, as
  // it didn't rest on the sign-in.
  expect(context.live.acp.get(fine)).toBe(untouched)
})
