/*
 * Hands requests that save or change actions to the actions service; an edit must first match one
 * of the shapes in actionEdit.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * The kind decides which other fields are required. The content of a created action is left open
 * here, so this schema refuses nothing in it.
 */
const actionEdit = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('create'), action: z.unknown() }),
  z.object({ kind: z.literal('delete'), actionId: id }),
  z.object({ kind: z.literal('restore-default'), actionId: id }),
  z.object({ kind: z.literal('restore-all-defaults') }),
  z.object({ kind: z.literal('replace-preset'), fromId: id, toId: id }),
])

export const createActionHandlers = ({ actions }: Pick<BackendServices, 'actions'>) =>
  ({
    saveAction: (action) => actions.save(action),
    mutateActions: checked([actionEdit], actions.mutate),
  }) satisfies HandlerSet<'app'>
