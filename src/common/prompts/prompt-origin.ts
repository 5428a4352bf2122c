import { isSessionId } from '#common/records/session-id.ts'
import { isStartRole, type SessionOrigin } from '#common/records/session-origin.ts'
import { injectedContextTag } from './injected-context.ts'

const sessionMessage = new RegExp(`^<${injectedContextTag.sessionMessage}\\s([^>]*)>`, 'm')

/**
 * The session that wrote a prompt, told by what stands in front of its own text. Undefined when a person wrote it. A
 * tag inside `ownText` counts for nothing: anybody can type one.
 */
export function sessionOriginFromPromptHead(prompt: string, ownText: string): SessionOrigin | undefined {
  const text = prompt.trim()
  const own = ownText.trim()
  if (!text.endsWith(own)) return undefined
  const tag = sessionMessage.exec(text.slice(0, text.length - own.length))
  const attributes = Object.fromEntries(
    [...(tag?.[1] ?? '').matchAll(/([\w-]+)="([^"]*)"/g)].map(([, name, value]) => [name, value]),
  )
  const sessionId = attributes.session?.replace(/^session:/, '')
  if (!isSessionId(sessionId)) return undefined
  const { task, role } = attributes
  return {
    kind: 'session',
    sessionId,
    ...(task && { taskId: task }),
    via: role ? 'session_start' : 'session_send',
    ...(isStartRole(role) && { role }),
  }
}
