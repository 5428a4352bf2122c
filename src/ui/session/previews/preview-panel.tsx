import { ExternalLink } from 'lucide-react'
import type { ReactNode } from 'react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import { openExternalAddress, safeLink } from '#ui/foundation/links/external-address.ts'
import { ItemComments } from './item-comments.tsx'
import { isToldByHost } from '#ui/providers/previews/link-preview-item.ts'
import { PreviewHeaderChips, PreviewMetaLine, PreviewPeople } from '#ui/providers/previews/preview-parts.tsx'
import previewStyles from '#ui/providers/previews/preview.module.css'
import { ReviewerAvatars } from '#ui/providers/previews/reviewers.tsx'
import { GitHubIssueMenu, GitHubPullRequestButton } from '#ui/providers/previews/github-manage.tsx'
import { BranchLine, ReviewLines } from '#ui/providers/previews/preview-lines.tsx'
import styles from '#ui/providers/previews/previews.module.css'
import { ProviderMarkup } from './provider-markup.tsx'

interface PreviewPanelProps {
  item: DashboardItem
  /** False where the title stands above the panel. */
  showsTitle?: boolean
  /** False while the status isn't known. */
  showsStatus?: boolean
  /** Says why there is nothing more to show. */
  notice?: ReactNode
  /** When this changes, the comments are read again. */
  refreshSignal?: unknown
}

/** Shows an issue or pull request with its text, its comments and the actions on its host. */
export function PreviewPanel({
  item,
  showsTitle = true,
  showsStatus = true,
  notice,
  refreshSignal,
}: PreviewPanelProps) {
  const record = itemRecord(item)
  const { description, url } = record
  const isTold = isToldByHost(record)
  const reviewers = item.kind === 'pr' ? item.pr.pullRequest.reviewers : undefined
  return (
    <div className={previewStyles.preview}>
      {showsTitle && <TitleLine url={url} identifier={item.ref} title={item.title} />}
      <div className={styles.panelHead}>
        <PreviewHeaderChips item={item} />
        {item.kind === 'issue' && <GitHubIssueMenu entry={item.issue} />}
      </div>
      <PreviewMetaLine item={item} showsStatus={showsStatus} />
      {notice}
      {item.kind === 'pr' && <BranchLine {...item.pr.pullRequest} />}
      {item.kind === 'pr' && <ReviewLines pullRequest={item.pr.pullRequest} status={item.statusToken} />}
      {item.kind === 'pr' && <GitHubPullRequestButton entry={item.pr} hasText />}
      <PreviewPeople item={item} />
      {reviewers && reviewers.length > 0 && <ReviewerAvatars reviewers={reviewers} />}
      {item.kind === 'issue' && item.issue.issue.descriptionField && (
        <h3>{fieldTitle(item.issue.issue.descriptionField)}</h3>
      )}
      {description && <ProviderMarkup providerId={item.provider} itemUrl={url} source={description} />}
      {item.kind === 'issue' && isTold && !notice && (
        <ItemComments key={url} item={item} refreshSignal={refreshSignal} />
      )}
    </div>
  )
}

/**
 * The title of a field from its reference name: `Microsoft.VSTS.TCM.ReproSteps` of Azure DevOps becomes "Repro Steps".
 */
const fieldTitle = (reference: string) =>
  reference
    .split('.')
    .at(-1)
    ?.replace(/(?<=[a-z])(?=[A-Z])/g, ' ')

/** The title, as a link that opens the item on its host outside of this page. */
function TitleLine({ url, identifier, title }: { url: string; identifier: string; title: string }) {
  const address = safeLink(url)
  const text = (
    <>
      {identifier && <span className={styles.quiet}>{identifier}</span>} {title}
    </>
  )
  if (!address) return <h2 className={styles.panelTitle}>{text}</h2>
  const open = (event: { preventDefault: () => void }) => {
    event.preventDefault()
    openExternalAddress(address)
  }
  return (
    <h2 className={styles.panelTitle}>
      <a href={address} onClick={open} onAuxClick={(event) => event.button === 1 && open(event)}>
        {text} <ExternalLink aria-hidden size={13} className={iconClass('sm')} />
      </a>
    </h2>
  )
}
