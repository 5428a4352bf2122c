/*
 * Runs the model on one file and turns a failure into one of three ends: a rethrown cancellation,
 * a recorded error, or a resolution that takes one side throughout. The model is wrapped first, so
 * that a failure of its own can later be told from one of the surrounding code. A recorded error
 * goes into the caller's list and the result is undefined. The one-sided fallback needs a
 * configured strategy, and is refused when it would discard changes, unless the configuration
 * allows the loss.
 */
import { toError } from '#common/async/cancellation.ts'
import { buildFileResolution } from './conflicts/build-resolution.ts'
import {
  ConflictResolutionError,
  otherSide,
  ResolutionValidationError,
  type ConflictContext,
  type FileConflict,
  type FileResolution,
  type ResolutionFailure,
  type Side,
} from './conflicts/conflict.ts'
import { resolveTextConflict, type TextResolverOptions } from './resolve-text.ts'

/** A file that the model can't decide stays in conflict, or takes the side that the configuration names. */
export async function resolveFileOrFallback(
  conflict: FileConflict,
  context: ConflictContext,
  { model, ...options }: TextResolverOptions,
  errors: ResolutionFailure[],
): Promise<FileResolution | undefined> {
  const { filePath } = conflict
  const { config, onProgress, signal } = options
  // Holds the very values that the model call rejected with, and these are compared by identity
  // later.
  const modelFailures = new Set<unknown>()
  const watched: typeof model = {
    generate: (request) =>
      model.generate(request).catch((err: unknown) => {
        // The same value is thrown on, so the resolver sees the failure just as it would without
        // the wrapper.
        modelFailures.add(err)
        throw err
      }),
  }
  try {
    return await resolveTextConflict(conflict, context, { ...options, model: watched })
  } catch (thrown) {
    // The set is asked for the thrown value and not for this error, since a thrown value that is
    // no Error would not be found under its converted form.
    const error = toError(thrown)
    // A cancelled run is no failure of the file: it must neither be recorded nor lead to a
    // fallback.
    if (signal?.aborted) throw error
    const isExhausted = error instanceof ResolutionValidationError
    const isOfModel = modelFailures.has(thrown) || error.name === 'TimeoutError'
    // A failure of the model comes first. The exhausted case means that answers came, but none
    // held.
    const reason = isOfModel ? 'model-error' : isExhausted ? 'validation-exhausted' : 'unknown'
    const giveUp = (failure: Omit<ResolutionFailure, 'filePath'>) => {
      errors.push({ filePath, ...failure })
      onProgress({ type: 'resolution:failed', filePath, error: failure.error })
      return undefined
    }
    const { fallbackStrategy, allowLossyFallback = false } = config
    if (!fallbackStrategy) return giveUp({ error, reason })

    const side: Side = fallbackStrategy === 'take-ours' ? 'ours' : 'theirs'
    const discarded = otherSide(side)
    // With 'take-ours', side is 'ours' and discarded is 'theirs'. If theirs has "b", the base "a"
    // and ours "c" at one marker, "b" would be lost and the fallback is refused. If theirs equals
    // the base there, nothing of its own is lost.
    if (!allowLossyFallback && hasOwnChanges(conflict, discarded, side)) {
      const refusal = new ConflictResolutionError(
        'CODE_LOSS_RISK',
        `AI resolution failed and the '${fallbackStrategy}' fallback would take one side at every conflict marker in ${filePath} without a decision, discarding the ${discarded} side's conflicting changes. Stopping for manual resolution. Resolver failure: ${error.message}`,
        error,
      )
      // The refusal is the recorded reason, and the failure that led to it is kept as causeReason.
      return giveUp({ error: refusal, reason: 'code-loss-risk', causeReason: reason })
    }
    onProgress({ type: 'resolution:fallback', filePath, error, ...(isExhausted && { cause: error.code }) })
    const description = `No decision could be had, so the ${side} side was taken at every conflict.`
    // No chunks are passed, because fileStrategy decides the whole file. The confidence of 0 and
    // the fallback flag set it apart from an answer of the model.
    return {
      ...buildFileResolution(conflict, [], { fileStrategy: side, confidence: 0, description }),
      fallback: true,
    }
  }
}

/** Whether a side has something at a conflict that neither the base nor the other side has. */
const hasOwnChanges = ({ markers }: FileConflict, side: Side, taken: Side): boolean =>
  markers.some((marker) => marker[side].trim() !== '' && marker[side] !== marker.base && marker[side] !== marker[taken])
