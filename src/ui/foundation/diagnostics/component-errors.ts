import { attachCause, describeCauseChain, describeValue } from './error-chain.ts'
import { recordRendererError } from './error-records.ts'
import { isUpdateLoopError, readUpdateLoopSamples } from './update-loops.ts'

/** Sends an error from inside a component to the crash reports, with where it happened and what led there. */
export function captureComponentError(error: unknown, { componentStack }: { componentStack?: string | null }): void {
  try {
    if (error instanceof Error) {
      if (componentStack) {
        attachCause(error, namedError(`React ErrorBoundary ${error.name}`, error.message, componentStack))
      }
      for (const { count, stack } of isUpdateLoopError(error) ? readUpdateLoopSamples() : []) {
        const message = `${count} update${count === 1 ? '' : 's'} dispatched from this call site`
        attachCause(error, namedError('UpdateLoopSample', message, stack))
      }
    }
  } catch {
    // The report matters more than what it could have said beside the error.
  }
  const stack = describeCauseChain(error)
  recordRendererError({
    level: 'error',
    message: error instanceof Error ? error.message : describeValue(error),
    ...(stack && { stack }),
    source: 'caught',
  })
}

function namedError(name: string, message: string, stack: string): Error {
  const error = new Error(message)
  error.name = name
  error.stack = `${name}: ${message}\n${stack.replace(/^\n/, '')}`
  return error
}
