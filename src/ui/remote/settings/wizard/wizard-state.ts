/*
 * Holds the add-host wizard's state and the pure functions that turn typed fields into a
 * connection. The reducer moves between steps, each of which carries its own copy of form and
 * auth. `splitAddress` pulls user and port out of a typed address, `findFormProblem` checks the
 * fields, and `toConnectionConfig` builds the config, doing no checks itself.
 */
import { parseConnectionTarget } from '#common/records/connection-target.ts'
import { connectionConfigProblem, isPort, type ConnectionConfig } from '#common/remote/connection-config.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { SshToolchain } from '#common/remote/remote-bridge.ts'
import type { FailurePresentation } from '#ui/remote/data/connect-failures.ts'

/** `system`: what the person's SSH configuration and key agent offer. */
export type HostAuthMode = 'system' | 'key' | 'password'

/** The form's fields as they are typed. */
export interface HostForm {
  host: string
  name: string
  user: string
  port: string
}

export interface HostAuth {
  mode: HostAuthMode
  /** Typed; it is never stored. */
  password?: string
  identityFile?: string
}

/**
 * Auth may be absent only at `identity`, where no way to sign in has been chosen yet. The other
 * steps require it, so a step can be drawn from its own data.
 */
export type WizardStep =
  | { step: 'identity'; form: HostForm; auth?: HostAuth }
  | { step: 'auth' | 'fingerprint' | 'autoKeySetupConfirm' | 'done'; form: HostForm; auth: HostAuth }
  /** Attempt 2 verifies a key that the wizard has just installed. */
  | { step: 'testing'; form: HostForm; auth: HostAuth; attempt: 1 | 2 }
  | { step: 'error'; form: HostForm; auth: HostAuth; failure: FailurePresentation }

export interface AddHostWizardState {
  /** The id of the connection that comes of the form. */
  id: string
  /**
   * Kept outside `current`, so it survives `goto`. A `reset` drops it.
   */
  toolchain?: SshToolchain
  current: WizardStep
}

export type WizardAction =
  | { type: 'set-toolchain'; toolchain: SshToolchain }
  | { type: 'update-identity'; patch: Partial<HostForm>; takenNames?: readonly string[] }
  | { type: 'update-auth'; patch: Partial<HostAuth> }
  | { type: 'goto'; next: WizardStep }
  | { type: 'reset'; id: string }

const emptyForm: HostForm = { host: '', name: '', user: '', port: '' }

export const startWizard = (id: string): AddHostWizardState => ({
  id,
  current: { step: 'identity', form: emptyForm },
})

export function addHostWizardReducer(state: AddHostWizardState, action: WizardAction): AddHostWizardState {
  const { current } = state
  switch (action.type) {
    case 'set-toolchain':
      return { ...state, toolchain: action.toolchain }
    case 'update-identity': {
      // From the fingerprint and testing steps on, the form is fixed. A late edit returns the same
      // state object, so React sees no change.
      if (current.step !== 'identity' && current.step !== 'auth') return state
      const form = patchForm(current.form, action.patch, action.takenNames)
      return { ...state, current: { ...current, form } }
    }
    case 'update-auth':
      if (current.step !== 'auth') return state
      return { ...state, current: { ...current, auth: { ...current.auth, ...action.patch } } }
    case 'goto':
      // Nothing is checked or merged here: the caller supplies the whole next step, with the form
      // and auth it should carry.
      return { ...state, current: action.next }
    case 'reset':
      return startWizard(action.id)
  }
}

/** The name follows the host until the person types one. */
function patchForm(form: HostForm, patch: Partial<HostForm>, takenNames: readonly string[] = []): HostForm {
  const next = { ...form, ...patch }
  // The test is for the key and not its value, so clearing the host with `host: ''` still updates
  // a name that follows it.
  if (!('host' in patch)) return next
  // The name still follows if it is empty, equals the old host, or is what that host was given.
  // With `box` taken, host `box` has the name `box 2`; typing on to `boxy` makes the name `boxy`.
  // The same `takenNames` has to come with each edit, or `box 2` looks like a typed name.
  const follows = ['', form.host, deriveHostName(form.host, takenNames)].includes(form.name)
  return follows ? { ...next, name: deriveHostName(patch.host ?? '', takenNames) } : next
}

/** Finds a free name for a host, such as `box`, or `box 2` where another one has that name. */
export function deriveHostName(host: string, takenNames: readonly string[]): string {
  const name = host.trim()
  if (name === '' || !takenNames.includes(name)) return name
  // With `box` and `box 2` taken, 2 is skipped and `box 3` is returned. The list is finite, so the
  // loop ends.
  for (let number = 2; ; number++) if (!takenNames.includes(`${name} ${number}`)) return `${name} ${number}`
}

/** People write an address as they would for ssh: `ada@box`, `box:2222`. */
export function splitAddress({ host, ...form }: HostForm): HostForm {
  const target = parseConnectionTarget(`ssh-remote+${host}`)
  // A plain `box` has nothing to split and comes back as typed, as does text that isn't read as an
  // ssh target.
  if (target.kind !== 'ssh' || (target.user === undefined && target.port === undefined)) return { host, ...form }
  // What the address says wins over the separate fields, and what it leaves out keeps them. Host
  // `ada@box` with port `2222` becomes host `box`, user `ada`, port `2222`; a name of `ada@box`
  // becomes `box`, while a different name stays.
  return {
    ...form,
    host: target.host,
    name: form.name === host ? target.host : form.name,
    user: target.user ?? form.user,
    port: target.port === undefined ? form.port : String(target.port),
  }
}

interface HostFacts {
  id: string
  form: HostForm
  auth: HostAuth
  knownHostsPath?: string | undefined
}

export function toConnectionConfig({ id, form, auth, knownHostsPath }: HostFacts): ConnectionConfig {
  // Fields left empty after trimming are omitted from the config rather than stored as empty
  // strings. `Number` checks nothing, and `abc` would become NaN, so the form should have passed
  // `findFormProblem` first.
  const [host, user, port] = [form.host.trim(), form.user.trim(), form.port.trim()]
  return {
    id,
    name: form.name.trim() || host,
    type: 'ssh',
    sshHost: host,
    ...(user && { sshUser: user }),
    ...(port && { sshPort: Number(port) }),
    ...(auth.identityFile && { sshIdentityFile: auth.identityFile }),
    ...(knownHostsPath && { knownHostsPath }),
  }
}

export interface FormProblem {
  field: 'host' | 'user' | 'port'
  key: PlainMessageKey
}

/** What keeps the form from being a host. */
export function findFormProblem({ host, user, port }: Pick<HostForm, 'host' | 'user' | 'port'>): FormProblem | null {
  if (host.trim() === '') return { field: 'host', key: 'remote.connectionProblem.hostMissing' }
  // An empty port is fine, because `toConnectionConfig` then leaves it out.
  if (port.trim() !== '' && !isPort(Number(port))) return { field: 'port', key: 'remote.connectionProblem.port' }
  const problem = connectionConfigProblem({ type: 'ssh', sshHost: host.trim(), sshUser: user })
  if (!problem) return null
  // The shared check answers in English text, and its wording picks the field and the message. If
  // that text changes, a problem falls back to the host field and the `characters` message, so
  // keep the two in step.
  return {
    field: problem.startsWith('SSH user') ? 'user' : 'host',
    key: /cannot start/.test(problem) ? 'remote.connectionProblem.dash' : 'remote.connectionProblem.characters',
  }
}
