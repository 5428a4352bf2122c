import type { ClosedSecrets } from '#common/agents/launch-wait.ts'
import { LockedKeyError } from '#common/server/lost-key-error.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { LaunchNotReadyError } from '../launch-errors.ts'

/**
 * Sealed variables that were decrypted, all or none: with a key but without its address, an agent would talk to
 * somebody else.
 */
export type StoredSecrets = { is: 'open'; variables: Environment } | ClosedSecrets

interface SealedVariable {
  name: string
  open: () => string
}

/** Decrypts stored variables. `onFailure` is called with each that doesn't open. */
export function openSecrets(
  sealed: readonly SealedVariable[],
  onFailure: (name: string, err: unknown) => void,
): StoredSecrets {
  const variables: Environment = {}
  const closed: Record<ClosedSecrets['is'], string[]> = { locked: [], lost: [] }
  for (const { name, open } of sealed) {
    try {
      variables[name] = open()
    } catch (err) {
      closed[err instanceof LockedKeyError ? 'locked' : 'lost'].push(name)
      onFailure(name, err)
    }
  }
  // What is lost stays so, and the person learns of all at once.
  if (closed.lost.length > 0) return { is: 'lost', names: closed.lost }
  if (closed.locked.length > 0) return { is: 'locked', names: closed.locked }
  return { is: 'open', variables }
}

/** The variables for starting an agent. Fails when they can't be decrypted. */
export function requireOpen(secrets: StoredSecrets, agentName: string): Environment {
  if (secrets.is === 'open') return secrets.variables
  throw new LaunchNotReadyError([{ fact: 'secrets', reason: describeClosed(secrets, agentName) }])
}

/**
 * The variables for finding out where an agent keeps its files, which doesn't depend on keys. None when they can't be
 * decrypted.
 */
export const readableOf = (secrets: StoredSecrets): Environment => (secrets.is === 'open' ? secrets.variables : {})

/**
 * The variables for the form that replaces them. Lost ones are left empty, to be entered anew; fails for those that are
 * only locked, since they must not be written over.
 */
export const readableForForm = (secrets: StoredSecrets, agentName: string): Environment =>
  secrets.is === 'lost' ? {} : requireOpen(secrets, agentName)

export const describeClosed = ({ is, names }: ClosedSecrets, agentName: string): string =>
  is === 'locked'
    ? `The keyring that guards what was entered for ${agentName} (${names.join(', ')}) is locked. Unlock it.`
    : `What was entered for ${agentName} (${names.join(', ')}) was sealed with a key that is gone. Enter it again in Settings > Agents.`
