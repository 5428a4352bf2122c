import nativeRules from 'node:path'

/** Whether a path is the folder or leads into it. Links are the caller's to resolve. */
export function holdsPath(folder: string, path: string, rules: typeof nativeRules = nativeRules): boolean {
  const rest = rules.relative(folder, path)
  // On Windows there is no way from one drive to another.
  return rest !== '..' && !rest.startsWith(`..${rules.sep}`) && !rules.isAbsolute(rest)
}
