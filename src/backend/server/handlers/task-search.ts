import { z } from 'zod'
import { matchTaskText } from '#backend/tasks/search/text-match.ts'
import type { BackendServices } from '../services.ts'
import { checked } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

const request = z.object({ queries: z.array(z.object({ query: z.string(), sources: z.array(z.string()) })) })

export const createTaskSearchHandlers = ({ db }: Pick<BackendServices, 'db'>) =>
  ({ matchTaskText: checked([request], (asked) => matchTaskText(asked, db)) }) satisfies HandlerSet<'app'>
