/*
 * Runs a real child process under a scratch back end and checks that a session stays tied to it
 * while its stop is unconfirmed. With two stopping calls mocked to fail, the session turns errored
 * and refuses to reconnect. Once the mocks are gone and the process is killed, it becomes
 * terminated, and reconnecting gives it a new process.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, waitUntil } from '#test/kit/processes.ts'

test('a stop that is not confirmed refuses a resume until the process is dead', { timeout: 120_000 }, async () => {
  const folder = temporaryFolder({})
  const root = openScratchBackend(folder.path, createRecordingLogger().logger)
  onTestFinished(async () => {
    await root.shutdown()
    endProcessesNaming(folder.path)
    folder.remove()
  })
  const { agent, db, terminal, orbiterInstallation } = root
  // Resuming stdin keeps the process alive after it has printed. The folder's path is passed along
  // because the clean-up looks for processes by that text.
  const args = ['-e', 'console.log("ready"); process.stdin.resume()', folder.path]
  db.setSetting(
    customAgentsKey,
    JSON.stringify([{ id: 'a', name: 'Own', command: process.execPath, args, kind: 'terminal' }]),
  )
  db.addTrustedFolder(folder.path, null)
  const { sessionId } = await agent.startSession({ adapterId: 'custom:a', worktreePath: folder.path })
  const record = () => agent.findSessionRecord(sessionId)!
  const { pid } = record().process!

  // Neither mock touches the process, so it still runs when the stop is rejected with its pid.
  const unreachable = [
    vi.spyOn(terminal, 'closeTerminalAndWait').mockResolvedValue({ status: 'abandoned' }),
    vi.spyOn(orbiterInstallation, 'stopExisting').mockRejectedValue(new Error('No answer')),
  ]
  await expect(agent.stopSession(sessionId, {})).rejects.toThrow(`Process ID: ${pid}`)
  expect(record()).toMatchObject({ state: 'errored', lastError: { code: 'terminal_stop_unconfirmed' } })
  // The stored identity is polled for, as it need not be there yet when the stop rejects.
  await waitUntil(() => db.getSessionMetadata(sessionId)?.unconfirmedProcess?.pid === pid, { what: 'its identity' })
  await expect(agent.reconnectSession(sessionId)).rejects.toThrow('still running')

  for (const spy of unreachable) spy.mockRestore()
  process.kill(pid, 'SIGKILL')
  await waitUntil(() => record().state === 'terminated', { what: 'the end of the session', timeoutMs: 90_000 })
  expect(db.getSessionMetadata(sessionId)).not.toHaveProperty('lastTerminalError')
  await agent.reconnectSession(sessionId)
  expect(record().process!.pid).not.toBe(pid)
})
