/*
 * Reads the comments of one issue through a query and draws exactly one of four outcomes: an error
 * with a retry button, a loading line, nothing, or the list. The checks in `ItemComments` run in
 * that order, and the list relies on the earlier ones having returned. The two small components
 * below it draw the error and loading states.
 */
import type { ItemOfKind } from '#ui/work/items/items.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useIssueComments } from '#ui/providers/data/item-queries.ts'
import { ProviderMarkup } from './provider-markup.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { PersonAvatar } from '#ui/providers/previews/person-avatar.tsx'
import styles from '#ui/providers/previews/preview.module.css'

/** The comments on an issue. Draws nothing when its host can't be asked. */
export function ItemComments({ item, refreshSignal }: { item: ItemOfKind<'issue'>; refreshSignal?: unknown }) {
  const t = useTranslation()
  const now = useNow()
  const { providerId, issue } = item.issue
  const { data, error, isPending, isFetching, refetch } = useIssueComments(item.issue, refreshSignal)
  // Checked before the data, so the error notice takes the place of the list even if the query
  // still holds comments from an earlier read.
  if (error) return <CommentsError retrying={isFetching} onRetry={() => void refetch()} />
  if (isPending) return <CommentsLoading />
  // An answer other than `ok` and an empty list both leave out the whole section, so no heading
  // stands above nothing.
  if (data.status !== 'ok' || data.comments.length === 0) return null
  return (
    <section className={styles.comments} aria-label={t('dashboard.preview.comments.title')}>
      <h3>{t('dashboard.preview.comments.title')}</h3>
      {data.truncated && <p className={styles.more}>{t('dashboard.preview.comments.truncated')}</p>}
      {data.comments.map(({ id, name, avatarUrl, createdAt, body }) => (
        <article key={id}>
          <header>
            <PersonAvatar person={{ username: name, ...(avatarUrl && { avatarUrl }) }} />
            <strong>{name}</strong> <span>{messageAgeText(t, createdAt, now)}</span>
          </header>
          <ProviderMarkup providerId={providerId} itemUrl={issue.url} commentId={id} source={body} />
        </article>
      ))}
    </section>
  )
}

/**
 * The `status` role lets screen readers announce the loading politely, whereas the error below
 * uses `alert`, which interrupts.
 */
function CommentsLoading() {
  const t = useTranslation()
  return (
    <p role="status" className={styles.commentsLoading}>
      <Spinner size="sm" />
      {t('dashboard.preview.comments.loading')}
    </p>
  )
}

interface CommentsErrorProps {
  /**
   * True while any fetch of the query runs; it puts the retry button into its loading state.
   */
  retrying: boolean
  onRetry: () => void
}

function CommentsError({ retrying, onRetry }: CommentsErrorProps) {
  const t = useTranslation()
  return (
    <p role="alert" className={styles.commentsError}>
      {t('dashboard.preview.comments.failed')}
      <Button variant="quiet" size="xs" loading={retrying} onClick={onRetry}>
        {t('dashboard.preview.comments.retry')}
      </Button>
    </p>
  )
}
