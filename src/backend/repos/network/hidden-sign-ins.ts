import { findSignIn } from '#backend/git/process/address-sign-in.ts'
import { configEnvironment, type Environment } from '../facade/config-environment.ts'

/** Keeps the sign-ins of these addresses off command lines: git asks for them, once the host does. */
export function hideSignIns(addresses: readonly string[], baseEnv: Environment): Environment {
  const found = [...new Set(addresses)].flatMap((given) => {
    const signIn = findSignIn(given)
    return signIn ? [{ given, ...signIn }] : []
  })
  if (found.length === 0) return {}
  const variables = found.map((_, at) => [`ORVANE_GIT_USERNAME_${at}`, `ORVANE_GIT_PASSWORD_${at}`] as const)
  const entries = found.flatMap(({ given, address }, at): [string, string][] => {
    const [username, password] = variables[at]!
    const key = `credential.${address}.helper`
    return [
      [`url.${address}.insteadOf`, given],
      // Others may know the person by another name.
      [key, ''],
      // Git puts what it wants behind this, which only an answer to `get` reaches.
      [key, `!printf 'username=%s\\npassword=%s\\n' "$${username}" "$${password}" #`],
    ]
  })
  const values = found.flatMap(({ username, password }, at) => [
    [variables[at]![0], username],
    [variables[at]![1], password],
  ])
  return { ...configEnvironment(entries, baseEnv), ...Object.fromEntries(values) }
}
