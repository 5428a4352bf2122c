/*
 * Draws the notices around the to-do list: providers that failed, a list that couldn't be read,
 * lists that were skipped, repositories still pending, and a scope warning. Each gets its facts as
 * props and reports presses through callbacks, except signing in, which opens the connect dialog
 * directly. `ProviderFailures` draws one box per provider and leaves the wording to
 * `ProviderFailureLine`. Notices without anything to say draw nothing, apart from the pending
 * note, which keeps its empty live region.
 */
import { EyeOff, Info, TriangleAlert } from 'lucide-react'
import type { RepositoryListOutcome } from '#common/providers/read-answers.ts'
import type { ReadFailureKind } from '#common/providers/read-health.ts'
import type { MessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { TextWithSlots } from '#ui/components/menus/menu-items.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { skippedListsNoteText, type SkippedList } from '#ui/providers/data/lists/skipped-lists.ts'
import { openConnectDialog } from '#ui/providers/connect/connect-requests.ts'
import { tokenForms } from '#ui/providers/connect/token-forms.ts'
import { ProviderRefreshGate } from './refresh-gate.tsx'
import type { ProviderReadFailure } from './read-failures.ts'
import styles from './todo.module.css'

/**
 * `satisfies` makes the type check fail when a failure kind has no text here, and `as const` keeps
 * the exact message keys.
 */
const failureTexts = {
  auth: 'dashboard.todo.providerFailure.auth',
  'rate-limit': 'dashboard.todo.providerFailure.rateLimit',
  unreachable: 'dashboard.todo.providerFailure.unreachable',
  'unexpected-response': 'dashboard.todo.providerFailure.unexpectedResponse',
  incomplete: 'dashboard.todo.providerFailure.incomplete',
  other: 'dashboard.todo.providerFailure.other',
} as const satisfies Record<ReadFailureKind, MessageKey>

interface ProviderFailureLineProps {
  /**
   * Only the fields that the wording needs, so the line can also be drawn by callers that don't
   * hold a whole failure.
   */
  failure: Pick<ProviderReadFailure, 'providerId' | 'name' | 'kind' | 'rowsKept' | 'pending'>
}

/** What keeps a provider's items away, in one line. */
export function ProviderFailureLine({ failure }: ProviderFailureLineProps) {
  const { providerId, name, kind, rowsKept, pending } = failure
  const t = useTranslation()
  // Not every provider needs to have a token form or a hint in it; without one the sentence simply
  // ends earlier.
  const accessHint = tokenForms[providerId]?.accessHint
  const names = { provider: <strong className={styles.provider}>{name}</strong> }
  // A renewal under way wins over the kind: a failure of kind `auth` with `pending` at `renewing`
  // reads as renewing, not as a sign-in problem.
  const key = pending === 'renewing' ? 'dashboard.todo.providerFailure.renewing' : failureTexts[kind]
  // The optional sentences follow in the same line, which is why each begins with a space. The
  // access hint is added only for `incomplete`.
  return (
    <>
      <TextWithSlots text={({ provider = '' }) => t(key, { provider })} names={names} />
      {rowsKept && ` ${t('dashboard.todo.providerFailure.rowsKept')}`}
      {accessHint && kind === 'incomplete' && ` ${t(accessHint)}`}
    </>
  )
}

interface ProviderFailuresProps {
  failures: readonly ProviderReadFailure[]
  onRetry: () => void
  isRetrying: boolean
  /** Leaves the provider's items out, and its troubles with them. */
  onFilterOut: (failure: ProviderReadFailure) => void
}

export function ProviderFailures({ failures, onRetry, isRetrying, onFilterOut }: ProviderFailuresProps) {
  const t = useTranslation()
  // The provider id is the key, so the list may hold one failure per provider at most. For `auth`
  // the way out is signing in, and the button is passed along to the dialog; the other kinds offer
  // a retry, which shows as busy while a refresh runs.
  return failures.map((failure) => (
    <div key={failure.providerId} role="status" data-tone="warning" className={styles.notice}>
      <TriangleAlert aria-hidden className={iconClass('sm')} />
      <p>
        <ProviderFailureLine failure={failure} />
      </p>
      {failure.kind === 'auth' ? (
        <Button
          variant="quiet"
          size="xs"
          onClick={({ currentTarget }) => openConnectDialog(failure.providerId, currentTarget, null)}
        >
          {t('dashboard.todo.providerFailure.signIn')}
        </Button>
      ) : (
        <ProviderRefreshGate label={t('dashboard.preview.comments.retry')} busy={isRetrying}>
          <Button variant="quiet" size="xs" loading={isRetrying} onClick={onRetry}>
            {t('dashboard.preview.comments.retry')}
          </Button>
        </ProviderRefreshGate>
      )}
      <IconButton
        size="xs"
        label={t('dashboard.todo.providerFailure.filterOut', { provider: failure.name })}
        onClick={() => onFilterOut(failure)}
      >
        <EyeOff aria-hidden />
      </IconButton>
    </div>
  ))
}

/** A list is missing, and the others are there. */
export function ReadErrorNotice({ error, onRetry }: { error: Error; onRetry: () => void }) {
  const t = useTranslation()
  // An `alert` is read out at once, unlike the `status` of the provider notices. The error's
  // message is shown as it is, without translation.
  return (
    <div role="alert" data-tone="warning" className={styles.notice}>
      <TriangleAlert aria-hidden className={iconClass('sm')} />
      <p>{error.message}</p>
      <Button variant="quiet" size="xs" onClick={onRetry}>
        {t('dashboard.preview.comments.retry')}
      </Button>
    </div>
  )
}

interface SkippedListsNoteProps {
  skipped: readonly SkippedList[]
  chosen: readonly string[]
  onChoose: () => void
}

/** Says which lists are too long to be among the others. */
export function SkippedListsNote({ skipped, chosen, onChoose }: SkippedListsNoteProps) {
  const t = useTranslation()
  const text = skippedListsNoteText(t, skipped, chosen)
  // No text means that there is nothing to tell about the skipped lists, given what the person has
  // chosen.
  if (!text) return null
  return (
    <div role="note" className={styles.notice}>
      <Info aria-hidden className={iconClass('sm')} />
      <p>{text}</p>
      <Button variant="secondary" size="xs" onClick={onChoose}>
        {t('dashboard.todo.skippedNote.choose')}
      </Button>
    </div>
  )
}

type Pending = RepositoryListOutcome['pendingRepos']

const pendingText = (t: Translator, pending: Pending): string | undefined => {
  // Adds up all entries: counts of 3 and 2 give a note about 5. An empty list or only zeros give
  // 0, and so no text.
  const count = pending.reduce((sum, each) => sum + each.count, 0)
  return count > 0 ? t('dashboard.todo.pending', { count }) : undefined
}

/** Always there, so that whoever can't see it hears when it gets a text. */
export function TodoPendingNote({ pending }: { pending: Pending }) {
  const text = pendingText(useTranslation(), pending)
  // Only the paragraph comes and goes. A live region that was added together with its text might
  // not be read out.
  return (
    <div role="status" aria-live="polite">
      {text && (
        <p className={styles.notice}>
          <Info aria-hidden className={iconClass('sm')} />
          {text}
        </p>
      )}
    </div>
  )
}

/**
 * A bare line without a role or a box of its own; the caller passes the finished text.
 */
export const ScopeWarningLine = ({ warning }: { warning: string }) => (
  <p className={styles.warning}>
    <TriangleAlert aria-hidden className={iconClass('sm')} />
    {warning}
  </p>
)
