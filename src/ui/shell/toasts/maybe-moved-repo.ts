/*
 * Turns the refusal to add a repository that may be a known one moved elsewhere into a question
 * with two answers. The refusal is dug out of the toast's cause, and its data supplies the words
 * and both buttons. Each button adds the repository, refreshes the repository list and then runs
 * the toast's retry, if it has one.
 */
import type { QueryClient } from '@tanstack/react-query'
import { maybeMovedCode, type MaybeMovedRepo } from '#common/repositories/catalog.ts'
import { isRecord } from '#common/json/read.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ToastAction, ToastOptions } from '#ui/components/toasts/toast-options.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { findRefusal } from './find-refusal.ts'

interface Surroundings {
  translate: Translator
  app: Pick<BackendClient['app'], 'addRepo'>
  queryClient: QueryClient
  toast: { error(options: ToastOptions): unknown }
}

/** Makes a toast about a repository that may be a missing one, or its copy, ask which it is, and add it as that. */
export const decorateMaybeMovedToast =
  ({ translate, app, queryClient, toast }: Surroundings) =>
  (options: ToastOptions): ToastOptions => {
    const data = findRefusal(options.cause, maybeMovedCode)
    // Data without all four strings leaves the toast as it came, so no half-filled question is
    // asked.
    if (!isMaybeMoved(data)) return options
    const { path, repoId, name, formerPath } = data
    const answer = (label: string, movedFrom: string | null): ToastAction => ({
      label,
      effect: options.retry?.effect ?? 'in-place',
      async onClick() {
        try {
          await app.addRepo({ path, movedFrom })
        } catch (err) {
          toast.error({ title: translate('repo.add.failed'), cause: err })
          // A failed add ends here, so neither the refresh nor the retry runs.
          return false
        }
        // Awaited, so that lists in use are fetched again before the retry runs.
        await queryClient.invalidateQueries({ queryKey: queryKeys.repos() })
        await options.retry?.run()
        return true
      },
    })
    return {
      ...options,
      title: translate('repo.maybeMoved.title', { name }),
      message: translate('repo.maybeMoved.body', { path, formerPath }),
      duration: Infinity,
      actions: [
        answer(translate('repo.maybeMoved.copy'), null),
        answer(translate('repo.maybeMoved.moved'), repoId),
        ...(options.actions ?? []),
      ],
    }
  }

const isMaybeMoved = (data: unknown): data is MaybeMovedRepo =>
  isRecord(data) && [data.path, data.repoId, data.name, data.formerPath].every((value) => typeof value === 'string')
