import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'

/** A prompt as its sender wrote it. */
export interface AuthoredPrompt {
  text: string
  attachments?: PromptAttachment[]
  /** Who wrote the prompt; absent when it was the person. */
  origin?: SessionOrigin
}

/**
 * Who wants the prompts to be worked on. Undefined when whoever sends them has seen to it that the agent may go on, as
 * for news, or after a usage limit or a failed turn.
 */
export function askedBy(
  prompts: readonly { inboxWake?: boolean; origin?: SessionOrigin }[],
): 'person' | 'automation' | 'agent' | undefined {
  const askers = new Set(prompts.map(({ inboxWake, origin }) => (inboxWake ? undefined : askerOf(origin))))
  return (['person', 'automation', 'agent'] as const).find((asker) => askers.has(asker))
}

function askerOf(origin: SessionOrigin | undefined) {
  if (origin?.kind === 'session') return 'agent'
  if (origin?.kind === 'automation') return 'automation'
  return origin?.kind === 'orvane' && origin.reason !== 'command_run' ? undefined : 'person'
}

/** Joins all that came into one turn, to be sent anew: one prompt for each sender, but a command stays alone. */
export function joinBySender(prompts: readonly AuthoredPrompt[]): AuthoredPrompt[] {
  const joined: AuthoredPrompt[] = []
  for (const { text, attachments = [], origin } of prompts) {
    const last = joined.at(-1)
    if (last && sameOrigin(last.origin, origin) && !/^\/\S/.test(last.text)) {
      last.text = [last.text, text].filter(Boolean).join('\n\n')
      last.attachments = [...(last.attachments ?? []), ...attachments]
    } else joined.push({ text, attachments: [...attachments], origin })
  }
  return joined
}

/** Whether two prompts come from the same place, so that they may go to the agent together. */
export function sameOrigin(a: SessionOrigin | undefined, b: SessionOrigin | undefined): boolean {
  return placeOf(a) === placeOf(b)
}

/** Identifies the place that a prompt comes from, by what distinguishes it and not by what only describes it. */
function placeOf(origin: SessionOrigin | undefined): string {
  switch (origin?.kind) {
    case undefined:
      return ''
    case 'session':
      return JSON.stringify(['session', origin.sessionId, origin.taskId, origin.via])
    case 'automation':
      return JSON.stringify(['automation', origin.runId, origin.phase])
    case 'subagent':
      return JSON.stringify(['subagent', origin.toolCallId, origin.action])
    case 'orvane':
      return JSON.stringify(['orvane', origin.reason])
  }
}
