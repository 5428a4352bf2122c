import { clipText } from '#common/text/clip-text.ts'
import { sessionAddress } from './session-message.ts'

export interface SnapshotMessage {
  role: 'user' | (string & {})
  text: string
  attachments: readonly { name?: string; kind: string }[]
  /** The message's place in the conversation. */
  number: number
  /** The text was shortened. */
  bodyCut?: boolean
}

export interface SessionSnapshot {
  label: string
  sessionId: string
  adapterName: string
  taskName?: string
  takenAt: Date
  /** The messages, oldest first. */
  messages: readonly SnapshotMessage[]
  /** There are older messages that were not read. */
  historyCut: boolean
  maxChars?: number
}

const defaultMaxChars = 262_144
/** Characters that are left for the line on what is missing. */
const reservedChars = 200
const cutMarker = '\n\n[… truncated]'

/** A session's conversation as a document that another agent can read: as much of its end as there is room for. */
export function sessionSnapshotText(snapshot: SessionSnapshot): string {
  const { label, sessionId, adapterName, taskName, takenAt, messages, historyCut } = snapshot
  const task = taskName ? `, on task "${taskName}"` : ''
  const header = [
    `# ${label}`,
    '',
    `> Snapshot of Orvane session ${sessionAddress(sessionId)} (${adapterName}${task}), taken ${takenAt.toISOString()}. The session may have continued since; this is a copy.`,
  ]
  const budget = (snapshot.maxChars ?? defaultMaxChars) - header.join('\n').length - reservedChars

  const included: string[] = []
  let used = 0
  for (const message of messages.toReversed()) {
    const text = renderMessage(message, snapshot)
    used += text.length + 2
    if (included.length === 0 && text.length > budget) {
      const whole = renderMessage({ ...message, bodyCut: false }, snapshot)
      included.push(clipText(whole, Math.max(0, budget - cutMarker.length)) + cutMarker)
    } else if (included.length === 0 || used <= budget) {
      included.push(text)
    } else {
      break
    }
  }

  const note = missingNote(messages.length - included.length, historyCut)
  return [...header, '', ...(note ? [note, ''] : []), included.reverse().join('\n\n')].join('\n')
}

function renderMessage(
  { role, text, attachments, number, bodyCut }: SnapshotMessage,
  { adapterName, historyCut }: SessionSnapshot,
): string {
  const author = role === 'user' ? 'User' : adapterName
  // Without the beginning nobody knows how many came before.
  const place = historyCut ? '' : ` (${number})`
  const files = attachments.map(({ name, kind }) => name || kind).join(', ')
  return `## ${author}${place}\n\n${text}${bodyCut ? cutMarker : ''}${files && `\n\n(attached: ${files})`}`
}

function missingNote(count: number, historyCut: boolean): string {
  if (count === 0) return historyCut ? '> Earlier messages are not included.' : ''
  const isOne = count === 1
  if (!historyCut) return `> ${count} earlier ${isOne ? 'message is' : 'messages are'} not included.`
  const [messages, them, are] = isOne ? ['message', 'it', 'is'] : ['messages', 'them', 'are']
  return `> ${count} earlier ${messages}, plus an unknown number before ${them}, ${are} not included.`
}
