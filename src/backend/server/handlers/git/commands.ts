/*
 * Checks requests about a repository's stored commands and passes them on: edits go through the
 * settings writer to the database, runs and stops to the command runner. Edits come as a list and
 * are applied in sequence to the stored commands, and the resulting list is both saved and
 * returned.
 */
import { z } from 'zod'
import { requireRepo } from '#backend/repos/catalog/registry.ts'
import { applyCommandEdit } from '#backend/repos/commands/edits.ts'
import { connectionTransportEnv } from '#backend/terminals/pty/connection-transport-env.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * `agentsStartWithoutAsking` accepts nothing but `false`, so a request can withdraw that
 * permission but not grant it. The rule holds for updates as well, which use the same fields made
 * partial.
 */
const fields = z.object({
  name: z.string(),
  command: id,
  trigger: z.enum(['copy-created', 'manual']),
  agentsStartWithoutAsking: z.literal(false).optional(),
})
const edit = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('add'), id: id.optional(), command: fields }),
  z.object({ kind: z.literal('update'), id, patch: fields.partial() }),
  z.object({ kind: z.literal('remove'), id }),
  z.object({ kind: z.literal('move'), id, beforeId: id.nullable() }),
])
const runRequest = z.object({
  repoId: id,
  commandId: id,
  worktreePath: id,
  taskId: z.string().nullish(),
  connectionTransport: z.unknown().optional(),
})

export const createRepoCommandHandlers = ({
  db,
  settingsWriter,
  repoCommands,
}: Pick<BackendServices, 'db' | 'settingsWriter' | 'repoCommands'>) =>
  ({
    listRepoCommands: checked([id], (repoId) => db.listRepoCommands(repoId)),
    editRepoCommands: checked([id, z.array(edit)], (repoId, edits) =>
      settingsWriter.update(() => {
        // Read inside the update, so the edits build on the list as it stands then. Each edit sees
        // the result of the one before, so a command can be added and then moved in one request.
        // If an edit throws, nothing is saved.
        const commands = edits.reduce(applyCommandEdit, db.listRepoCommands(requireRepo(db, repoId).id))
        db.setRepoCommands(repoId, commands)
        return commands
      }),
    ),
    runRepoCommand: checked([runRequest], ({ connectionTransport, ...request }) => {
      // Kept out of the request itself; the runner sees the transport just as extra environment
      // variables, or gets no options when there are none.
      const extraEnv = connectionTransportEnv(connectionTransport)
      return repoCommands.runRepoCommand(request, extraEnv && { extraEnv })
    }),
    stopRepoCommand: checked([id], (runId) => repoCommands.stopRepoCommand(runId)),
    listActiveCommandRuns: () => repoCommands.listActiveCommandRuns(),
  }) satisfies HandlerSet<'app'>
