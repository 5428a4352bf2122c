import { z } from 'zod'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { readArgument, readOptionalText, requireText } from '#backend/server/handlers/request-checks.ts'

export const promptAttachments = z.array(z.object({ name: z.string(), mimeType: z.string(), path: z.string() }))

interface GivenPrompt {
  sessionId: string
  prompt: string
  attachments: PromptAttachment[]
  promptId: string | undefined
  reviewItemIds: string[] | undefined
}

/** What every request that brings a prompt begins with. */
export function readPrompt([sessionId, prompt, attachments, promptId, reviewItemIds]: readonly unknown[]): GivenPrompt {
  if (typeof prompt !== 'string') throw invalidRequest('prompt must be a text')
  return {
    sessionId: requireText(sessionId, 'sessionId'),
    prompt,
    attachments: readArgument(promptAttachments, attachments ?? []),
    promptId: readOptionalText(promptId),
    reviewItemIds: readIds(reviewItemIds),
  }
}

/** Each id once; nothing when there is none. */
export function readIds(value: unknown): string[] | undefined {
  const ids = Array.isArray(value) ? value.filter((id): id is string => typeof id === 'string' && id !== '') : []
  return ids.length > 0 ? [...new Set(ids)] : undefined
}
