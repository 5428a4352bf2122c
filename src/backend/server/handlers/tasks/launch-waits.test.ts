/*
 * Tests what happens to sessions and their prompts when an agent can't start, because a secret in
 * its environment can't be opened or its worktree is gone. The first two tests store a custom
 * agent with a locked value in the settings, and one of them later replaces it with a plain one to
 * let the agent start. The last deletes a worktree behind the program's back.
 */
import { rmSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from './testing/task-page.ts'

vi.setConfig({ testTimeout: 180_000 })

/** A secret that a keyring has encrypted and that can't be opened here. */
const locked = Buffer.concat([Buffer.of(1), Buffer.alloc(60)]).toString('base64')

test('an agent in a terminal that is stopped while it waits for a keyring stays stopped, and keeps its prompt', async () => {
  const { root, app, agent, newBranch } = await openTaskPage()
  const { command, args } = agent
  const own = { id: 'a', name: 'Own', command, args, env: { KEY: locked }, kind: 'terminal', envSealed: true }
  root.db.setSetting(customAgentsKey, JSON.stringify([own]))
  // Collected from before the launch, so that no phase is missed.
  const phases: string[] = []
  root.events.on('task-launch-phase', ({ phase }) => phases.push(phase))
  const { task } = await app.launchTask({ prompt: 'Tidy the cart', adapterId, repos: [newBranch()] })
  // Looked up anew on each call, since there is no session at first and its state changes later.
  const session = () => root.agent.listTaskSessions(task.id)[0]
  await until(() => session()?.launchObstacles)
  await root.agent.stopSession(session()!.id)
  // The stopped session must not leave the launch hanging: it still has to reach its last phase.
  await until(() => phases.includes('started'))
  expect(session()).not.toHaveProperty('launchObstacles')
  expect(JSON.stringify(session()!.terminalPromptDelivery)).toContain('Tidy the cart')
})

test.each(['acp', 'terminal'] as const)(
  'an agent (%s) that waits for a keyring holds nobody up, and gets every prompt once it can start',
  async (kind) => {
    const { root, app, agent, newBranch } = await openTaskPage()
    const args = [...agent.args, ...(kind === 'terminal' ? ['--terminal'] : [])]
    const own = { id: 'a', name: 'Own', command: agent.command, args, env: {}, kind }
    // Each call starts from the plain agent again, so an empty change also removes a locked value
    // set before.
    const setUp = (change: object) => root.db.setSetting(customAgentsKey, JSON.stringify([{ ...own, ...change }]))
    // One text may hold several prompts: "say two" and "say three" sent together give two entries.
    const lines = () => agent.log().flatMap(({ text }) => text?.match(/say \w+/g) ?? [])
    // May be called only once the id below has been assigned.
    const record = () => root.agent.findSessionRecord(id)!
    setUp({})
    const { task } = await app.launchTask({ prompt: 'say one', adapterId, repos: [newBranch()] })
    await until(() => lines().includes('say one'))
    const { id } = root.agent.listTaskSessions(task.id)[0]!
    await root.agent.stopSession(id)

    setUp({ env: { KEY: locked }, envSealed: true })
    await root.agent.sendPrompt(id, { text: 'say two' })
    expect(record()).toMatchObject({ state: 'spawning', launchObstacles: [{ fact: 'secrets' }] })
    await root.agent.sendPrompt(id, { text: 'say three' })
    // Not awaited yet, because the agent can't start until the next line has replaced the locked
    // value.
    const restarted = root.agent.restartSession(id)
    setUp({})
    await restarted
    await until(() => lines().includes('say three'))
    // Both prompts that were sent during the wait arrive once each, in the order in which they
    // were sent.
    expect(lines().filter((line) => /two|three/.test(line))).toEqual(['say two', 'say three'])

    await root.agent.stopSession(id)
    setUp({ env: { KEY: locked }, envSealed: true })
    const { worktreePath } = record()
    const place = { adapterId, taskId: task.id, worktreePath }
    // The call returns although the agent can't start, and reports that the prompt is kept.
    const started = await root.agent.startSession({ ...place, initialPrompt: 'say four' })
    expect(started).toMatchObject({ promptRetained: true })
    await root.agent.stopSession(started.sessionId)
    expect(root.agent.findSessionRecord(started.sessionId)).toMatchObject({ state: 'terminated' })
  },
)

test('whose worktree was deleted by hand hears of that, and not of strangers', async () => {
  const { root, at, prepare } = await openTaskPage()
  const { place, taskId } = await prepare('Shop')
  // Only the folder goes, while the task's own record of the worktree stays.
  rmSync(place.worktreePath, { recursive: true })
  const { sessionId } = await root.agent.startSession({ adapterId, ...at, ...place, taskId })
  // The start itself isn't rejected: the reason is kept on the session, while the reconnect below
  // is rejected with the same code.
  expect(root.agent.findSessionRecord(sessionId)?.lastError?.code).toBe('worktree_missing')
  await expect(root.agent.reconnectSession(sessionId)).rejects.toMatchObject({ code: 'worktree_missing' })
})
