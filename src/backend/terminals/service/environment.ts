import { delimiter } from 'node:path'

/**
 * What the environment is for. `shell`: someone types into it. `agent-cli`: an agent program, which reads no start-up
 * files of its own.
 */
export type EnvironmentContext = 'shell' | 'agent-cli'

/** Whether a variable is one that npm sets for the programs that it starts. */
export const isSetByNpm = (name: string): boolean => /^(npm_.*|INIT_CWD|NODE)$/.test(name)

/** Variables that say how Orvane was started. Other programs mustn't get them. */
const notForOthers = /^(ORVANE_.*|NODE_CHANNEL_.*|NODE_COMPILE_CACHE)$/
/** Variables that a shell counts or sets itself. */
const notForShells = /^(SHLVL|_|PWD|OLDPWD)$/

/** Our own environment, without the variables that programs started by us shouldn't get. */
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

/** The search path without folders of npm packages. npm puts those first for the programs that it starts. */
const withoutPackages = (path = '') =>
  path
    .split(delimiter)
    .filter((folder) => !/[\\/]node_modules[\\/]/.test(`${folder}/`))
    .join(delimiter)
