/*
 * Draws the hover card of a link together with its context menu. PreviewLinkCard matches the link
 * against the task's resources: a bound one gets the menu of its resource, an unbound one a menu
 * built from what the link itself tells. Both put the entry for opening it here first and end in
 * CardWithMenu, which keeps the card and the menu from showing at once.
 */
import { PanelRightOpen } from 'lucide-react'
import type { ReactElement } from 'react'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { ContextMenuTrigger } from '#ui/components/menus/context-menu.tsx'
import { openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ExternalTriggerContextMenu } from '#ui/work/menus/drawing/external-trigger-menu.tsx'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { linkActionSections } from '#ui/work/menus/sections/link-sections.ts'
import { useResourceMenu } from '../actions/use-resource-menu.tsx'
import { useHoverSuppression } from '#ui/providers/previews/hover-suppression.ts'
import { bindLink } from '#ui/providers/previews/link-binding.ts'
import { foundLinkRemovalSection, useFoundLinkRemoval } from '#ui/providers/previews/use-found-link-removal.ts'
import { PreviewHoverCard, type PreviewHoverCardProps } from '#ui/session/previews/preview-hover-card.tsx'

/**
 * The trigger's wrapper is left out because CardWithMenu sets it to attach the menu.
 */
export interface PreviewLinkCardProps extends Omit<PreviewHoverCardProps, 'wrapTrigger'> {
  taskId: string
  /** What the task holds. */
  resources: readonly TaskResourceRecord[]
  /** Shows the item on the page. */
  onOpenInOrvane?: (() => void) | undefined
  /** Shows the worktree that has a pull request's branch. */
  onGoToWorktree?: (() => void) | undefined
  /** The link was found for the task, and can be kept from being found again. */
  detachUnbound?: boolean
}

/** The card of a link that is shown for a task, and with a secondary click the link's menu. */
export function PreviewLinkCard({ resources, ...props }: PreviewLinkCardProps) {
  const binding = bindLink(props.link, resources)
  // Two components, since each kind needs hooks of its own. A link that becomes bound while it is
  // shown is therefore mounted anew.
  return binding.kind === 'bound' ? (
    <BoundLinkCard {...props} resource={binding.resource} />
  ) : (
    <UnboundLinkCard {...props} />
  )
}

type LinkCardProps = Omit<PreviewLinkCardProps, 'resources'>

function BoundLinkCard(props: LinkCardProps & { resource: LinkResource }) {
  // detachUnbound has no meaning for a bound link. It is taken out here so that it isn't passed on
  // to the hover card with the rest.
  const { taskId, resource, onGoToWorktree, onOpenInOrvane, detachUnbound: _, ...card } = props
  const t = useTranslation()
  // The dialog belongs to the menu's sections and must be drawn beside the card, or an entry that
  // asks for confirmation would have nowhere to show it.
  const { sections, removeDialog } = useResourceMenu(taskId, resource, { onGoToWorktree })
  return (
    <>
      <CardWithMenu {...card} sections={[openSection(t, onOpenInOrvane), ...sections]} />
      {removeDialog}
    </>
  )
}

function UnboundLinkCard(props: LinkCardProps) {
  const { taskId, onGoToWorktree, onOpenInOrvane, detachUnbound = false, ...card } = props
  const t = useTranslation()
  const remove = useFoundLinkRemoval(taskId)
  // The link may leave these out, while the menu's target is given null for what is not known.
  const { headBranch = null, identifier = null, kind, providerId = null, title = null, url } = card.link
  // Takes the place of a resource for the menu: the link's kind becomes linkKind and its
  // providerId becomes provider.
  const target = { kind: 'unbound', url, linkKind: kind, title, identifier, headBranch, provider: providerId } as const
  return (
    <CardWithMenu
      {...card}
      sections={[
        openSection(t, onOpenInOrvane),
        ...linkActionSections(t, target, { onOpenUrl: openExternalAddress, onGoToWorktree }),
        ...(detachUnbound ? [foundLinkRemovalSection(t, () => void remove(card.link))] : []),
      ]}
    />
  )
}

/**
 * Without a handler the section stays but holds no items, so callers can put it in their list
 * without a condition.
 */
const openSection = (t: Translator, onOpen: (() => void) | undefined): MenuSection => ({
  id: 'open-in-orvane',
  items: onOpen
    ? [
        {
          id: 'open-in-orvane',
          type: 'action',
          label: t('providers.link.openHere'),
          icon: PanelRightOpen,
          handsOffFocus: true,
          onSelect: onOpen,
        },
      ]
    : [],
})

/**
 * The caller's own disabled is joined with the suppression rather than replaced by it, so closing
 * the menu doesn't enable a card that was meant to stay off.
 */
function CardWithMenu({ sections, disabled, ...card }: PreviewHoverCardProps & { sections: readonly MenuSection[] }) {
  const { suppressed, suppress } = useHoverSuppression()
  return (
    <PreviewHoverCard
      {...card}
      disabled={disabled || suppressed}
      wrapTrigger={(trigger: ReactElement) => (
        // The card would cover the menu, and come back as soon as that closes.
        <ExternalTriggerContextMenu sections={sections} onOpenChange={suppress}>
          <ContextMenuTrigger asChild>{trigger}</ContextMenuTrigger>
        </ExternalTriggerContextMenu>
      )}
    />
  )
}
