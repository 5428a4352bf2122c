/*
 * Listens for finished runs of repository commands and tracks one usage event for each result. The
 * repository's commands are read once per run and matched by id, only to tell whether the command
 * text uses placeholders; the text itself is not passed to the tracker. The returned function
 * comes from listen.
 */
import type { CommandResult } from '#common/repositories/commands.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { usesPlaceholders } from '#backend/repos/commands/placeholders.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/**
 * The order decides: a command both stopped and lost is 'stopped', and either flag outweighs the
 * exit code, so a stopped command with exit code 0 is not 'ok'. Any exit code other than 0, a
 * missing one included, is 'failed'.
 */
function outcomeOf({ stopped, lost, exitCode }: CommandResult): string {
  if (stopped || lost) return stopped ? 'stopped' : 'lost'
  return exitCode === 0 ? 'ok' : 'failed'
}

/** Counts the runs of a repository's own commands. */
export const createCommandRunTelemetry = ({
  events,
  db,
  telemetry,
}: {
  events: BackendEventEmitter
  db: Pick<AppDatabase, 'listRepoCommands'>
  telemetry: Telemetry
}): (() => void) =>
  listen(events, {
    'commands-executed'({ repoId, taskId = null, invocation, results, skipped }) {
      const commands = db.listRepoCommands(repoId)
      for (const result of results) {
        // A command that is no longer listed is looked up as empty text. The number of skipped
        // commands goes on the last result alone: three results with skipped 2 give 0, 0 and 2, so
        // a sum over the events stays right.
        telemetry.track('repoCommandRun', {
          repoId,
          taskId,
          invocation,
          outcome: outcomeOf(result),
          exitCode: result.exitCode,
          durationMs: result.durationMs,
          usesPlaceholders: usesPlaceholders(commands.find(({ id }) => id === result.commandId)?.command ?? ''),
          skipped: result === results.at(-1) ? skipped : 0,
        })
      }
    },
  })
