import type { ConversationReader } from '../told-record.ts'

/** What followers ask the reader's thread for, each through a port of its own. */
export type ReaderCall = {
  [Name in keyof ConversationReader]: { id: number; name: Name; args: Parameters<ConversationReader[Name]> }
}[keyof ConversationReader]

export type ReaderAnswer = { id: number; value: unknown } | { id: number; error: string }

/** A line for the back end's log. */
export interface ThreadLog {
  level: 'error' | 'warn' | 'info' | 'debug'
  message: string
  fields: Record<string, unknown> | undefined
}
