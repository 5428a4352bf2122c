import { delimiter } from 'node:path'

/** `shell`: someone types into it. `agent-cli`: an agent program, which reads no start-up files of its own. */
export type EnvironmentContext = 'shell' | 'agent-cli'

/** What npm tells the programs that it starts. */
export const isSetByNpm = (name: string): boolean => /^(npm_.*|INIT_CWD|NODE)$/.test(name)

/** They tell how Orvane was started, which is nobody else's business. */
const notForOthers = /^(ORVANE_.*|NODE_CHANNEL_.*|NODE_COMPILE_CACHE)$/
/** A shell counts and names its own. */
const notForShells = /^(SHLVL|_|PWD|OLDPWD)$/

/** The environment of this process, as far as programs that it starts should have it. */
export function environmentForContext(
  context: EnvironmentContext,
  env: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const isKept = (name: string) =>
    !isSetByNpm(name) && !notForOthers.test(name) && !(context === 'shell' && notForShells.test(name))
  const entries = Object.entries(env).filter(([name]) => isKept(name))
  return Object.fromEntries(
    entries.map(([name, value]) => [name, name.toUpperCase() === 'PATH' ? withoutPackages(value) : value]),
  )
}

/** Whoever is started through npm finds the programs of its own packages first. */
const withoutPackages = (path = '') =>
  path
    .split(delimiter)
    .filter((folder) => !/[\\/]node_modules[\\/]/.test(`${folder}/`))
    .join(delimiter)
