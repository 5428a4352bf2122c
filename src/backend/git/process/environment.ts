/** Set when Orvane was started from a hook or an alias; they would send every command to that repository. */
const inheritedLocations = /^GIT_(?:DIR|WORK_TREE|INDEX_FILE|COMMON_DIR|OBJECT_DIRECTORY)$/i

const fixed = {
  // Every error is recognised by its English text. `LC_ALL=C` would do that too, but would reach the person's hooks.
  LANGUAGE: 'en',
  GIT_TERMINAL_PROMPT: '0',
  GIT_EDITOR: ':',
}

/** For network commands that nobody asked for. An empty `GIT_ASKPASS` also switches `core.askPass` off. */
export const noGitPrompts = { GIT_ASKPASS: '', GCM_INTERACTIVE: 'never' }

/** `inherited` is what comes from the machine, `own` what the runner and the caller ask for; later layers win. */
export function buildGitEnvironment(
  inherited: readonly (NodeJS.ProcessEnv | undefined)[],
  own: NodeJS.ProcessEnv | undefined,
  readOnly: boolean,
): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = {}
  const add = (layer: NodeJS.ProcessEnv | undefined, refused?: RegExp) => {
    for (const [name, value] of Object.entries(layer ?? {})) {
      // On Windows `Path` and `PATH` are one variable.
      if (!refused?.test(name)) env[process.platform === 'win32' ? name.toUpperCase() : name] = value
    }
  }
  for (const layer of inherited) add(layer, inheritedLocations)
  add(fixed)
  // Otherwise a status takes the index lock from an agent that is working.
  if (readOnly) env.GIT_OPTIONAL_LOCKS = '0'
  add(own)
  return env
}
