/*
 * Rewrites a toast whose cause holds a refusal for want of trust. The refused locations are read
 * from the error's cause chain, named with what the query cache already holds, and put into words
 * beside a button. Pressing it trusts all those locations in one call and then runs the retry,
 * while a failure to trust is told in a toast of its own.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import { isRecord } from '#common/json/read.ts'
import { showHidden } from '#common/text/hidden-characters.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ToastAction, ToastOptions } from '#ui/components/toasts/toast-options.ts'
import { findRefusal } from './find-refusal.ts'

interface Surroundings {
  translate: Translator
  app: Pick<BackendClient['app'], 'trustLocations'>
  queryClient: QueryClient
  toast: { error(options: ToastOptions): unknown }
}

/** Makes a toast about a place that isn't trusted say so, and offer to trust it. Others stay as they are. */
export const decorateTrustRefusalToast =
  ({ translate, app, queryClient, toast }: Surroundings) =>
  (options: ToastOptions): ToastOptions => {
    const locations = findRefusedLocations(options.cause)
    if (locations.length === 0) return options

    // The first location alone picks the wording: a path is shown by itself, passed through
    // `showHidden`, and other kinds are described by name.
    const [{ kind, id }] = locations as [UntrustedLocation]
    const text =
      kind === 'path'
        ? translate('repo.trust.refusedPath', { path: showHidden(id) })
        : describeRefusal(translate, findNames(queryClient, locations))
    // A fork lists what it would run. A file comes with its commands as detail; without one,
    // commands `a` and `b` become the primary text `a; b`.
    const runs = locations
      .flatMap((location) => (location.kind === 'fork' ? location.wouldRun : []))
      .map(({ file, commands }) => ({ primary: file || commands.join('; '), detail: file && commands.join('; ') }))
    const { retry } = options
    const trust: ToastAction = {
      label: translate(retry ? 'repo.trust.actionRetry' : 'repo.trust.action'),
      emphasis: 'primary',
      effect: retry?.effect ?? 'in-place',
      async onClick() {
        try {
          await app.trustLocations(locations)
        } catch (err) {
          const areFolders = locations.every((location) => location.kind === 'folder' || location.kind === 'path')
          toast.error({
            title: translate(areFolders ? 'repo.trust.failedFolder' : 'repo.trust.failed'),
            cause: err,
          })
          return false
        }
        // Stands outside the `try`, so a retry that fails isn't reported as a failure to trust.
        await retry?.run()
        return true
      },
    }
    // The text replaces the message if there is one, otherwise the title.
    return {
      ...options,
      ...(options.message ? { message: text } : { title: text }),
      ...(runs.length > 0 && { items: runs }),
      actions: [trust, ...(options.actions ?? [])],
    }
  }

function findRefusedLocations(error: unknown): readonly UntrustedLocation[] {
  const data = findRefusal(error, 'REPO_UNTRUSTED')
  return isRecord(data) && Array.isArray(data.locations) ? data.locations.filter(isRefusedLocation) : []
}

/**
 * The data comes untyped from an error, so entries of unknown kind or without a string id are
 * dropped.
 */
const isRefusedLocation = (value: unknown): value is UntrustedLocation =>
  isRecord(value) &&
  (['repo', 'folder', 'path'].includes(value.kind as string) ||
    (value.kind === 'fork' && typeof value.fork === 'string')) &&
  typeof value.id === 'string'

/**
 * Reads the cache without fetching; a repository or folder whose list isn't cached or lacks the id
 * gives no name.
 */
function findNames(queryClient: QueryClient, locations: readonly UntrustedLocation[]): string[] {
  const lists = { repo: queryKeys.repos(), folder: queryKeys.fsResources() }
  return locations.flatMap((location) => {
    if (location.kind === 'fork') return location.fork
    const { kind, id } = location
    if (kind === 'path') return id
    const list = queryClient.getQueryData<unknown>(lists[kind])
    const place = Array.isArray(list) ? list.find((item) => isRecord(item) && item.id === id) : undefined
    return isRecord(place) && typeof place.name === 'string' ? [place.name] : []
  })
}

function describeRefusal(translate: Translator, names: readonly string[]): string {
  const [name, ...others] = names
  // Happens when no place could be named.
  if (name === undefined) return translate('repo.trust.refusedUnnamed')
  if (others.length === 0) return translate('repo.trust.refusedOne', { name })
  const list = new Intl.ListFormat(translate.locale, { type: 'conjunction' })
  return translate('repo.trust.refusedMany', { names: list.format(names) })
}
