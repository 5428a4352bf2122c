/*
 * Turns a link into menu entries in three groups: open, copy and remove. `linkMenuEntries` reads
 * the same facts from a bound or an unbound target, and asks `removeEntry` for the last group only
 * when the link is bound. Whether that entry deletes or detaches follows from
 * `resourceRemovalTexts`, so its label, icon and callback agree. `linkActionSections` reuses the
 * first two groups as sections.
 */
import { Copy, ExternalLink, GitBranch, Hash, Link, Trash2, Unlink } from 'lucide-react'
import { isProviderId, providerNames } from '#common/providers/provider-ids.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { entriesOf, type MenuEntry, type MenuSection } from '../menu-section.ts'
import { resourceRemovalTexts } from './removal-texts.ts'

type LinkFacts = Pick<LinkResource, 'url' | 'linkKind' | 'title' | 'identifier' | 'headBranch' | 'provider'>

/** `unbound`: found for the task, but not linked to it. */
export type LinkTarget = { kind: 'bound'; link: LinkResource } | ({ kind: 'unbound' } & LinkFacts)

/**
 * Leaving out an optional callback takes its entry out of the menu. `onOpenUrl` is required, but
 * its entry also needs an address that `safeLink` accepts.
 */
export interface LinkCallbacks {
  onOpenUrl: (url: string) => void
  onRefresh?: (() => Promise<unknown>) | undefined
  /** Shows the worktree that has the pull request's branch. */
  onGoToWorktree?: (() => void) | undefined
  onDetach?: (() => void) | undefined
  /** The link is being removed from the task. */
  detachPending?: boolean
  /** Deletes a link of which the task has the only copy. */
  onDeleteLink?: (() => void) | undefined
}

export interface LinkEntries {
  open: MenuEntry[]
  copy: MenuEntry[]
  remove: MenuEntry[]
}

export function linkMenuEntries(
  t: Translator,
  target: LinkTarget,
  callbacks: LinkCallbacks,
  { copyShortcut = false }: { copyShortcut?: boolean } = {},
): LinkEntries {
  const { url, identifier, headBranch, provider }: LinkFacts = target.kind === 'bound' ? target.link : target
  const { onOpenUrl, onRefresh, onGoToWorktree } = callbacks
  const address = safeLink(url)
  return {
    open: entriesOf(
      address !== undefined && {
        id: 'open-link',
        type: 'action',
        label: isProviderId(provider)
          ? t('taskDetail.action.openOnProvider', { provider: providerNames[provider] })
          : t('taskDetail.action.openLink'),
        icon: ExternalLink,
        // Passes on what `safeLink` returned, not the raw `url`.
        onSelect: () => onOpenUrl(address),
      },
      onGoToWorktree && {
        id: 'go-to-worktree',
        type: 'action',
        label: t('taskDetail.action.goToWorktree'),
        icon: GitBranch,
        onSelect: onGoToWorktree,
      },
      onRefresh && { id: 'refresh-link', type: 'refresh-link', onRefresh },
    ),
    copy: entriesOf(
      {
        id: 'copy-link',
        type: 'copy',
        label: t('common.copyLink'),
        icon: Link,
        // Copies the `url` as it is stored, so this also works for a link that can't be opened.
        text: () => url,
        ...(copyShortcut && { shortcut: 'copy' }),
      },
      identifier && {
        id: 'copy-identifier',
        type: 'copy',
        label: t('taskDetail.action.copyNumber'),
        icon: Hash,
        text: () => identifier,
      },
      headBranch && {
        id: 'copy-branch',
        type: 'copy',
        label: t('taskDetail.action.copyBranchName'),
        icon: Copy,
        text: () => headBranch,
      },
    ),
    remove: entriesOf(target.kind === 'bound' ? removeEntry(t, target.link, callbacks) : undefined),
  }
}

function removeEntry(t: Translator, link: LinkResource, callbacks: LinkCallbacks): MenuEntry | undefined {
  // While a removal is pending, the entry keeps its place but is disabled.
  const { onDetach, onDeleteLink, detachPending = false } = callbacks
  const { confirmVariant, menuLabel } = resourceRemovalTexts(t, link)
  // The variant of the texts picks the callback: a 'url' link is 'destructive' and gives
  // 'delete-link' with `onDeleteLink`, a 'pr' link is 'primary' and gives 'detach-link' with
  // `onDetach`. If the picked callback is missing there is no entry, even when the other one was
  // passed.
  const isDeleted = confirmVariant === 'destructive'
  const onSelect = isDeleted ? onDeleteLink : onDetach
  return (
    onSelect && {
      id: isDeleted ? 'delete-link' : 'detach-link',
      type: 'action',
      label: menuLabel,
      icon: isDeleted ? Trash2 : Unlink,
      disabled: detachPending,
      handsOffFocus: true,
      onSelect,
      ...(isDeleted && { variant: 'destructive' }),
    }
  )
}

/** The menu of a link that belongs to no task. */
export function linkActionSections(
  t: Translator,
  target: LinkTarget,
  callbacks: Pick<LinkCallbacks, 'onOpenUrl' | 'onGoToWorktree'>,
  copyShortcut = false,
): MenuSection[] {
  const { open, copy } = linkMenuEntries(t, target, callbacks, { copyShortcut })
  return [
    { id: 'open', items: open },
    { id: 'copy', items: copy },
  ]
}
