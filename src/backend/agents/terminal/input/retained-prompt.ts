import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { isSessionOrigin, type SessionOrigin } from '#common/records/session-origin.ts'
import { isPromptAttachment, type PromptAttachment } from '#common/session/attachments.ts'
import type { StagedPromptState } from '#common/session/terminal-prompt.ts'
import type { SessionFolders } from '../session-folders.ts'

export interface PromptPayload {
  prompt: string
  attachments?: PromptAttachment[]
}

/** A prompt that has not reached its program for certain. A session has at most one, and it outlives the back end. */
export interface RetainedPrompt {
  /** Identifies this state of the prompt: every change gives it another id. */
  deliveryId: string
  payload: PromptPayload
  state: StagedPromptState
  /** The prompt is only put on the input line, never submitted. */
  pasteOnly: boolean
  /** Who wrote the text from which offset on, where that was not the person. */
  senders: { offset: number; origin: SessionOrigin }[]
  /** The prompts that it consists of, each with the review comments that go with it. */
  reviewItems: readonly { promptId: string; ids: readonly string[] }[]
  /** Some of the prompt may be in the terminal. */
  written?: boolean
  /** The prompt is typed without the person, as soon as the program is known to take input. */
  typesItself?: boolean
  /** The program has not been started since, and gets the prompt first of all. */
  awaitsStart?: boolean

  // Known to this back end only, and not stored
  /** The tag by which its input waits in the input queue. */
  writeTag?: string
  submitting?: boolean
  submitted?: boolean
  /** The prompt's Enter is still to come, so whatever the program reports is about an earlier one. */
  isTyping?: boolean
  /** The program is expected to say any moment that it is ready, so there is nothing to tell the person yet. */
  awaitingSignal?: boolean
}

export const uncertainDelivery: StagedPromptState = { status: 'uncertain', reason: 'confirmation_missing' }

/** Joins prompts to one with the words of all. When a part may have arrived, the whole counts as such. */
export function joinPrompts(prompts: readonly (RetainedPrompt | undefined)[]): RetainedPrompt | undefined {
  return prompts.reduce<RetainedPrompt | undefined>((before, next) => {
    if (!before || !next) return before ?? next
    const start = `${before.payload.prompt}\n\n`
    return {
      ...next,
      payload: {
        prompt: start + next.payload.prompt,
        attachments: [...(before.payload.attachments ?? []), ...(next.payload.attachments ?? [])],
      },
      senders: [
        ...before.senders,
        ...next.senders.map((sender) => ({ ...sender, offset: start.length + sender.offset })),
      ],
      reviewItems: [...before.reviewItems, ...next.reviewItems],
      pasteOnly: before.pasteOnly && next.pasteOnly,
      written: before.written || next.written,
    }
  }, undefined)
}

const fileName = 'staged-prompt.json'
const waitingReasons = ['readiness_unverified', 'version_unreadable', 'input_line_not_empty', 'dialog_open'] as const

const storedPrompt = z.object({
  deliveryId: z.string(),
  payload: z.object({
    prompt: z.string(),
    attachments: z.array(z.custom<PromptAttachment>(isPromptAttachment)).optional().catch(undefined),
  }),
  state: z
    .custom<StagedPromptState>()
    .refine((state) => state?.status === 'waiting_for_user' && waitingReasons.includes(state.reason))
    .catch(uncertainDelivery),
  pasteOnly: z.boolean().catch(false),
  senders: z.array(z.object({ offset: z.number(), origin: z.custom<SessionOrigin>(isSessionOrigin) })).catch([]),
  reviewItems: z.array(z.object({ promptId: z.string(), ids: z.array(z.string()) })).catch([]),
  written: z.boolean().optional().catch(undefined),
  typesItself: z.boolean().optional().catch(undefined),
  awaitsStart: z.boolean().optional().catch(undefined),
})

export function readRetainedPrompt(folders: SessionFolders, sessionId: string): RetainedPrompt | undefined {
  const text = folders.read(sessionId, fileName)
  if (text === undefined) return undefined
  const prompt = storedPrompt.safeParse(parseJson(text)).data
  // The back end ended while it typed.
  return prompt?.written ? { ...prompt, state: uncertainDelivery } : prompt
}

export function storeRetainedPrompt(folders: SessionFolders, sessionId: string, prompt?: RetainedPrompt): void {
  if (prompt) folders.write(sessionId, fileName, JSON.stringify(storedPrompt.parse(prompt)))
  else folders.remove(sessionId, fileName)
}
