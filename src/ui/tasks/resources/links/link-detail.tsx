/*
 * Shows one address of a task in full. LinkDetail first looks for a link resource with that
 * address and hands it to BoundLinkDetail, which adds the menu, renaming and refreshing. Without
 * one it looks among the items the hosts reported for the task, and draws a plain preview if it
 * finds a pull request there. Both ways end in ItemPreview, which adds a notice when the host has
 * told nothing and there is a way to retry.
 */
import { ExternalLink, RefreshCw } from 'lucide-react'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { LoadingStatus, spinning } from '#ui/components/primitives/status/spinner.tsx'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import { openExternalAddress, safeLink } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PreviewPanel } from '#ui/session/previews/preview-panel.tsx'
import { usePreviewedItem } from '#ui/providers/previews/use-previewed-item.ts'
import { useRefreshTaskLinks } from '#ui/work/tasks/task-links.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { ResourceIcon, ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { linkLabel } from '#ui/work/rows/resource-label.ts'
import { useResourceMenu } from '../actions/use-resource-menu.tsx'
import { useResourceRename } from '../actions/use-resource-rename.ts'
import { CopyIconButton } from '../detail/copy-icon-button.tsx'
import { DetailEmptyState, DetailFrame } from '../detail/detail-frame.tsx'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { isToldByHost, linkPreviewItem } from '#ui/providers/previews/link-preview-item.ts'
import previewStyles from '#ui/providers/previews/preview.module.css'
import { ProviderReadNotice } from '#ui/providers/previews/provider-read-notice.tsx'
import { useTaskItems } from './use-task-items.ts'

interface LinkDetailProps {
  taskId: string
  url: string
  titleRow?: DetailTitleRow | undefined
}

/** A link of a task, or a pull request that belongs to one of its branches. */
export function LinkDetail({ taskId, url, titleRow }: LinkDetailProps) {
  const t = useTranslation()
  const { data: resources } = useTaskResources(taskId)
  const { items, isResolving } = useTaskItems(taskId)
  const link = resources?.find((resource): resource is LinkResource => resource.kind === 'link' && resource.url === url)
  // The key remounts the detail when another link takes its place, so that the state of a refresh
  // or a rename isn't carried over to it.
  if (link) return <BoundLinkDetail key={link.id} taskId={taskId} link={link} titleRow={titleRow} />

  // foundLink fills in the fields of a link that has no record, leaving the address as the one
  // thing to match by.
  const item = items && linkPreviewItem(items, { ...foundLink, url })
  if (item) {
    return (
      <DetailFrame
        title={item.title}
        titleRow={{ glyph: <ResourceKindIcon kind="pr" token={item.statusToken} />, ...titleRow }}
      >
        <ItemPreview item={item} />
      </DetailFrame>
    )
  }
  // The empty state has to wait for both sources: as long as the resources are not loaded or the
  // hosts are still being asked, the address may yet turn up.
  return isResolving || !resources ? <LoadingStatus label={t('common.loading')} /> : <DetailEmptyState />
}

/** A pull request that nobody has linked, of which the host alone tells. */
const foundLink = {
  linkKind: 'pr',
  provider: null,
  identifier: null,
  title: null,
  status: null,
  draft: null,
  merged: null,
  headBranch: null,
} as const

interface BoundLinkDetailProps {
  taskId: string
  link: LinkResource
  titleRow: DetailTitleRow | undefined
}

/**
 * Draws a link that the task holds. The title is the link's own label, else the item's title, else
 * what linkLabel makes of it. The caller's titleRow is spread last, so its fields win over the
 * glyph and the menu set here.
 */
function BoundLinkDetail({ taskId, link, titleRow }: BoundLinkDetailProps) {
  const t = useTranslation()
  const { items, isResolving } = useTaskItems(taskId)
  const rename = useResourceRename(taskId, link)
  const refresh = useRefreshTaskLinks()
  const { sections, removeDialog } = useResourceMenu(taskId, link)
  const { linkKind, provider, url } = link
  // Only pull requests and issues have an item to preview and a refresh button. Other links fall
  // through to the plain address.
  const isItem = linkKind === 'pr' || linkKind === 'issue'
  const item = isItem && items ? linkPreviewItem(items, link) : null
  // Serves both the refresh button and the notice's retry, so the two share one pending state.
  const readAgain = () => refresh.mutate({ taskId, bindingId: link.id, force: true })
  // Without a result here the open button is left out, but the address still shows as text and can
  // be copied.
  const address = safeLink(url)
  return (
    <DetailFrame
      title={link.label ?? item?.title ?? linkLabel(link)}
      titleRow={{ glyph: <ResourceIcon resource={link} />, nameMenu: sections, ...titleRow }}
      rename={rename}
      actions={
        <>
          {isItem && (
            <IconButton
              size="xs"
              label={t('taskDetail.action.refreshLink')}
              disabled={refresh.isPending}
              onClick={readAgain}
            >
              <RefreshCw aria-hidden className={refresh.isPending ? spinning : undefined} />
            </IconButton>
          )}
          <CopyIconButton text={url} label={t('common.copyLink')} />
        </>
      }
    >
      {removeDialog}
      {item ? (
        <ItemPreview
          item={item}
          hasStatus={link.status !== null}
          isResolving={isResolving}
          retrying={refresh.isPending}
          onRetry={readAgain}
          refreshSignal={refresh.isSuccess ? refresh.submittedAt : undefined}
        />
      ) : (
        <div className={previewStyles.plain}>
          <p>{url}</p>
          {address && (
            <Button size="sm" onClick={() => openExternalAddress(address)}>
              <ExternalLink aria-hidden />
              {t('taskDetail.action.openLink')}
            </Button>
          )}
        </div>
      )}
      {provider === null && isItem && !item && <p>{t('dashboard.preview.reader.unknownHost')}</p>}
    </DetailFrame>
  )
}

interface ItemPreviewProps {
  item: DashboardItem
  /** The link keeps what the host has said before. */
  hasStatus?: boolean
  /** The link's host has not answered yet. */
  isResolving?: boolean
  retrying?: boolean
  /**
   * Left out for a pull request without a link record, which also keeps the notice away.
   */
  onRetry?: () => void
  /**
   * The time at which the last successful refresh was submitted. It differs from one success to
   * the next, which a plain true would not, and is undefined before the first and while another
   * runs.
   */
  refreshSignal?: unknown
}

function ItemPreview({ item, hasStatus = false, isResolving = false, ...reading }: ItemPreviewProps) {
  const { retrying = false, onRetry, refreshSignal } = reading
  // The status shows if the host has told of the item or the link has a status stored from before.
  // The notice depends on the host alone, so a stored status and the notice can show together.
  const isTold = isToldByHost(itemRecord(item))
  return (
    <PreviewPanel
      item={item}
      showsTitle={false}
      showsStatus={isTold || hasStatus}
      refreshSignal={refreshSignal}
      notice={!isTold && !isResolving && onRetry && <UntoldNotice item={item} retrying={retrying} onRetry={onRetry} />}
    />
  )
}

function UntoldNotice({ item, ...reading }: { item: DashboardItem; retrying: boolean; onRetry: () => void }) {
  const { kind, provider } = item
  // Only null counts as missing; undefined does not, so the notice doesn't call an item missing
  // before there is an answer.
  const { item: told } = usePreviewedItem({ url: itemRecord(item).url, kind, providerId: provider })
  return <ProviderReadNotice providerId={provider} isMissing={told === null} {...reading} />
}
