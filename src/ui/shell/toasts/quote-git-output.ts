import type { ToastOptions } from '#ui/components/toasts/toast-options.ts'
import { gitOutputOf } from '#ui/foundation/client/errors.ts'

/** Makes a toast about a failure of git show git's own words: only they tell why a hook or a remote refused a push. */
export function quoteGitOutput(options: ToastOptions): ToastOptions {
  const output = gitOutputOf(options.cause)
  if (!output || options.quote !== undefined) return options
  const said = `${options.title}\n${options.message}`
  const isSaid = output.split('\n').every((line) => said.includes(line.replace(/^(?:fatal|error): /, '').trim()))
  return isSaid ? options : { ...options, quote: output }
}
