import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { ConnectSection } from '#ui/providers/connect/connect-section.tsx'
import { noProviderExplorer } from '#ui/stand-ins.ts'
import type { ResourceWriteAnnouncer } from '#ui/tasks/dialogs/list/write-announcer.ts'
import type { AddResourceTarget } from '../dialog-input.ts'
import { LinkForm } from '../pickers/link-form.tsx'
import styles from '../add-dialog.module.css'
import { ConnectFooter, ConnectPane } from './connect-pane.tsx'
import type { ProviderExplorer } from './provider-explorer.ts'
import { useConnectEntry, type ProviderCategory } from './use-connect-entry.ts'

interface ProviderSectionHostProps {
  kind: ProviderCategory
  target: AddResourceTarget
  announcer: ResourceWriteAnnouncer
  onClose: (next?: () => void) => void
}

/** Issues and pull requests, out of their providers' lists or by their addresses. */
export const ProviderSectionHost = (props: ProviderSectionHostProps) =>
  noProviderExplorer ? <ExplorerSection {...props} explorer={noProviderExplorer} /> : <AddressSection {...props} />

const AddressSection = ({ kind, target, announcer }: ProviderSectionHostProps) => (
  <div className={styles.addressSection}>
    <LinkForm kind={kind} target={target} announcer={announcer} />
    <ConnectSection />
  </div>
)

function ExplorerSection(props: ProviderSectionHostProps & { explorer: ProviderExplorer }) {
  const { kind, target, onClose, explorer } = props
  const { ProviderPanel, ProviderTiles } = explorer
  const showTask = useShowTask()
  const { entry, deciding, served, leave } = useConnectEntry([kind], true)
  if (deciding) return null
  if (entry) {
    return (
      <>
        <ConnectPane entry={entry} Tiles={ProviderTiles} />
        <ConnectFooter entry={entry} canContinue={served.length > 0} onContinue={leave} onClose={() => onClose()} />
      </>
    )
  }
  const common = { kind, autoFocus: true, onOpenTask: (taskId: string) => onClose(() => showTask({ taskId })) }
  if (target.mode === 'task') return <ProviderPanel {...common} mode="task" taskId={target.taskId} />
  const { onAddLinks, onAddWorktree, onAddPendingClone } = target.collect
  return (
    <ProviderPanel
      {...common}
      mode="collect"
      collect={onAddLinks}
      collectWorktree={onAddWorktree}
      collectPendingClone={onAddPendingClone}
    />
  )
}
