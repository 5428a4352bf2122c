import { isRecord, textOf } from '#common/json/read.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { Telemetry } from '../services.ts'

export interface RepoCommandReads {
  /** Command text by id. */
  readRepoCommands(repoId: string): Promise<ReadonlyMap<string, string>>
}

/** A text such as `cd {{worktree}}` is filled in before it runs. */
const placeholder = /\{\{\s*\w+\s*\}\}/

/** Counts the runs of a repository's own commands. */
export function createCommandRunTelemetry({
  events,
  db,
  telemetry,
}: {
  events: BackendEventEmitter
  db: RepoCommandReads
  telemetry: Telemetry
}): () => void {
  const onExecuted = async (run: unknown) => {
    if (!isRecord(run) || !Array.isArray(run.results)) return
    const { repoId, taskId, invocation, skipped } = run
    const commands = await db.readRepoCommands(String(repoId)).catch(() => new Map<string, string>())
    const results = run.results.filter(isRecord)
    for (const [index, { commandId, outcome, exitCode, durationMs }] of results.entries()) {
      telemetry.track('repoCommandRun', {
        repoId: String(repoId),
        taskId: textOf(taskId) ?? null,
        invocation: String(invocation),
        outcome: String(outcome),
        exitCode: typeof exitCode === 'number' ? exitCode : null,
        durationMs: typeof durationMs === 'number' ? durationMs : null,
        usesPlaceholders: placeholder.test(commands.get(String(commandId)) ?? ''),
        skipped: index === results.length - 1 && typeof skipped === 'number' ? skipped : 0,
      })
    }
  }
  events.on('commands-executed', onExecuted)
  return () => void events.off('commands-executed', onExecuted)
}
