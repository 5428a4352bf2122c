/*
 * Draws the preview of a linked issue or pull request, which `PreviewHoverCard` loads late and
 * shows in its card. `PreviewCard` asks for the item and hands over to `ItemCard` as soon as there
 * is one. Until then it builds a head from the link alone, with either a loading skeleton or a
 * notice that offers another read below it.
 */
import { providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { ToneTile } from '#ui/work/rows/tone-tile.tsx'
import { PreviewMetaLine } from '#ui/providers/previews/preview-parts.tsx'
import { ProviderReadNotice } from '#ui/providers/previews/provider-read-notice.tsx'
import { GitHubIssueMenu, GitHubPullRequestButton } from '#ui/providers/previews/github-manage.tsx'
import { useKeyedCardState } from '#ui/providers/previews/keyed-card-state.ts'
import type { ShownLink } from '#ui/providers/previews/link-binding.ts'
import { BranchLine, PersonLine, ReviewLines } from '#ui/providers/previews/preview-lines.tsx'
import styles from '#ui/providers/previews/previews.module.css'
import { ProviderMarkup } from './provider-markup.tsx'
import { usePreviewedItem } from '#ui/providers/previews/use-previewed-item.ts'

/** Shows what the host says of a linked issue or pull request. Until that is read, it shows what the link tells. */
export function PreviewCard({ link }: { link: ShownLink }) {
  const t = useTranslation()
  // `item` has three states: an object once read, `null` when the host has no such item, and
  // `undefined` while nothing is known.
  const { item, error, isReading, readAgain } = usePreviewedItem(link)
  const providerId = link.providerId as ProviderId
  // Comes before the look at `error`, so an item that is at hand stays visible even when a read
  // has failed.
  if (item) return <ItemCard item={item} />
  // The skeleton needs a running read with neither an error nor a `null` item. Without a read in
  // progress the notice appears, so the card doesn't pretend to load. After an error, a new read
  // keeps the notice and marks it as retrying.
  return (
    <div className={styles.card}>
      <div className={styles.cardHead}>
        <ToneTile tone={link.kind} dim>
          <ResourceKindIcon kind={link.kind} token={link.status} />
        </ToneTile>
        <strong className={styles.cardTitle}>{link.title || link.url}</strong>
      </div>
      {item === null || error || !isReading ? (
        <ProviderReadNotice
          providerId={providerId}
          isMissing={item === null}
          retrying={isReading}
          onRetry={readAgain}
        />
      ) : (
        <div role="status" aria-label={t('common.loading')} className={styles.skeleton}>
          <span />
          <span />
          <span />
        </div>
      )}
    </div>
  )
}

function ItemCard({ item }: { item: DashboardItem }) {
  const t = useTranslation()
  const { kind, provider, ref, statusCategory, statusToken, title } = item
  const { description, url } = itemRecord(item)
  // The open or collapsed state is kept under the item's url, starting from `collapsed`. The
  // button only ever sets it to whole; nothing here folds the text again.
  const [{ isWhole }, setReading] = useKeyedCardState(url, collapsed)
  // The description is passed on in full, and `data-whole` tells the stylesheet whether to limit
  // it. `|| undefined` leaves the attribute out when false, as React would otherwise write
  // `data-whole="false"`. The button depends on the length of the source, markup included: 280
  // characters show none, 281 do.
  return (
    <article className={styles.card}>
      <header className={styles.cardHead}>
        <ToneTile tone={kind}>
          <ResourceKindIcon kind={kind} token={statusToken} category={statusCategory} />
        </ToneTile>
        <div className={styles.cardNames}>
          <span className={styles.quiet}>
            {providerNames[provider]} {ref}
          </span>
          <strong className={styles.cardTitle}>{title}</strong>
        </div>
        {item.kind === 'pr' ? <GitHubPullRequestButton entry={item.pr} /> : <GitHubIssueMenu entry={item.issue} />}
      </header>
      <PreviewMetaLine item={item} />
      {item.kind === 'pr' && <BranchLine {...item.pr.pullRequest} />}
      {item.kind === 'pr' && <ReviewLines pullRequest={item.pr.pullRequest} status={statusToken} />}
      <PersonLine item={item} />
      {description && (
        <>
          <div className={styles.excerpt} data-whole={isWhole || undefined}>
            <ProviderMarkup providerId={provider} itemUrl={url} source={description} />
          </div>
          {!isWhole && description.length > excerptLength && (
            <Button size="xs" variant="quiet" onClick={() => setReading({ isWhole: true })}>
              {t('providers.preview.showAll')}
            </Button>
          )}
        </>
      )}
    </article>
  )
}

/**
 * A module constant, so each render passes the same object. It may stand below `ItemCard` because
 * it is read only when that renders, after the module has been evaluated.
 */
const collapsed = { isWhole: false }
/** The most characters that the excerpt has room for. */
const excerptLength = 280
