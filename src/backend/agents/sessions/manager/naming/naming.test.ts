/*
 * Checks how sessions get their names, how conversations from agent programs are continued, how
 * references in prompts become files, and how chats of the docked assistant start. Most tests open
 * a test manager, write rows straight into its database and then call the manager, so the sessions
 * are known by storage alone unless a test starts one or puts in a live object.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { writeFiles } from '#test/kit/folders.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { openTestManager, scripted, transcript } from '../testing/test-manager.ts'

const at = '2026-01-01T00:00:00.000Z'
const row = { adapterId: scripted, createdAt: at, lastActiveAt: at }

/**
 * Saves the session `s` with the label `Old`. `stored` is spread last, so a test can override any
 * of the defaults.
 */
function openNamed(stored: Partial<SessionMetadata> = {}, options: Parameters<typeof openTestManager>[0] = {}) {
  const test = openTestManager(options)
  test.db.saveSessionMetadata({ id: 's', label: 'Old', ...row, ...stored })
  return test
}

// Each case breaks one rule; `id` is given just where the session itself is the mistake. Two
// spaces count as empty, so the name is trimmed before it is checked.
test.each<{ stored: Partial<SessionMetadata>; name: string; id?: string; message: string }>([
  { stored: {}, name: '  ', message: 'The session name cannot be empty.' },
  { stored: {}, name: 'New', id: 'nobody', message: 'No session: nobody' },
  {
    stored: { platformSessionId: 'c' },
    name: 'New',
    message: 'Rename the externally managed agent from its own terminal.',
  },
  { stored: { strategy: 'terminal' }, name: 'New', message: 'A terminal session is renamed from its own tab.' },
])('a session is not renamed: $message', async ({ stored, name, id = 's', message }) => {
  const { manager, db } = openNamed(stored)
  await expect(manager.renameSession(id, name)).rejects.toThrow(message)
  // Looks at `s` even when the call was for `nobody`: a refusal must not leave a name on another
  // row either.
  expect(db.getSessionMetadata('s')?.customLabel).toBeUndefined()
})

test('a session keeps the name that the user gives it, also when it goes on in a terminal', async () => {
  const { context, manager } = openNamed()
  const name = () => manager.findSessionRecord('s')?.label
  await manager.renameSession('s', ' New ')
  expect(name()).toBe('New')
  // The live record still says `Old`, so the name can only come from the stored one that the user
  // gave.
  const record = { id: 's', adapterId: scripted, state: 'idle', label: 'Old' }
  context.live.terminal.set('s', { id: 's', state: 'idle', toRecord: () => record } as unknown as TerminalAgentSession)
  expect(name()).toBe('New')
})

describe('going on with a conversation of an agent program', () => {
  // A complete stored conversation. Null is a known answer for the account, so a case below makes
  // it undefined to spoil it.
  const session = { adapterId: scripted, sessionId: 'c', cwd: '/w', accountId: null, title: 'Fix' }
  // The cases follow the order of the checks: the first lacks a `taskId`, the second names a task
  // that the empty database doesn't have, and the later ones get past both with null.
  test.each<{ input: unknown; message: string }>([
    { input: { target: {} }, message: 'A task and an explicit live or stored conversation are required.' },
    { input: { taskId: 'x', target: {} }, message: 'No task: x' },
    { input: { taskId: null, target: { kind: 'live' } }, message: 'Select a task to bind this live conversation.' },
    {
      input: { taskId: null, target: { kind: 'other' } },
      message: 'An explicit live or stored conversation is required.',
    },
    {
      input: { taskId: null, target: { kind: 'stored', session: { ...session, accountId: undefined } } },
      message: 'The selected stored conversation is incomplete. Refresh the session list.',
    },
  ])('$message', async ({ input, message }) => {
    await expect(openTestManager().manager.continueConversation(input)).rejects.toThrow(message)
  })

  test('it is resumed with all that is known of it', async () => {
    const resumeDiscoveredSession = vi.fn<() => Promise<string>>(async () => 'resumed')
    const { manager } = openTestManager({ options: { resumeDiscoveredSession } })
    const target = { kind: 'stored', session }
    expect(await manager.continueConversation({ taskId: null, target, repoId: 'r' })).toBe('resumed')
    // `worktreeId` and `startedFrom` are handed over as undefined, which this matcher treats like
    // missing members.
    expect(resumeDiscoveredSession).toHaveBeenCalledWith({ ...session, taskId: null, repoId: 'r' })
  })
})

test('only a session that was taken over and shows nothing can be discarded', async () => {
  const { manager, db } = openNamed({ origin: 'import' })
  // This one has messages and wasn't imported, so it must survive; `s` is imported and has none.
  db.saveSessionMetadata({ id: 'own', ...row, hasMessages: true })
  await expect(manager.discardImportedSession('own')).rejects.toThrow(
    'This session has history and cannot be discarded.',
  )
  await manager.discardImportedSession('s')
  expect(db.getAllSessionMetadata().map(({ id }) => id)).toEqual(['own'])
})

describe('what a prompt refers to', () => {
  const openTask = () => {
    const test = openNamed({ customLabel: 'Talk', taskId: 'task' })
    const { db, folder } = test
    db.createTask({ id: 'task', name: 'Fix it', prompt: 'Mend the door' })
    db.updateTask('task', { folderPath: folder })
    db.appendSessionUpdate('s', { type: 'user_prompt', text: 'Which door?' }, at)
    return test
  }
  // Two of the five become files: the session and the task that exist. The note, the link with a
  // query and the task that is gone are passed over without an error.
  const links = [
    'orvane://session/s',
    'orvane://task/task',
    'orvane://note/n',
    'orvane://session/s?x=1',
    'orvane://task/gone',
  ]
  const prompt = `Look at ${links.join(' and ')}`
  const attached = (count: number): PromptAttachment[] =>
    Array.from({ length: count }, () => ({ name: 'a', mimeType: 'text/plain', path: '/a' }))

  // A prompt carries at most 20 attachments: 19 leave room for the first reference alone, and 20
  // for none.
  test.each([
    { before: 0, added: ['Talk.md', 'Fix it.md'] },
    { before: 19, added: ['Talk.md'] },
    { before: 20, added: [] },
  ])('goes along as files for an agent that can’t look it up, beside $before others', async ({ before, added }) => {
    const { context } = openTask()
    const sent = await context.prompts.attachReferenceSnapshots('s', {
      text: prompt,
      attachments: attached(before),
      promptId: 'p1',
    })
    // The user's own attachments keep their places at the front, so the snapshots start at index
    // `before`.
    expect(sent.slice(before).map(({ name }) => name)).toEqual(added)
    // Takes at most the first snapshot, the talk with its stored prompt. With 20 others the slice
    // is empty and nothing is read.
    for (const { path } of sent.slice(before, before + 1)) expect(readFileSync(path, 'utf8')).toContain('Which door?')
    // An agent that can look references up itself gets no files for the same prompt.
    expect(
      await context.prompts.attachReferenceSnapshots('s', { text: prompt, promptId: 'p1' }, { readsOrvane: true }),
    ).toEqual([])
  })

  test('never keeps a prompt from being sent', async () => {
    const { context, db, lines, folder } = openTask()
    // A plain file now bears the name `references` in the task's folder, which makes attaching
    // fail.
    writeFiles(folder, { references: 'in the way' })
    // The failure is logged and the attachments come back as they were given, without the
    // snapshots.
    expect(await context.prompts.attachReferenceSnapshots('s', { text: prompt, attachments: attached(1) })).toEqual(
      attached(1),
    )
    expect(lines).toContainEqual(expect.objectContaining({ message: 'reference snapshots: unable to attach' }))
    expect(db.isClosed()).toBe(false)
  })
})

describe('a chat of the docked assistant', () => {
  test('works in a folder of its own, with its own copies of what was uploaded for it', async () => {
    // Another manager is opened for its folder alone, which serves as both workspace and parent of
    // the staged uploads.
    const staging = openTestManager().folder
    writeFiles(staging, { 'staged/upload/a.txt': 'text' })
    const stagingRoot = join(staging, 'staged')
    const upload = { name: 'a.txt', mimeType: 'text/plain', path: join(stagingRoot, 'upload', 'a.txt') }
    const test = openTestManager({ options: { panelChats: { workspace: staging, stagingRoot } } })
    const { manager, settled, db } = test
    const request = { adapterId: scripted, initialPrompt: 'say hello', location: { page: 'dashboard' } }
    // Lies under the staging root like the real upload, but was never written.
    const gone = { ...upload, name: 'gone', path: join(stagingRoot, 'other', 'b.txt') }
    const { sessionId, stagedMissing } = await manager.startPanelSession({ ...request, attachments: [upload, gone] })
    await settled(sessionId, 'unread')
    expect(transcript(test, sessionId)).toContain('agent: hello')
    // The missing upload is reported by name and doesn't stop the start. The staged folder of the
    // other is gone afterwards, so the chat can't depend on it.
    expect([stagedMissing, existsSync(join(stagingRoot, 'upload'))]).toEqual([['gone'], false])
    expect(db.getSessionMetadata(sessionId)).toMatchObject({
      scope: 'panel',
      worktreePath: staging,
      taskId: null,
      taskContext: false,
    })
    expect(manager.panelLocationBlock(sessionId)).toContain('The user is on the dashboard.')
    manager.setPanelLocation(sessionId, { page: 'task' })
    // An unknown page is ignored without an error, and the last valid location stays.
    manager.setPanelLocation(sessionId, { page: 'nowhere' })
    expect(manager.panelLocationBlock(sessionId)).toContain('The user is on a task page.')
  })

  test('needs a folder, and leaves nothing behind when it can’t start', async () => {
    const { manager, folder } = openTestManager()
    const request = { adapterId: 'nobody', sessionId: randomUUID(), location: { page: 'dashboard' } }
    // Without `panelChats` the start is refused before the unknown adapter matters.
    await expect(manager.startPanelSession(request)).rejects.toThrow(
      'Ask Orvane chats are unavailable in this session.',
    )
    const other = openTestManager({ options: { panelChats: { workspace: folder, stagingRoot: folder } } }).manager
    // The adapter is unknown here too, yet the complaint is about the id: its form is checked
    // first.
    await expect(other.startPanelSession({ ...request, sessionId: '../x' })).rejects.toThrow('A session id is a UUID')
    await expect(other.startPanelSession(request)).rejects.toThrow('Unknown adapter')
    // The location came with the request, so a failed start must not leave it in memory under that
    // id.
    expect(other.panelLocationBlock(request.sessionId)).toBeUndefined()
  })
})
