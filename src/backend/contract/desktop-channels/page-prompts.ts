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
  /**
   * Says whether the page shows the request. One that is refused, or not acknowledged in time, is asked in a message
   * box instead.
   */
  acknowledge?(id: string, accepted: boolean): unknown
  onDismiss?: Subscribe<string>
  respond(id: string, index: number): unknown
}

/** What a connection to another machine asks while it is made: a password, the passphrase of a key, or an account. */
export interface ConnectionPrompt {
  id: string
  /** The saved connection that asks. */
  configId?: string
}

/**
 * Whether a window may show a prompt. The page of another machine is written by that machine, so it may only ask for
 * the secrets of its own connection. Whoever sends a prompt to a window checks this first, and the page checks it
 * again.
 */
export function mayShowConnectionPrompt(
  { configId }: ConnectionPrompt,
  window: { kind: 'local' | 'remote'; configId?: string | undefined },
): boolean {
  return window.kind === 'local' || (configId !== undefined && configId === window.configId)
}

/** The task that a new window shows. */
export interface TaskWindowTarget {
  taskId: string
  sessionId?: string
  /** Set when the window is for the task's changes; it says with which ones it begins. */
  origin?: object
}

/** A file of this machine, by its absolute path. */
export interface FileWindowTarget {
  file: string
  line?: number
}

/** Connections to other machines. A machine may lack them, and a desktop may be older than its page. */
export interface HostRemote extends Partial<RemoteBridge> {
  /** The saved connection to which this document belongs. */
  connection?: { configId: string; type?: ConnectionType; name?: string }
  /** Answers whether there was an attempt to cancel. */
  cancelConnect?: () => Promise<boolean>
  openTaskWindow?(target: TaskWindowTarget): Promise<unknown>
  /** Called with a prompt that has the fields of an `SshPromptNotice`. */
  onSshPrompt?: Subscribe<ConnectionPrompt>
  ackSshPrompt?(id: string, accepted: boolean): Promise<unknown>
  onSshPromptDismiss?: Subscribe<string>
  /** Answers a prompt. The reply is an `SshPromptReply`. */
  answerSshPrompt?(id: string, reply: unknown): Promise<unknown>
  /** Called with a prompt that has the fields of an `AccountChoiceNotice`. */
  onAccountChoice?: Subscribe<ConnectionPrompt>
  ackAccountChoice?(id: string, accepted: boolean): Promise<unknown>
  onAccountChoiceDismiss?: Subscribe<string>
  /** Answers a prompt. The answer is an `AccountChoice`. */
  answerAccountChoice?(id: string, answer: unknown): Promise<unknown>
}
