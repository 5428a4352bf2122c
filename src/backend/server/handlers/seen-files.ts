/*
 * Zod schemas for an optional number with optional staged and working states per path.
 */
import { z } from 'zod'
import { id } from './checked.ts'

const state = z.string().nullish()

export const seenFiles = z
  .array(z.object({ path: id, staged: state, working: state }))
  .readonly()
  .optional()

export const seen = z.object({ at: z.number(), files: seenFiles }).optional()
