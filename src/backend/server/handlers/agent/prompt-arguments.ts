import { z } from 'zod'
import { id, optionalText } from '../checked.ts'

export const promptAttachments = z.array(z.object({ name: z.string(), mimeType: z.string(), path: z.string() }))

/** Ids without repetitions and invalid ones; undefined when none is left. */
export const distinctIds = z.unknown().transform((value) => {
  const ids = Array.isArray(value)
    ? value.filter((each): each is string => typeof each === 'string' && each !== '')
    : []
  return ids.length > 0 ? [...new Set(ids)] : undefined
})

/** The first arguments of every request with a prompt: session, text, attachments, prompt id and review items. */
export const promptArguments = [
  id,
  z.string(),
  promptAttachments.nullish().transform((attachments) => attachments ?? []),
  optionalText,
  distinctIds,
] as const
