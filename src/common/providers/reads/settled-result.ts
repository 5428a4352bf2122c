import type { ProviderReadFailure } from './read-metadata.ts'

/**
 * The answer of every integration read; nothing when the integration is not connected. Reads that time the provider's
 * call add `duration`, in milliseconds.
 */
export type SettledResult<Value> =
  | { value: Value; error?: undefined; duration?: number }
  | { value?: undefined; error: Error; duration?: number }
  | undefined

/** One item of a batch read. A fulfilled item without a value does not exist. */
export type SettledItem<Value> =
  | { status: 'fulfilled'; value: Value | undefined }
  | { status: 'rejected'; reason: unknown; failure?: ProviderReadFailure }
