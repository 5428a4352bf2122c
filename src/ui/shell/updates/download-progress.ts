/*
 * Checks at run time that a value is a well-formed report of a download, so that callers can
 * discard anything else.
 */
import { isRecord } from '#common/json/read.ts'
import { updatePhases, type UpdateDownloadProgress } from '#contract/desktop-channels/updates.ts'

/**
 * NaN and Infinity are of type number too, and would spoil the percentage and the time left.
 */
const isCount = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0

/** The page may be newer than the application that reports. */
export function isUpdateDownloadProgress(value: unknown): value is UpdateDownloadProgress {
  if (!isRecord(value)) return false
  const { version, phase, progress } = value
  // A missing version fails here, as undefined is neither null nor a string.
  if (version !== null && typeof version !== 'string') return false
  if (!updatePhases.some((known) => known === phase)) return false
  if (progress === null) return true
  if (!isRecord(progress)) return false
  const { transferred, total, bytesPerSecond } = progress
  return isCount(transferred) && isCount(total) && (bytesPerSecond === null || isCount(bytesPerSecond))
}
