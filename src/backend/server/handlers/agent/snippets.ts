/*
 * Ties the snippet requests of a page to the snippets service; a command of nothing but white
 * space is refused before it can reach `run`.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

export const createSnippetHandlers = ({ snippets }: Pick<BackendServices, 'snippets'>) =>
  ({
    runSessionSnippet: checked([id, id.refine((command) => command.trim() !== '', 'It is empty')], snippets.run),
    stopSessionSnippet: checked([z.string()], snippets.stop),
    listSessionSnippetRuns: checked([id], snippets.list),
  }) satisfies HandlerSet<'agent'>
