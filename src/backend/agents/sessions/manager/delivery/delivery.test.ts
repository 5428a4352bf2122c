/*
 * Runs the manager against a scripted agent and checks what becomes of prompts, permission
 * answers, read marks and inbox pointers. A test opens a manager in a folder, starts a session and
 * sends prompts whose text tells the agent what to do: speak, hang, die or ask for permission. It
 * then waits for a state of the session and compares what the agent received, what the database
 * stored or what the transcript shows. Several tests restart the back end or kill the agent
 * midway, so the order of sending, waiting and killing is part of what they prove.
 */
import { existsSync } from 'node:fs'
import { describe, expect, test, vi } from 'vitest'
import { methods } from '#backend/agents/adapters/cursor/layout.ts'
import { acpExtensions } from '#backend/agents/adapters/cursor/requests.ts'
import type { AcpExtensions } from '#backend/agents/adapters/members/chat.ts'
import { holdBatch } from '#backend/agents/sessions/chat/queue/prompt-queue.ts'
import { recordOf } from '#common/json/read.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { openTestManager, scripted, transcript, type TestManagerSetup } from '../testing/test-manager.ts'

/**
 * Lets the scripted agent report its own mode: a `_own/mode` notification with modeId 'edit'
 * becomes one mode event for 'edit'. Without a modeId the event would carry the text 'undefined'.
 */
const reportsMode: AcpExtensions = {
  notifications: { '_own/mode': (params) => [{ type: 'mode', modeId: String(recordOf(params)?.modeId) }] },
  requests: {},
}

/**
 * Opens a manager with one started session. `setup` shapes the manager and its agent, and `start`
 * is spread last, so it can add to the start options or replace them.
 */
async function openSession(setup?: TestManagerSetup, start = {}) {
  const opened = openTestManager(setup)
  const { manager, folder, agent } = opened
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder, ...start })
  // A function, so that each call sees what has arrived by then, even after a restart. The
  // parameters are turned into text so that a test can look for a word wherever it stands in the
  // prompt.
  const prompts = () => agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
  // Reads from the manager opened here. After a restart a test has to ask the new manager instead.
  return { ...opened, id, prompts, record: () => manager.findSessionRecord(id)! }
}

test('a page that got no answer sends its prompt again, and the agent gets it once', async () => {
  const first = await openSession()
  const { id, prompts } = first
  // Both sends carry the id 'p' and are under way together, so the second cannot count on the
  // first being finished.
  await Promise.all([1, 2].map(() => first.manager.sendPrompt(id, { text: 'say one', promptId: 'p' })))
  await first.settled(id, 'unread')
  const { manager } = await first.restart()
  await manager.sendPrompt(id, { text: 'say one', promptId: 'p' })
  // The id must be recognised on this way in as well, and after the restart, when nothing but what
  // was stored can tell that 'p' was sent.
  await manager.interruptAndSend(id, { text: 'say one', promptId: 'p' })
  await manager.sendPrompt(id, { text: 'say two', promptId: 'q' })
  // The prompt 'q' serves as a marker. Once it has arrived, a repeated 'p' sent before it would be
  // in the list too, and the exact comparison below would fail.
  await waitUntil(() => prompts().length > 1, { what: 'the next prompt' })
  expect(prompts()).toEqual([expect.stringContaining('one'), expect.stringContaining('two')])
})

test.each([
  { ahead: 'a turn that still runs', road: 'Orbiter' },
  { ahead: 'a prompt that was not sent', road: 'child' },
] as const)('prompts wait in the queue behind $ahead after a restart', async ({ road }) => {
  const first = await openSession({ road })
  const { id } = first
  await first.manager.sendPrompt(id, { text: promptOf({ do: 'hang' }) })
  await first.settled(id, 'running')
  const session = first.context.live.acp.get(id)!
  // On the child road the hanging prompt is put back as held, so that the restart finds an unsent
  // prompt ahead. On the Orbiter road it is left alone as a running turn.
  if (road === 'child') holdBatch(session, [session.inFlightPrompt!.entry], { message: 'No' })
  const { manager, db } = await first.restart()
  await Promise.all(['one', 'two'].map((text) => manager.sendPrompt(id, { text })))
  // Just the last two are compared, which leaves out whatever stands ahead. Both were sent at the
  // same moment and must still keep their order.
  expect(db.getSessionPendingPrompts(id).slice(-2)).toMatchObject([{ text: 'one' }, { text: 'two' }])
})

test('a prompt that interrupts ends the running turn and comes next', async () => {
  const opened = await openSession()
  const { manager, id, settled } = opened
  // An empty interruption with no turn running must do no harm: the next prompt still has to reach
  // the running state.
  await manager.interruptAndSend(id, { text: '' })
  // The hang keeps the turn from ending by itself, so an end can come only from the interruption.
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'On and on.' }, { do: 'hang' }) })
  await settled(id, 'running')
  await manager.interruptAndSend(id, { text: 'say stop' })
  await settled(id, 'unread')
  // The order matters: the old turn is closed as cancelled before the new prompt appears, and the
  // new one ends in the normal way.
  expect(transcript(opened, id).slice(-4)).toEqual([
    'ended: cancelled',
    'user: say stop',
    'agent: stop',
    'ended: end_turn',
  ])
})

test('a prompt that interrupts starts an agent that has just ended', async () => {
  const opened = await openSession()
  const { manager, id, settled, context } = opened
  await manager.sendPrompt(id, { text: promptOf({ do: 'die', code: 3 }) })
  // Waits until the process is gone while the chat is still listed as live. The interruption then
  // meets a chat without an agent and has to start one.
  await waitUntil(() => !context.live.acp.get(id)!.hasAgentProcess(), { what: 'the end of the agent' })
  await manager.interruptAndSend(id, { text: 'say again' })
  await settled(id, 'unread')
  expect(transcript(opened, id)).toContain('agent: again')
})

test.each([{ road: 'Orbiter' }, { road: 'child' }] as const)(
  'a prompt that a dying agent did not read waits for the person ($road)',
  async ({ road }) => {
    const { manager, id, settled, agent } = await openSession({ road }, { initialPrompt: 'say one' })
    await settled(id, 'unread')
    // The process is found through the first prompt, since each received message carries the pid
    // of the agent that got it.
    const { pid } = agent.received('session/prompt')[0]!
    // It takes input, and does nothing with it.
    process.kill(pid, 'SIGSTOP')
    // Sent after the stop and before the kill. An agent that still ran would answer it, and one
    // already dead could not take it in.
    await manager.sendPrompt(id, { text: 'say two' })
    process.kill(pid, 'SIGKILL')
    await settled(id, 'errored')
    // The agent took the prompt without reading it, so the text must be handed back and not
    // counted as sent.
    expect(manager.restoreHeldPrompts(id)).toMatchObject({ text: 'say two' })
  },
)

test('what a person wrote to a sub-agent that has ended stands in the composer', async () => {
  const subagentRelay = {
    resolve: 'bridge-background',
    stop: 'bridge',
    forwardInstruction: () => 'Pass it on.',
  } as const
  // The agent answers that the sub-agent does not run in the background, so there is nobody left
  // to pass the instruction to.
  const answers = { '_orvane/subagent/address': { result: { backgrounded: false } } }
  const { manager, db, folder } = openTestManager({ adapter: { subagentRelay }, script: { answers } })
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder })
  // A draft is there beforehand, to show that the returned text is added to it and does not
  // overwrite it.
  db.setEditorDraft('session', id, 'prompt', 'Then the doors.')
  await manager.sendToSubagent(id, { toolCallId: 'call', name: 'Scout' }, 'Look at the hinges.')
  // The call can return before the search is over. An empty list of pending prompts shows that the
  // instruction is no longer waiting.
  await waitUntil(() => db.getSessionPendingPrompts(id).length === 0, { what: 'the search for it' })
  expect(db.getEditorDraft('session', id, 'prompt')).toBe('Then the doors.\n\nLook at the hinges.')
})

describe('what a prompt tells of its task', () => {
  // Creates a task with one note, 'Keys', and returns start options that tie a session to it.
  // Tests look for that title to see whether the agent was told of the task.
  const openTask = ({ db, folder }: Pick<ReturnType<typeof openTestManager>, 'db' | 'folder'>) => {
    const { id: taskId } = db.createTask({ name: 'Doors', prompt: 'Mend them' })
    db.addTaskFile({ taskId, kind: 'markdown', title: 'Keys', content: 'Under the mat.' })
    return { adapterId: scripted, worktreePath: folder, taskId }
  }

  test('comes with the prompt after a first one that is a command', async () => {
    const opened = openTestManager()
    const { manager, settled, agent } = opened
    const { sessionId: id } = await manager.startSession({ ...openTask(opened), initialPrompt: '/review it' })
    await settled(id, 'unread')
    await manager.sendPrompt(id, { text: 'say two' })
    // Waits for the answer itself, because the session had already been 'unread' after the first
    // turn.
    await waitUntil(() => transcript(opened, id).includes('agent: two'), { what: 'the next answer' })
    const prompts = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
    // The command goes out without the note, and this must not count as having told it: the second
    // prompt brings it.
    expect(prompts).toEqual([expect.not.stringContaining('Keys'), expect.stringContaining('Keys')])
  })

  test('is told again when the agent had ended before the prompt', async () => {
    const opened = openTestManager({ road: 'Orbiter' })
    const { manager, settled, agent, context } = opened
    const { sessionId: id } = await manager.startSession(openTask(opened))
    // Its output stays open, so that its end becomes known only after the prompt.
    await manager.sendPrompt(id, { text: promptOf({ do: 'leave-child', holdsOutput: true }) })
    await settled(id, 'unread')
    // Added after the first turn, so only the second prompt could tell the agent about this note.
    opened.db.addTaskFile({
      taskId: opened.db.getSessionMetadata(id)!.taskId!,
      kind: 'markdown',
      title: 'Lock',
      content: 'It sticks.',
    })
    const { pid } = agent.received('session/prompt')[0]!
    process.kill(pid, 'SIGKILL')
    // On Linux a dead process keeps its entry in /proc until its parent has collected it, so a
    // missing entry shows that the parent knows.
    await waitUntil(() => !existsSync(`/proc/${pid}`), { what: 'its Orbiter to know of its end' })
    await manager.sendPrompt(id, { text: 'say two' })
    await settled(id, 'errored')
    // The update and the prompt were both queued, then held. The last entry of the transcript is
    // left out of the comparison.
    expect(transcript(opened, id).slice(-4, -1)).toEqual(['shared_context_update', 'queued: say two', 'held: 1'])
    // The update never reached an agent, so 'Lock' is still due. 'Keys' is missing from the list
    // because the first prompt had told it, and a list must match in length.
    expect(context.prompts.buildSharedContextBlock(id)).toMatchObject({ rendered: [{ title: 'Lock' }] })
  })

  test('is what the agent does not know yet', async () => {
    const resources = [{ kind: 'folder' as const, id: 'f', path: '/folder', bindingState: 'live' }]
    // Empty at first, so that the resource which appears later is news to a session that has
    // already been prompted.
    const listTaskResources = vi.fn<() => typeof resources>(() => [])
    const opened = openTestManager({ options: { listTaskResources } })
    const { manager, db, folder, context, settled, agent } = opened
    const task = db.createTask({ name: 'Doors', prompt: 'Mend them' })
    const note = db.addTaskFile({ taskId: task.id, kind: 'markdown', title: 'Keys', content: 'Under the mat.' })
    const start = { adapterId: scripted, worktreePath: folder, taskId: task.id }
    const { sessionId: id } = await manager.startSession({ ...start, initialPrompt: 'say one' })
    await settled(id, 'unread')
    expect(JSON.stringify(agent.received('session/prompt')[0]!.params)).toContain('Keys')
    // Neither block has anything to add right after the first prompt told all there was.
    expect([context.prompts.buildSharedContextBlock(id), context.prompts.buildTaskResourcesBlock(id)]).toEqual([
      undefined,
      undefined,
    ])

    db.addTaskFile({ taskId: task.id, kind: 'markdown', title: 'Lock', content: 'It sticks.' })
    // Sent as an interruption, to show that this way carries new context just as a plain prompt
    // does.
    await manager.interruptAndSend(id, { text: 'say two' })
    await waitUntil(() => transcript(opened, id).includes('agent: two'), { what: 'the next answer' })
    expect(JSON.stringify(agent.received('session/prompt')[1]!.params)).toContain('Lock')
    expect(context.prompts.buildSharedContextBlock(id)).toBeUndefined()

    listTaskResources.mockReturnValue(resources)
    db.deleteTaskFile(task.id, note.id, { kind: 'user', sessionId: null })
    // A note that the agent was told about and that is then deleted has to be reported by its id.
    // Nothing is rendered, since 'Lock' was told one prompt earlier.
    expect(context.prompts.buildSharedContextBlock(id)).toMatchObject({
      removedIds: [note.id],
      rendered: [],
      firstTime: false,
    })
    expect(context.prompts.buildTaskResourcesBlock(id)).toMatchObject({
      block: expect.stringContaining('/folder') as string,
    })
    // The task still has the note 'Lock', so an undefined block can come only from taskContext
    // being off.
    const silent = await manager.startSession({ ...start, taskContext: false })
    expect(context.prompts.buildSharedContextBlock(silent.sessionId)).toBeUndefined()
  })
})

describe('an answer to a permission request', () => {
  const options = [
    { optionId: 'yes', name: 'Yes', kind: 'allow_once' as const },
    { optionId: 'no', name: 'No', kind: 'reject_once' as const },
  ]
  // The session starts in 'plan' and may change to 'edit' or 'auto'. The mode 'ask', used in a
  // table below, is not among them.
  const modes = { currentModeId: 'plan', availableModes: ['plan', 'edit', 'auto'].map((id) => ({ id, name: id })) }

  test('counts once, and must be one of those that were offered', async () => {
    const track = vi.fn<(event: string, data: object) => void>()
    const { manager, id, settled, record } = await openSession({ options: { track } })
    await manager.sendPrompt(id, { text: promptOf({ do: 'tool', call: { title: 'Look' }, permission: { options } }) })
    await settled(id, 'waiting')
    const { requestId } = record().pendingRequests![0]!
    const message = `Permission request ${requestId} does not offer option other`
    // A refused option must leave the request open, because the two answers below are given to the
    // same request.
    await expect(manager.answerPermission(id, requestId, 'other')).rejects.toThrow(message)
    // Answers to one request run one after the other, so 'yes' decides and 'no' finds the matter
    // settled. Promise.all keeps the results in the order of the calls.
    const answers = ['yes', 'no'].map((option) => manager.answerPermission(id, requestId, option))
    expect(await Promise.all(answers)).toEqual(['answered', 'already-decided'])
    expect(track).toHaveBeenCalledWith('agentPermissionDecision', expect.objectContaining({ outcome: 'allowed' }))
  })

  test('may hold for the rest of the session, for the same thing alone', async () => {
    const { manager, id, settled, record } = await openSession()
    const run = (command: string) =>
      manager.sendPrompt(id, {
        text: promptOf({
          do: 'tool',
          // Where it runs, some agents tell as its place.
          call: { title: 'Run', kind: 'execute', rawInput: { command }, locations: [{ path: '/' }] },
          permission: { options, unannounced: true },
        }),
      })
    await run('ls')
    await settled(id, 'waiting')
    // The last argument makes the answer hold for the session. Without it the second 'ls' would
    // stop at 'waiting' again.
    await manager.answerPermission(id, record().pendingRequests![0]!.requestId, 'yes', true)
    await settled(id, 'unread')
    await run('ls')
    await settled(id, 'unread')
    // Another program runs the same session.
    await manager.restartSession(id)
    await run('ls')
    await settled(id, 'unread')
    // Title, kind and place are the same as for 'ls', and only the command differs. The earlier
    // answer must therefore not be matched by the place alone.
    await run('rm -r .')
    await settled(id, 'waiting')
    expect(record().pendingRequests).toHaveLength(1)
  })

  // Worked through for a session in 'plan': with from ['plan'] the agent is set to 'edit' and then
  // to the option's own 'auto'. With from ['ask'] the first step falls away. When the agent
  // publishes the change itself, nothing is sent to it, yet 'auto' is stored all the same.
  test.each([
    { name: 'leads to the mode in which the agent works', from: ['plan'], sets: ['edit', 'auto'], stored: 'auto' },
    { name: 'leaves a mode that is none of its own', from: ['ask'], sets: ['auto'], stored: 'auto' },
    { name: 'leaves the mode to an agent that sets it', from: ['ask'], publishes: true, sets: [], stored: 'auto' },
  ])('that approves a plan $name', async ({ from, publishes = false, sets, stored }) => {
    const planReview = {
      implementMode: { fromModeIds: from, modeId: 'edit' },
      approveOptionModes: { yes: { modeId: 'auto', agentPublishesModeUpdate: publishes } },
    }
    const { manager, id, settled, record, agent, db } = await openSession({
      adapter: { planReview },
      script: { session: { modes } },
    })
    const call = { title: 'Plan', kind: 'switch_mode' as const, rawInput: { plan: 'Do it.' } }
    await manager.sendPrompt(id, { text: promptOf({ do: 'tool', call, permission: { options } }) })
    await settled(id, 'waiting')
    await manager.answerPermission(id, record().pendingRequests![0]!.requestId, 'yes')
    // Checked as soon as the answer returns, without waiting for a state, so the modes have to be
    // set as part of answering.
    expect(agent.received('session/set_mode').map(({ params }) => params.modeId)).toEqual(sets)
    expect(db.getSessionMetadata(id)!.overrides).toEqual({ modeId: stored })
  })

  // In both cases the agent reports 'edit' and the session shows it. Only the lasting answer,
  // 'all', may replace the person's stored choice; a single 'yes' leaves 'plan' in place.
  test.each([
    { answer: 'all', kept: 'edit' },
    { answer: 'yes', kept: 'plan' },
  ])('with "$answer" leads to the mode that is shown, and $kept is kept', async ({ answer, kept }) => {
    const all = { optionId: 'all', name: 'Yes, allow all edits during this session', kind: 'allow_always' as const }
    const { manager, id, settled, record, agent, db } = await openSession(
      { script: { session: { modes } }, adapter: { acpExtensions: reportsMode } },
      { overrides: { modeId: 'plan' } },
    )
    const setModes = () => agent.received('session/set_mode').map(({ params }) => params.modeId)
    const call = { title: 'Edit', kind: 'edit', rawInput: { path: 'a' } } as const
    // The permission comes first and the report of the new mode after it, so the report arrives
    // once the request has been answered.
    const steps = promptOf(
      { do: 'tool', call, permission: { options: [...options, all] } },
      { do: 'notify', method: '_own/mode', params: { modeId: 'edit' } },
    )
    await manager.sendPrompt(id, { text: steps })
    await settled(id, 'waiting')
    await manager.answerPermission(id, record().pendingRequests![0]!.requestId, answer)
    await settled(id, 'unread')
    expect(record().currentModeId).toBe('edit')
    // The bridge between would else go on to tell the mode before. Nothing waits until it has been told.
    await waitUntil(() => setModes().length > 1, { what: 'the bridge to be told' })
    // 'plan' comes from the overrides at the start, and 'edit' from passing on the mode that the
    // agent reported.
    expect(setModes()).toEqual(['plan', 'edit'])
    expect(db.getSessionMetadata(id)!.overrides).toEqual({ modeId: kept })
    // Whoever picks another mode is asked again, so nothing else may allow it.
    await manager.setSessionMode(id, 'plan')
    // The same steps run again and must stop for an answer, even where 'all' was chosen before.
    await manager.sendPrompt(id, { text: steps })
    await settled(id, 'waiting')
  })

  test('a plan that the agent holds leads to the mode in which it works only when it is approved', async () => {
    const planReview = { implementMode: { fromModeIds: ['plan'], modeId: 'edit' } }
    const { manager, id, settled, record, agent, db } = await openSession({
      adapter: { planReview, acpExtensions },
      script: { session: { modes } },
    })
    const params = { toolCallId: 'plan', plan: 'Do it.' }
    // Rejecting comes first on purpose. The check at the head of the second round then proves that
    // the rejection set no mode.
    for (const kind of ['reject', 'accept'] as const) {
      expect(agent.received('session/set_mode')).toEqual([])
      await manager.sendPrompt(id, { text: promptOf({ do: 'request', method: methods.plan, params }) })
      await settled(id, 'waiting')
      await manager.answerPlanReview(id, record().pendingRequests![0]!.requestId, { kind })
      await settled(id, 'unread')
    }
    // One entry in all: the approval moves the agent to 'edit' exactly once.
    expect(agent.received('session/set_mode').map((sent) => sent.params.modeId)).toEqual(['edit'])
    expect(db.getSessionMetadata(id)!.overrides).toEqual({ modeId: 'edit' })
  })
})

test('news of a resting session go once the user has seen them, and come back when wanted', async () => {
  const noteSeen = vi.fn<(id: string) => void>()
  const first = await openSession({ options: { noteSeen } })
  await first.manager.sendPrompt(first.id, { text: 'say news' })
  await first.settled(first.id, 'unread')
  // After the restart the marks are changed on a session that rests, so the stored row has to be
  // enough.
  const { manager, db, context } = await first.restart()
  const { id } = first
  const told = vi.fn<() => void>()
  context.events.on('state-changed', told)
  // Marked twice to show that a repeated mark changes nothing and tells nobody.
  for (let time = 0; time < 2; time++) manager.markSessionRead(id)
  expect(db.getSessionMetadata(id)).toMatchObject({ unseen: false, lastState: 'idle' })
  for (let time = 0; time < 2; time++) manager.markSessionUnread(id)
  expect(manager.findSessionRecord(id)).toMatchObject({ unseen: true })
  // Four marks make two announcements, one for read and one for unread, and noteSeen is called
  // once, for the first reading.
  expect([told.mock.calls.length, noteSeen.mock.calls]).toEqual([2, [[id]]])
})

describe('the inbox', () => {
  const pointer = { block: '<orvane-inbox>\nLook.\n</orvane-inbox>', throughId: 1, unread: 1 }
  const server = { port: 1, systemPrompt: '', stop: () => {} }
  const workspaceMcp = {
    open: async () => server,
    callerId: (id: string) => id,
    isParkedForDrain: () => false,
    resumeAfterDrain: async () => {},
  }

  async function openInbox() {
    // A mock, so that a test can empty the inbox later by returning 0.
    const unreadCount = vi.fn<() => number>(() => 1)
    const inbox = { ...noInbox, readsInbox: () => true, unreadCount, pointerFor: () => pointer }
    const opened = await openSession({ options: { inbox } })
    opened.context.chat.workspaceMcp = workspaceMcp
    // The session was started before the workspace server was put in place, so its agent is
    // started anew with it.
    await opened.manager.restartSession(opened.id)
    return { ...opened, unreadCount }
  }

  test('wakes a session that rests or sleeps, and none that is at work or was stopped', async () => {
    const { manager, context, db, id, settled, prompts } = await openInbox()
    const wake = () => context.delivery.deliverInboxPointer(id)
    // Two wakes at the same moment must lead to one prompt; the second is skipped and not queued.
    expect(await Promise.all([wake(), wake()])).toEqual(['dispatched', 'skipped'])
    // Either state will do, as a turn that only reads the inbox need not leave news for the user.
    await settled(id, 'unread', 'idle')
    await manager.sendPrompt(id, { text: promptOf({ do: 'wait', ms: 200 }) })
    await settled(id, 'running')
    expect(await wake()).toBe('skipped')
    await settled(id, 'unread')
    // Ends the agent and takes the chat out of the live ones, so the session sleeps. This is not
    // the same as stopSession below, after which a wake is refused.
    await context.live.require(id).teardown('stop')
    context.live.acp.delete(id)
    const task = db.createTask({ name: 'Doors', prompt: 'Mend them' })
    db.updateSessionMetadata(id, { taskId: task.id })
    // Nobody sees what goes on in an archived task.
    db.archiveTask(task.id)
    expect(await wake()).toBe('skipped')
    // With the task active again the same sleeping session can be woken, so the refusal before was
    // due to the archive alone.
    db.setTaskStatus(task.id, 'active')
    expect(await wake()).toBe('dispatched')
    await waitUntil(() => prompts().length > 2, { what: 'the prompt that woke it' })
    await manager.stopSession(id)
    expect(await wake()).toBe('skipped')
    const withWork = prompts().map((text) => text.includes('wait'))
    // Exactly three prompts arrived: a pointer, the work and a pointer. Had one of the skipped
    // wakes got through, the list would be longer.
    expect(withWork).toEqual([false, true, false])
  })

  test('is read at once when the user wants it', async () => {
    const { manager, id, settled, unreadCount } = await openInbox()
    // The second request finds the first still under way and says so, without sending another
    // pointer.
    expect(await Promise.all([manager.readInboxNow(id), manager.readInboxNow(id)])).toEqual([
      'sent',
      'already-on-its-way',
    ])
    await settled(id, 'unread', 'idle')
    // With nothing unread, even an explicit wish to read the inbox sends no prompt.
    unreadCount.mockReturnValue(0)
    expect(await manager.readInboxNow(id)).toBe('nothing-unread')
  })
})
