/*
 * Draws the row of chips for all that is staged for a new task, and draws nothing when there is
 * nothing to show. The staged resources come in as props and are only read here. A removal goes up
 * as a key built by `removalKey`, or through a callback of its own for the source session, and is
 * followed by a request to restore the focus. Repositories and clones have chip components of
 * their own, links still being resolved use a pending chip, and the rest share one plain chip.
 */
import { File, Folder, MessagesSquare, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { LaunchLink } from '#common/tasks/launch.ts'
import { baseName } from '#common/text/base-name.ts'
import { ChipLabel, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { itemRefOf } from '#ui/work/launch/launch-task.ts'
import { linkIcons } from '#ui/work/rows/resource-icons.tsx'
import { ComposerChipRow } from '#ui/work/composer/composer-card.tsx'
import type { PasteRecord } from '#ui/work/composer/paste-record.ts'
import { StagedRepoChip } from '../repo/staged-repo-chip.tsx'
import type { ChangeCause } from '../repo/use-auto-branch-pick.ts'
import type { PendingClone, RepoStrategyValue, StagedResources } from '#ui/work/composer/staged-resources.ts'
import { removalKey, type StagedRemovalKey } from '../staged/removal.ts'
import { TrustChip } from '../trust/trust-ask.tsx'
import { CloneChip } from './clone-chip.tsx'

export interface StagedResourceChipsProps {
  staged: StagedResources
  /** What the task is for. */
  prompt: string
  /** The pasted links that can't be read now. */
  unreadPastes: ReadonlySet<string>
  /**
   * `cause` is handed on unchanged from the repository chip, so the owner can tell a person's
   * choice from another kind of change.
   */
  onChangeRepo: (chipId: string, value: RepoStrategyValue, cause: ChangeCause) => void
  /**
   * Receives the whole clone with its new folder name. The chip is keyed by `cloneUrl`, which
   * stays the same, so it isn't mounted anew while the name is edited.
   */
  onChangeClone: (clone: PendingClone) => void
  onRemove: (key: StagedRemovalKey) => void
  /**
   * The source session is a single value and not a list entry, so it is removed without a key.
   */
  onRemoveSource: () => void
  /** The chip that had the focus is gone. */
  restoreFocus: () => void
}

/**
 * One shared array, so that the fallback keeps its identity from render to render while the list
 * has no data.
 */
const noRepositories: readonly RepoRecord[] = []

/** What a new task will start with, beside its prompt. */
export function StagedResourceChips(props: StagedResourceChipsProps) {
  const { staged, prompt, unreadPastes, onChangeRepo, onChangeClone, onRemove, onRemoveSource, restoreFocus } = props
  const t = useTranslation()
  const { data: repos = noRepositories } = useRepositoryList()
  const names = repoDisplayNames(repos)
  const { files, folders, links, pasteRecords, pendingClones, sourceSession, stagedUploads } = staged
  // Only the first issue link counts: if it has no identifier, a later issue isn't asked for one.
  // The result goes to every repository chip, and `?? undefined` turns a null into the value that
  // the prop accepts.
  const identifier = links.find(({ kind }) => kind === 'issue')?.identifier ?? undefined
  // A record that is still being read gets a chip only if what it owns is marked as resolving.
  // Other records being read are left out of the row.
  const searching = pasteRecords.filter(({ owns, state }) => state === 'reading' && owns?.kind === 'resolving')
  // Every list drawn below has to be named here, or the row would vanish when that list is the
  // only one with entries. It holds `searching` and not `pasteRecords`, so a record without a chip
  // can't leave an empty row behind.
  const lists = [staged.repos, files, folders, links, pendingClones, stagedUploads, searching]
  if (!sourceSession && lists.every(({ length }) => length === 0)) return null

  // Builds the click handler for one key. The removal comes first because the button that had the
  // focus goes away with its chip; only then is the focus put elsewhere.
  const remove = (key: StagedRemovalKey) => () => {
    onRemove(key)
    restoreFocus()
  }
  return (
    <ComposerChipRow>
      {staged.repos.map(({ id, config }) => {
        // Until the list is loaded, or if it doesn't hold this repository, the name is taken from
        // the path.
        const name = names.get(config.repoId) ?? baseName(config.repoPath)
        // True only for a repository that the list holds and marks as not trusted, so no trust
        // mark flashes up while the list is loading.
        const isUntrusted = repos.some((repo) => repo.id === config.repoId && !repo.trusted)
        return (
          <StagedRepoChip
            key={id}
            config={config}
            name={name}
            prompt={prompt}
            identifier={identifier}
            onChange={(value, cause) => onChangeRepo(id, value, cause)}
            onRemove={remove(removalKey('repo', id))}
            mark={isUntrusted && <TrustChip target={{ id: config.repoId, name }} restoreFocus={restoreFocus} />}
          />
        )
      })}
      {pendingClones.map((clone) => (
        <CloneChip
          key={clone.cloneUrl}
          clone={clone}
          onChangeFolder={(folderName) => onChangeClone({ ...clone, folderName })}
          onRemove={remove(removalKey('clone', clone.cloneUrl))}
        />
      ))}
      {searching.map((record) => (
        <PendingPasteChip
          key={record.id}
          record={record}
          isUnread={unreadPastes.has(record.id)}
          onRemove={remove(removalKey('link', record.paste.link.url))}
        />
      ))}
      {folders.map(({ resourceId, name, path }) => (
        <StagedChip
          key={resourceId}
          icon={Folder}
          name={name}
          tip={path}
          onRemove={remove(removalKey('folder', resourceId))}
        />
      ))}
      {links.map((link) => (
        <StagedChip
          key={link.url}
          icon={linkIcons[link.kind ?? 'url']}
          name={nameOfLink(link)}
          tip={link.url}
          onRemove={remove(removalKey('link', link.url))}
        />
      ))}
      {files.map(({ resourceId, name, path }) => (
        <StagedChip
          key={resourceId}
          icon={File}
          name={name}
          tip={path}
          onRemove={remove(removalKey('file', resourceId))}
        />
      ))}
      {stagedUploads.map(({ stagedPath, name }) => (
        <StagedChip key={stagedPath} icon={File} name={name} onRemove={remove(removalKey('upload', stagedPath))} />
      ))}
      {sourceSession && (
        <StagedChip
          icon={MessagesSquare}
          name={t('composer.sourceSession.label', { name: sourceSession.title })}
          tip={t('composer.sourceSession.detail', { name: sourceSession.title })}
          removeLabel={t('composer.sourceSession.remove')}
          onRemove={() => {
            // The same order as in `remove`: first the chip goes, then the focus is restored.
            onRemoveSource()
            restoreFocus()
          }}
        />
      )}
    </ComposerChipRow>
  )
}

const nameOfLink = (link: LaunchLink): string =>
  [itemRefOf(link), link.title].filter(Boolean).join(' ') || link.url.replace(/^\w+:\/\/(?:www\.)?/, '')

interface StagedChipProps {
  icon: IconComponent
  name: string
  /**
   * Left out for uploads, which have no path to show beyond their name.
   */
  tip?: ReactNode
  /**
   * Replaces the default label, which is built from the chip's name.
   */
  removeLabel?: string
  onRemove: () => void
}

/**
 * `icon` is renamed to `Icon` because JSX takes a lowercase tag for an HTML element and not for a
 * component.
 */
function StagedChip({ icon: Icon, name, tip, removeLabel, onRemove }: StagedChipProps) {
  const t = useTranslation()
  return (
    <SegmentedChip>
      <OptionalTooltip content={tip}>
        <ChipLabel>
          <Icon aria-hidden />
          {name}
        </ChipLabel>
      </OptionalTooltip>
      <ChipRemoveButton aria-label={removeLabel ?? t('taskComposer.draft.remove', { name })} onClick={onRemove} />
    </SegmentedChip>
  )
}

interface PendingPasteChipProps {
  record: PasteRecord
  /**
   * Switches the tone, the icon and the text together: a warning in place of the spinner.
   */
  isUnread: boolean
  onRemove: () => void
}

/** The repository of a link is still being looked for. */
function PendingPasteChip({ record: { paste }, isUnread, onRemove }: PendingPasteChipProps) {
  const t = useTranslation()
  // `||` and not `??`, so an empty repository name falls back to the link's name as well.
  const name = paste.repo?.repoName || nameOfLink(paste.link)
  // One text serves as both the tooltip and the accessible name of the button, which has no words
  // of its own.
  const label = t('taskComposer.pendingPaste.removeAriaLabel')
  return (
    <SegmentedChip tone={isUnread ? 'warning' : 'default'}>
      <ChipLabel>
        {isUnread ? <TriangleAlert aria-hidden /> : <Spinner size="sm" />}
        {t(isUnread ? 'taskComposer.pendingPaste.unread' : 'taskComposer.pendingPaste.resolving', { name })}
      </ChipLabel>
      <OptionalTooltip content={label}>
        <ChipRemoveButton aria-label={label} onClick={onRemove} />
      </OptionalTooltip>
    </SegmentedChip>
  )
}
