/*
 * Switches between connecting a provider and picking from those connected, for one kind of item.
 * The entry rules the view: 'empty' shows the form for addresses with the tiles and no explorer,
 * 'picker' shows the tiles over a hidden explorer, and null shows the explorer alone. The footer's
 * button leads back to null.
 */
import type { ReactNode } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConnectPanel } from '#ui/providers/connect/connect-panel.tsx'
import { ProviderTiles } from '#ui/providers/connect/provider-tiles.tsx'
import type { ExplorerCandidate } from '#ui/providers/explorer/candidate.ts'
import { ProviderPanel } from './provider-panel.tsx'
import type { ResourceWriteAnnouncer } from '#ui/tasks/dialogs/list/write-announcer.ts'
import type { AddResourceTarget } from '../dialog-input.ts'
import { LinkForm } from '../pickers/link-form.tsx'
import styles from '../add-dialog.module.css'
import { ConnectFooter, ConnectPane } from './connect-pane.tsx'
import { useConnectEntry, type ProviderCategory } from './use-connect-entry.ts'

interface ProviderSectionHostProps {
  kind: ProviderCategory
  target: AddResourceTarget
  announcer: ResourceWriteAnnouncer
  /** What the task has already. */
  heldUrls: readonly string[]
  onPreview: ((candidate: ExplorerCandidate) => void) | undefined
  toolbarEnd: ReactNode
  /**
   * Takes a follow-up function, so the footer's click is wrapped below: its event would otherwise
   * arrive as `next`.
   */
  onClose: (next?: () => void) => void
}

/** Issues and pull requests, out of their providers' lists. Until one is connected, they are added by their addresses. */
export function ProviderSectionHost(props: ProviderSectionHostProps) {
  const { kind, target, announcer, onClose, ...panel } = props
  const t = useTranslation()
  // `served` follows the provider list, but `entry` stays 'empty' until the person continues.
  // Connecting a first provider thus brings up the footer and doesn't swap the view by itself.
  const { entry, deciding, served, open, leave } = useConnectEntry([kind], true)
  // Nothing is drawn before the decision, so the address form doesn't flash up for somebody who
  // has a provider.
  if (deciding) return null
  return (
    <>
      {entry && (
        <div className={styles.connecting}>
          {entry === 'empty' && <LinkForm kind={kind} target={target} announcer={announcer} />}
          <ConnectPanel subtitle={t('taskDetail.addDialog.provider.noProvider')}>
            <ConnectPane entry={entry} Tiles={ProviderTiles} />
          </ConnectPanel>
          {(entry === 'picker' || served.length > 0) && (
            <ConnectFooter entry={entry} canContinue onContinue={leave} onClose={() => onClose()} />
          )}
        </div>
      )}
      {/* What was picked is still there after another provider was connected. */}
      {entry !== 'empty' && (
        <div hidden={entry !== null} className={styles.explorer}>
          <ProviderPanel {...panel} {...receiverOf(target)} kind={kind} autoFocus onConnectAnother={open} />
        </div>
      )}
    </>
  )
}

/**
 * Turns the dialog's target into the props by which the panel knows where picks go. A task target
 * already has that shape.
 */
function receiverOf(target: AddResourceTarget) {
  if (target.mode === 'task') return target
  const { onAddLinks, onAddPendingClone, onAddWorktree } = target.collect
  return {
    mode: 'collect' as const,
    collect: onAddLinks,
    // Adds where the worktree came from, which the panel's callback doesn't pass.
    collectWorktree: (config: Parameters<typeof onAddWorktree>[0]) => onAddWorktree(config, 'provider'),
    collectPendingClone: onAddPendingClone,
  }
}
