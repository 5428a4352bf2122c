import { getLogScope } from '#backend/foundation/logging/log-scope.ts'
import { AbortAggregate } from '#common/async/abort-aggregate.ts'
import { CancellationError, isCancellation, rejectOnAbort, throwIfCancelled } from '#common/async/cancellation.ts'
import { FailureBackoff } from '#common/providers/reads/failure-backoff.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  LookupBackedOffError,
  ProviderRateLimitError,
} from '#backend/providers/clients/core/errors.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import type { ClientFrame } from '#backend/providers/clients/frame/client-frame.ts'
import { takeDeferredFailureNotice } from '#backend/providers/clients/frame/failure-notices.ts'
import { createRequests, fullPathOf, type GitLabCall, type ProjectName } from './requests.ts'

export interface ProjectLookupOptions {
  /** Whether a lookup that has just failed is answered without a request. On by default. */
  backoff?: boolean
  /** Whether a failure is thrown, in place of being answered with undefined. */
  strict?: boolean
}

interface Lookup {
  id: Promise<string | undefined>
  /** What the callers of the lookup want, joined. */
  callers: { backoff: boolean; reportFailure: boolean }
  /** Ends the request when all callers have left; absent once it has settled. */
  aborts?: AbortAggregate
}

const isAbort = (error: unknown) => isCancellation(error) && (error as CancellationError).reason !== 'timeout'

/** Finds the numeric ids of projects, which GitLab's REST API needs. Callers at the same time share one request. */
export class ProjectIds {
  readonly #frame: ClientFrame
  readonly #lookups = new Map<string, Lookup>()
  /**
   * Failures by integration, after which lookups aren't sent again at once. `refused` holds those whose credential was
   * refused, which a strict caller still tries.
   */
  readonly #backoffs = new WeakMap<object, { failed: FailureBackoff; refused: FailureBackoff }>()

  constructor(frame: ClientFrame) {
    this.#frame = frame
  }

  /** The id of a project; undefined when it doesn't exist. */
  async getProjectId(
    call: GitLabCall,
    project: ProjectName,
    { backoff = true, strict = false }: ProjectLookupOptions = {},
  ) {
    try {
      throwIfCancelled(call.signal)
      const key = `${call.baseUrl ?? ''}|${tokenFingerprint(call.session.accessToken)}|${fullPathOf(project)}`
      let lookup = this.#lookups.get(key)
      if (!lookup || lookup.aborts?.signal.aborted) {
        if (backoff) this.#refuseWhileBackedOff(call, key, project, strict)
        lookup = this.#start(call, key, project)
      }
      lookup.callers.backoff ||= backoff
      lookup.callers.reportFailure ||= !call.deferFailure
      lookup.aborts?.add(call.signal)
      return await rejectOnAbort(lookup.id, call.signal)
    } catch (error) {
      if (strict) throw error
      return undefined
    }
  }

  resetCaches(): void {
    this.#lookups.clear()
  }

  #backoffsOf({ integration }: GitLabCall) {
    return this.#backoffs.getOrInsertComputed(integration, () => ({
      failed: new FailureBackoff(),
      refused: new FailureBackoff(),
    }))
  }

  #refuseWhileBackedOff(call: GitLabCall, key: string, project: ProjectName, strict: boolean): void {
    const { failed, refused } = this.#backoffsOf(call)
    const until =
      failed.backedOffUntil(key, Date.now()) ?? (strict ? undefined : refused.backedOffUntil(key, Date.now()))
    if (until !== undefined)
      throw new LookupBackedOffError(until, `The GitLab project lookup of ${fullPathOf(project)}`)
  }

  #start(call: GitLabCall, key: string, project: ProjectName): Lookup {
    const { failed, refused } = this.#backoffsOf(call)
    const aborts = new AbortAggregate()
    const callers = { backoff: false, reportFailure: false }
    const read = async () => {
      try {
        const id = await this.#getProjectIdCore({ ...call, signal: aborts.signal, deferFailure: true }, project)
        failed.clear(key)
        refused.clear(key)
        return id
      } catch (error) {
        if (this.#lookups.get(key) === lookup) this.#lookups.delete(key)
        if (isAbort(error)) throw error
        const isRefused = AuthenticationError.is(error) && error.reason !== AuthenticationErrorReason.noAccess
        const until = ProviderRateLimitError.is(error) && error.resetAt ? error.resetAt * 1000 : undefined
        if (callers.backoff) (isRefused ? refused : failed).fail(key, Date.now(), until)
        const notice = callers.reportFailure ? takeDeferredFailureNotice(error) : undefined
        if (notice) call.integration.trackRequestException({ connectionId: notice.connectionId })
        notice?.show()
        throw this.#frame.handleException(error)
      } finally {
        aborts.dispose()
        lookup.aborts = undefined
      }
    }
    const lookup: Lookup = { id: read(), callers, aborts }
    this.#lookups.set(key, lookup)
    return lookup
  }

  async #getProjectIdCore(call: GitLabCall, project: ProjectName): Promise<string | undefined> {
    const data = await createRequests(this.#frame, call).graphql<{ project: { id: string } | null }>(
      'query getProjectId($fullPath: ID!) { project(fullPath: $fullPath) { id } }',
      { fullPath: fullPathOf(project) },
    )
    const id = /gid:\/\/gitlab\/Project\/(\d+)\b/.exec(data?.project?.id ?? '')?.[1]
    if (id) getLogScope()?.addExitInfo(`projectId=${id}`)
    return id
  }
}
