import {
  completenessWarnings,
  mergeWarning,
  type IntegrationWarning,
} from '#common/providers/reads/integration-warnings.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { SettledResult } from '#common/providers/reads/settled-result.ts'
import {
  failureWarning,
  notConnectedWarning,
  readCompletionWarning,
  type ReadCompletion,
  type ReadOrigin,
} from './read-warnings.ts'

export interface ReadAnswer<Item> {
  items: Item[]
  warnings: IntegrationWarning[]
  /** Set when a part of the read has failed. An empty list without this mark really is empty. */
  fetchFailed?: boolean
}

/** Collects what went wrong in the steps of one read of one connection. */
export class ReadReport {
  readonly origin: ReadOrigin
  readonly warnings: IntegrationWarning[] = []
  fetchFailed = false
  /** Whether a request has failed, and not only the mapping of single items. */
  requestFailed = false
  truncated = false
  /**
   * Whether a missing session is a failure: a caller who names a connection or a host expects it to exist, while a read
   * of all providers skips missing ones.
   */
  readonly #expectsSession: boolean

  constructor(origin: ReadOrigin, expectsSession: boolean) {
    this.origin = origin
    this.#expectsSession = expectsSession
  }

  warn(warning: IntegrationWarning): void {
    mergeWarning(this.warnings, warning)
  }

  fail(warning: IntegrationWarning): void {
    this.warn(warning)
    this.fetchFailed = this.requestFailed = true
  }

  /** Takes the value of a settled read. Its error, or the lack of an expected session, becomes a warning. */
  take<Value>(result: SettledResult<Value>): Value | undefined {
    if (result?.error) this.fail(failureWarning(this.origin, result.error))
    else if (!result && this.#expectsSession) this.fail(notConnectedWarning(this.origin))
    return result?.value
  }

  addMetadata(metadata: ProviderReadMetadata | undefined): void {
    const { providerId, domain, connectionId } = this.origin
    const found = completenessWarnings(providerId, domain, connectionId, metadata)
    for (const warning of found.warnings) this.warn(warning)
    this.fetchFailed ||= found.fetchFailed
    this.requestFailed ||= found.requestFailed
    this.truncated ||= found.truncated
  }

  /** Notes that rows are missing, and why, unless a warning says that already. */
  truncate(label: string, completion: ReadCompletion): void {
    this.truncated = true
    if (completion === 'page-budget' || this.warnings.length === 0)
      this.warn(readCompletionWarning(this.origin, label, completion))
  }

  answer<Item>(items: Item[]): ReadAnswer<Item> {
    return { items, warnings: this.warnings, ...(this.fetchFailed && { fetchFailed: true }) }
  }
}

export function mergeWarnings(answers: readonly { warnings: readonly IntegrationWarning[] }[]): IntegrationWarning[] {
  const merged: IntegrationWarning[] = []
  for (const { warnings } of answers) for (const warning of warnings) mergeWarning(merged, warning)
  return merged
}
