/*
 * Turns a filled-in sign-in form into the environment variables to store, and stored variables
 * back into what fills the form. Both directions take the method's fields from `signInEntries`.
 * The block of additional variables is handled apart from the other fields: it is split into
 * single variables for storing and joined into lines again for showing.
 */
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import {
  baseUrlVariable,
  envBlockField,
  isWebAddress,
  signInEntries,
  type SignInEntry,
  type SignInVariable,
} from './methods.ts'

/**
 * Names that the block of additional variables may not set.
 */
const ownVariables = /^(ORVANE_.*|CLAUDE_CONFIG_DIR|CLAUDE_CODE_EXECUTABLE|NODE_OPTIONS|PATH|HOME|USERPROFILE)$/

const labelOf = ({ label, name }: SignInVariable) => label ?? name
const fieldsOf = ({ vars }: SignInEntry['method']) => vars.filter(({ kind }) => kind !== 'env_block')
const variablesOf = ({ method, flag }: SignInEntry) => [
  ...fieldsOf(method).map(({ name }) => name),
  ...(flag ? [flag] : []),
]
const findEntry = (methodId: string) => signInEntries.find(({ method }) => method.id === methodId)

/**
 * Whether a stored environment belongs to this method. Methods share no variables, so the method's flag or its first
 * field tells.
 */
const isStoredBy = ({ flag, method }: SignInEntry, stored: Environment) => Boolean(stored[flag ?? method.vars[0]!.name])

/** Reads one `NAME=value` a line; blank lines and those that begin with `#` are skipped. */
export function parseExtraEnvironment(text: string, method: SignInEntry['method']): Environment {
  const pairs = text.split(/\r?\n/).flatMap((line, index): [string, string][] => {
    if (/^\s*(#|$)/.test(line)) return []
    // The name ends at the first `=`, so `FOO=a=b` gives `FOO` the value `a=b`, and `FOO=` gives
    // it an empty one.
    const [, name, value = ''] = /^\s*([A-Za-z_]\w*)=(.*)$/.exec(line) ?? []
    if (!name) throw new Error(`Line ${index + 1} isn't NAME=value.`)
    return [[name, value.trim()]]
  })
  // A variable of another method would blur which method is stored, because `isStoredBy` looks at
  // just one variable.
  const ofOthers = signInEntries.filter((other) => other.method.id !== method.id).flatMap(variablesOf)
  for (const [name] of pairs) {
    // Windows ignores the case of variable names, so `path` has to be refused like `PATH`.
    const upper = name.toUpperCase()
    const field = fieldsOf(method).find((one) => one.name === upper)
    if (field) throw new Error(`Set ${name} in the ${labelOf(field)} field instead.`)
    if (ownVariables.test(upper)) throw new Error(`${name} is set by Orvane and can't be set here.`)
    if (ofOthers.includes(upper)) throw new Error(`${name} belongs to another sign-in method and can't be set here.`)
  }
  // Where a name occurs on several lines, the last one wins.
  return Object.fromEntries(pairs)
}

/**
 * The variables to store for a filled-in form; null when there is no such method. `local` is false when it was filled
 * in on another computer.
 */
export function buildSignInEnvironment(
  methodId: string,
  values: Environment,
  stored: Environment = {},
  local = true,
): Environment | null {
  const entry = findEntry(methodId)
  if (!entry) return null
  const { id, method, flag } = entry
  const typed = (name: string) => values[name]?.trim() ?? ''
  // Stored secrets are reused only if they were stored for this same method.
  const reuse = isStoredBy(entry, stored)
  // A field that says where secrets are sent, such as the gateway URL. If it differs from the
  // stored one, stored secrets must not follow to the new place.
  const changed = method.vars.find(({ name, bindsSecrets }) => bindsSecrets && typed(name) !== stored[name])

  const fields: Environment = {}
  for (const field of fieldsOf(method)) {
    let value = typed(field.name)
    // An empty secret means "unchanged", since the form is told only that one is stored. With a
    // new Gateway URL and an empty Token, the person must enter the token again; an optional
    // secret is dropped without an error.
    if (!value && field.secret && reuse) {
      if (!changed) value = stored[field.name] ?? ''
      else if (!field.optional) throw new Error(`Enter the ${labelOf(field)} again: the ${labelOf(changed)} changed.`)
    }
    if (!value && !field.optional) throw new Error(`${labelOf(field)} is required.`)
    fields[field.name] = value
  }
  // The check looks at the trimmed text, so a block of mere blanks passes from another computer
  // too.
  if (!local && typed(envBlockField)) {
    throw new Error('Additional environment variables can only be set on the computer running Orvane.')
  }
  const additional = parseExtraEnvironment(values[envBlockField] ?? '', method)
  // An empty name can't get this far: the field is required, so the loop above has already thrown.
  if (id === 'foundry' && !/^[a-z0-9-]*$/i.test(typed('ANTHROPIC_FOUNDRY_RESOURCE'))) {
    throw new Error('Enter the Foundry resource name only, not its host or URL.')
  }
  if (id === 'gateway' && !isWebAddress(fields[baseUrlVariable])) {
    throw new Error('Enter the gateway URL as a full http:// or https:// address.')
  }
  // The order decides: a block that sets the method's own flag to `0` still ends with `1`, because
  // the flag is spread after it.
  return { ...additional, ...(flag && { [flag]: '1' }), ...fields }
}

/** What fills the form again. Of secrets, only their names are told. */
export function readSignInFields(methodId: string, stored: Environment) {
  const entry = findEntry(methodId)
  if (!entry || !isStoredBy(entry, stored)) return null
  const values: Environment = {}
  const storedSecrets: string[] = []
  for (const { name, secret } of fieldsOf(entry.method)) {
    const value = stored[name]
    // A secret's name goes into the list and its value goes nowhere. An empty secret counts as not
    // stored.
    if (secret && value) storedSecrets.push(name)
    else if (!secret && value !== undefined) values[name] = value
  }
  // Whatever isn't a field or the flag of the method must have come from the block. Variables with
  // an empty value are left out.
  const additional = Object.entries(stored).filter(([name, value]) => value && !variablesOf(entry).includes(name))
  values[envBlockField] = additional.map(([name, value]) => `${name}=${value}`).join('\n')
  return { values, storedSecrets }
}
