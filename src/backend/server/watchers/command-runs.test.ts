/*
 * Emits one event with two command results and looks at the data handed to the tracker for each.
 * The results differ in exit code, duration and whether their command is known, so each derived
 * field is seen with two values.
 */
import { expect, test, vi } from 'vitest'
import type { Telemetry } from '../services.ts'
import { openTestBackend } from '../testing/test-backend.ts'
import { createCommandRunTelemetry } from './command-runs.ts'

test('each command of a run is counted, and what was skipped once', async () => {
  const { root } = openTestBackend()
  const track = vi.fn<Telemetry['track']>()
  const db = { readRepoCommands: async () => new Map([['c1', 'cd {{worktree}}']]) }
  createCommandRunTelemetry({ events: root.events, db, telemetry: { track } })
  const results = [
    { commandId: 'c1', outcome: 'ok', exitCode: 0, durationMs: 5 },
    { commandId: 'unknown', outcome: 'failed', exitCode: 1 },
  ]
  // The event carries no taskId, which is expected to arrive as null.
  root.events.emit('commands-executed', { repoId: 'r1', invocation: 'manual', results, skipped: 2 })
  // Polls until both calls have been made, since the data can only be compared once they are
  // there.
  await vi.waitFor(() => expect(track).toHaveBeenCalledTimes(2))
  // The 2 skipped commands are expected on the last entry only, so that adding up the entries
  // gives 2 and not 4.
  expect(track.mock.calls.map(([, data]) => data)).toMatchObject([
    { taskId: null, outcome: 'ok', durationMs: 5, usesPlaceholders: true, skipped: 0 },
    { outcome: 'failed', durationMs: null, usesPlaceholders: false, skipped: 2 },
  ])
})
