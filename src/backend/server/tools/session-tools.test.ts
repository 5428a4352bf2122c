/*
 * Runs scripted agents that use the session, inbox and task tools on one another, and checks what
 * each side gets to see. A prompt built with promptOf lists the steps its agent will take, so a
 * child can report, hang or call tools itself. The connection returned by launch or connectTools
 * acts as one agent, while root looks at the server directly. Most steps build on the state left
 * by earlier ones: an inbox read marks its items as read, and an approval can be given only after
 * the call that asked for it. The last two tests check the limits that stop agents from prompting
 * or starting each other without end.
 */
import { expect, test } from 'vitest'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { scriptedAdapterId as adapterId, until } from '../handlers/tasks/testing/task-page.ts'
import { openAgentsOnTasks, rawOf } from './testing/agent-on-task.ts'
import { connectTools } from './testing/test-tools.ts'

test('an agent starts a sub-task, hears back, and reads what was done', async () => {
  const { root, launch, prompts, approve } = await openAgentsOnTasks()
  const me = await launch('Cart')
  const report = { to: 'parent', message: 'The tests pass', status: 'done', refs: ['https://example.com/run/1'] }
  // The child first says a rare word, which the searches below look for, and then reports to its
  // starter.
  const prompt = promptOf(
    { do: 'say', text: 'Marmalade everywhere' },
    { do: 'call', tool: 'session_send', args: report },
  )
  const { id: taskId } = await me.record('task_create', {
    prompt: 'Tests',
    places: [{ repo: 'repository' }],
    relation: 'subtask-of',
  })
  // Deliberately not awaited: the read has to be pending when the report comes in, and waiting
  // here would block before the child is even started. The filter on reports leaves the later
  // state item unread for the checks that follow.
  const waiting = me.list('inbox_read', { waitSeconds: 50, kinds: ['report'] })
  const child = await me.record('session_start', { taskId, prompt, role: 'delegate', name: 'Tester' })
  expect(child).toMatchObject({
    taskId,
    relation: 'started-by-you',
    role: 'delegate',
    placeName: 'repository@tests',
    family: true,
  })
  expect((await waiting).rows).toMatchObject([
    { kind: 'report', from: child.id, status: 'done', text: report.message, refs: report.refs },
  ])
  await until(() => root.agent.findSessionRecord(rawOf(child.id))?.state === 'unread')
  expect((await me.list('inbox_read')).rows).toMatchObject([{ kind: 'state', state: 'idle', fromName: 'Tester' }])
  // The read just before took the last unread item, so nothing is left. With includeRead both
  // items come back.
  expect((await me.list('inbox_read')).header).toEqual({ total: 0 })
  expect((await me.list('inbox_read', { includeRead: true })).rows).toMatchObject([
    { kind: 'report', read: true },
    { kind: 'state' },
  ])

  const read = await me.list('session_read', { sessionId: child.id, detail: 'outline' })
  expect(read.rows).toContainEqual(expect.objectContaining({ role: 'agent', text: 'Marmalade everywhere' }))
  const search = async () => (await me.list('session_list', { search: 'marmalade' })).rows
  // The text is not sure to be searchable as soon as the turn ends, hence the polling.
  await expect.poll(search, { timeout: 60_000 }).toMatchObject([{ id: child.id }])
  expect((await me.list('task_list', { query: 'marmalade in:chats,name' })).rows).toMatchObject([
    { id: taskId, matchedIn: ['chats'] },
  ])
  // A hit's cursor points into the chat, so session_read can go straight to the match: one row
  // from there must contain the word.
  const { cursor } = ((await search())[0]!.hits as { cursor: string }[])[0]!
  expect(await me.text('session_read', { sessionId: child.id, cursor, limit: 1 })).toContain('Marmalade')
  expect((await me.list('session_list', { query: 'is:needs-you task:Tests' })).rows).toMatchObject([
    { id: child.id, unread: true },
  ])

  // The call is over while the turn that it began goes on.
  const to = child.id
  expect(await me.record('session_send', { to, as: 'prompt', message: promptOf({ do: 'hang' }) })).toMatchObject({
    promptDelivery: 'sent',
  })
  // The hanging turn has to be running first, or there would be nothing for the next call to
  // interrupt.
  await until(() => root.agent.findSessionRecord(rawOf(to))?.state === 'running')
  expect(
    await me.record('session_send', { to, as: 'prompt', message: 'say Stop that', interrupt: true }),
  ).toMatchObject({ interrupted: true })
  await until(async () => (await prompts(1)).some((text) => text.includes('Stop that')))

  // The name is trimmed before it is stored, which is why the same name without spaces counts as
  // unchanged in the next call.
  expect(await me.text('session_update', { sessionId: to, name: ' Checker ' })).toBe(
    `Renamed ${String(to)} from "Tester" to "Checker".`,
  )
  expect(await me.record('session_update', { sessionId: to, name: 'Checker' })).toMatchObject({ unchanged: true })
  expect(await me.record('session_archive', { sessionId: to })).toEqual({ id: to, name: 'Checker', status: 'archived' })
  // An archived session takes no messages until its status is set back to active, as happens
  // below.
  await expect(me.text('session_send', { to, message: 'Hello' })).rejects.toThrow('The session is archived.')
  expect((await me.list('session_list', { status: 'archived', detail: 'full' })).rows).toMatchObject([
    { id: to, state: 'stopped', archived: true },
  ])
  expect(await me.record('session_update', { sessionId: to, status: 'active' })).toMatchObject({
    changed: { status: { to: 'active' } },
  })

  // Cleaning up deletes the branch, so it goes through an approval. The outcome arrives twice: as
  // the JSON text of the approved call and as an item in the agent's inbox.
  const cleaned = await approve(await me.record('task_archive', { taskId, cleanup: true }))
  expect(JSON.parse(String(cleaned.result))).toMatchObject({ status: 'archived', deleted: ['tests (branch deleted)'] })
  expect((await me.list('inbox_read', { kinds: ['approval'] })).rows).toMatchObject([
    { status: 'approved', result: { id: taskId } },
  ])
}, 300_000)

test('sends are checked, need the person outside the family, and a branch reads up to where it parted', async () => {
  const { root, launch, approve, prompts } = await openAgentsOnTasks()
  const [me, stranger] = [await launch('Cart'), await launch('Stranger')]
  const to = stranger.session
  // An approval that belongs to the other session. It is used below to show that an agent can only
  // name its own pending approvals as what blocks it.
  const { approvalId: theirs } = await stranger.record('task_archive')
  // Each row replaces some arguments of an otherwise plain send. All of them carry the sendId one,
  // and the proper send further down still succeeds with it, so a refused send does not use up its
  // id.
  for (const [args, sentence] of [
    [{ to: 'parent' }, 'No session that started you exists'],
    [{ to: me.session }, 'your own session'],
    [{ to: 'session:none' }, 'There is no session:none'],
    [{ refs: ['https://example.com/a b'] }, '"https://example.com/a b" is not a usable ref'],
    [{ refs: ['repo:1'] }, 'is not a usable ref'],
    [{ status: 'blocked' }, 'blockedOn together'],
    [{ status: 'blocked', blockedOn: theirs }, 'is not an approval you have pending'],
    [{ interrupt: true }, 'needs as:"prompt"'],
    [{ notify: true }, 'only for a session that you started'],
  ] as const) {
    await expect(me.text('session_send', { to, message: 'Hello', sendId: 'one', ...args })).rejects.toThrow(sentence)
  }

  const send = { to, message: 'Hello', status: 'blocked', blockedOn: 'permission', sendId: 'one' }
  const asked = await me.record('session_send', send)
  // Nothing may reach the other session before the person agrees, and the sender shows up as
  // waiting on that approval.
  expect((await stranger.list('inbox_read')).rows).toEqual([])
  expect((await me.list('session_list', { family: true })).rows).toMatchObject([
    { relation: 'self', waitingOn: { ref: asked.approvalId } },
  ])
  await approve(asked)
  // Repeating the same send with the same id returns the first approval instead of asking or
  // sending again. The id is bound to its content, so another message under it is an error.
  expect(await me.record('session_send', send)).toMatchObject({ approvalId: asked.approvalId, repeated: true })
  await expect(me.text('session_send', { ...send, message: 'Other' })).rejects.toThrow(
    'already used for a different send',
  )
  // Exactly one item proves that the repeat delivered nothing. The plain word permission arrives
  // as an object with a kind.
  expect((await stranger.list('inbox_read')).rows.map(({ blockedOn }) => blockedOn)).toEqual([{ kind: 'permission' }])
  await approve(await me.record('session_send', { to, as: 'prompt', message: 'say Approved words' }))
  await until(async () => (await prompts(1)).some((text) => text.includes('Approved words')))
  const visit = await approve(await me.record('session_start', { taskId: stranger.task, prompt: 'say Visiting' }))
  expect(visit.result).toContain('"relation":"started-by-you"')

  const source = await launch('Source')
  // The epoch and sequence number mark where the branch parts from its source. The prompt sent
  // after the branch was started lies beyond that mark.
  const { epoch, lastSeq } = await root.agent.getSessionHistory(source.sessionId)
  const { sessionId } = await root.agent.startSession({
    adapterId,
    taskId: source.taskId,
    ...source.place,
    sourceSessionId: source.sessionId,
    sourceEpoch: epoch!,
    sourceLastSeq: lastSeq,
  })
  await root.agent.sendPrompt(source.sessionId, { text: 'say Afterwards' })
  const branch = await connectTools(root, sessionId)
  const readSource = (args = {}) => branch.text('session_read', { sessionId: source.session, ...args })
  // Waits until the later text can be read at all. Without this, the next check could pass merely
  // because the text had not arrived yet.
  await until(async () => (await readSource({ beyondBranchPoint: true })).includes('Afterwards'))
  // The lookahead, with the s flag, rejects the later text anywhere in the answer, across line
  // breaks, while the text from before the branch must be there.
  expect(await readSource()).toMatch(/^(?!.*Afterwards).*Source is at work/s)
}, 300_000)

test('with notify false the rest of a child is listed and wakes nobody', async () => {
  const { root, launch } = await openAgentsOnTasks()
  const me = await launch('Cart')
  // Starts a child and returns the newest inbox item that came from it. Until there is one, find
  // gives undefined and the wait goes on.
  async function restOf(notify: boolean) {
    const { id } = await me.record('session_start', { prompt: 'say Done', notify })
    const find = () => root.db.listInboxItems(me.sessionId, { fromSessionId: rawOf(id) }).at(-1)
    await until(find)
    return find()
  }
  // The item is stored in both cases. Only its wake value differs, 0 without notify and 1 with it.
  expect(await restOf(false)).toMatchObject({ payload: { state: 'idle' }, wake: 0 })
  expect(await restOf(true)).toMatchObject({ payload: { state: 'idle' }, wake: 1 })
}, 300_000)

test('an agent prompts the one that started it only so often, or the two could go on without end', async () => {
  const { root, launch } = await openAgentsOnTasks()
  const me = await launch('Cart')
  const send = { to: 'parent', as: 'prompt', message: 'say Thanks' }
  // One more call than is allowed: 30 prompts pass and the 31st is refused.
  const prompt = promptOf(...Array(31).fill({ do: 'call', tool: 'session_send', args: send }))
  const { id } = await me.record('session_start', { prompt })
  await until(() => root.agent.findSessionRecord(rawOf(id))?.state === 'unread')
  // Takes the last 31 rows, one for each call, so the index 30 below means that the first refusal
  // is the last call and none came earlier.
  const sends = (await me.list('session_read', { sessionId: id })).rows.slice(-31).map(({ text }) => String(text))
  expect(sends.findIndex((text) => text.includes('prompted it too often'))).toBe(30)
}, 300_000)

test('agents that each start the next for the same work come to an end', async () => {
  const { root, prepare } = await openAgentsOnTasks()
  // The start names no prompt and still the chain goes on, so each new agent has to get the same
  // steps. Saying {answer} puts the tool's reply into the chat, where the test can read the
  // refusal.
  const again = promptOf({ do: 'call', tool: 'session_start' }, { do: 'say', text: '{answer}', chunk: 1000 })
  const { taskId, sessionId } = await prepare('Chain', { adapterId, prompt: again })
  const sessions = () => root.agent.listTaskSessions(taskId)
  // One after another, each agent with the whole of its start.
  for (let count = 2; count <= 6; count++) await until(() => sessions().length >= count)
  await until(() => sessions().every(({ state }) => state === 'unread'))
  const { text } = await connectTools(root, sessionId!)
  const said = await Promise.all(sessions().map(({ id }) => text('session_read', { sessionId: `session:${id}` })))
  // The first agent and the five after it make six sessions. Just one of them may have met the
  // limit, since the others each started a successor.
  expect(said.filter((words) => words.includes('5 agents in a row'))).toHaveLength(1)
}, 300_000)
