import type { ConnectionType } from '#common/remote/connection-kinds.ts'
import type { RemoteBridge } from '#common/remote/remote-bridge.ts'

type Subscribe<Value> = (listener: (value: Value) => void) => () => void

/** A question of the main process, asked in a page in place of a message box. */
export interface HostPromptRequest {
  id: string
  title: string
  message: string
  detail?: string
  buttons: readonly [string, string]
  cancelId: 0 | 1
  destructive?: boolean
}

export interface HostPrompts {
  onRequest: Subscribe<unknown>
  /** A request that is refused, or not acknowledged in time, is asked in a message box instead. */
  acknowledge?(id: string, accepted: boolean): unknown
  onDismiss?: Subscribe<string>
  respond(id: string, index: number): unknown
}

/** What a connection to another machine asks while it is made: a password, the phrase of a key, an account. */
export interface ConnectionPrompt {
  id: string
  /** Of the saved connection that asks. */
  configId?: string
}

/**
 * The page of another machine is written by that machine, so it may only ask for the secrets of its own connection.
 * Whoever sends a prompt to a window asks this first; the page asks again.
 */
export function mayShowConnectionPrompt(
  { configId }: ConnectionPrompt,
  window: { kind: 'local' | 'remote'; configId?: string | undefined },
): boolean {
  return window.kind === 'local' || (configId !== undefined && configId === window.configId)
}

/** What a new window shows of a task. */
export interface TaskWindowTarget {
  taskId: string
  sessionId?: string
  /** The window is for the task's changes, and begins with these. */
  origin?: object
}

/** A file of this machine, by its absolute path. */
export interface FileWindowTarget {
  file: string
  line?: number
}

/** Connections to other machines. A machine may lack them, and a desktop may be older than its page. */
export interface HostRemote extends Partial<RemoteBridge> {
  /** The saved connection whose page this document is. */
  connection?: { configId: string; type?: ConnectionType; name?: string }
  /** True when there was an attempt to cancel. */
  cancelConnect?: () => Promise<boolean>
  openTaskWindow?(target: TaskWindowTarget): Promise<unknown>
  /** With the fields of an `SshPromptNotice`. */
  onSshPrompt?: Subscribe<ConnectionPrompt>
  ackSshPrompt?(id: string, accepted: boolean): Promise<unknown>
  onSshPromptDismiss?: Subscribe<string>
  /** The reply is an `SshPromptReply`. */
  answerSshPrompt?(id: string, reply: unknown): Promise<unknown>
  /** With the fields of an `AccountChoiceNotice`. */
  onAccountChoice?: Subscribe<ConnectionPrompt>
  ackAccountChoice?(id: string, accepted: boolean): Promise<unknown>
  onAccountChoiceDismiss?: Subscribe<string>
  /** The answer is an `AccountChoice`. */
  answerAccountChoice?(id: string, answer: unknown): Promise<unknown>
}
