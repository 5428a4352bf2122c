/*
 * Renders a toolbar with an empty title and a loading status, so a panel already has its frame and
 * its way out. It keeps no state: both buttons just call back to whoever rendered it.
 */
import { X } from 'lucide-react'
import { ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { PaneToolbar } from '#ui/components/primitives/toolbar/pane-toolbar.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PreviewBackButton } from '#ui/tasks/panes/pane-controls.tsx'
import styles from './preview.module.css'

interface PreviewPanelLoadingProps {
  /** The panel takes the place of the list. */
  compact: boolean
  /**
   * Called by the X button, which is there whether the panel is compact or not.
   */
  onClose: () => void
  /**
   * Can only be called in compact mode, since the back button isn't rendered otherwise.
   */
  onBack: () => void
}

/** Holds the place of a panel until it is known what it shows. */
export function PreviewPanelLoading({ compact, onClose, onBack }: PreviewPanelLoadingProps) {
  const t = useTranslation()
  return (
    <>
      <PaneToolbar aria-label={t('common.loading')} className={styles.header}>
        {compact && <PreviewBackButton shortcutShown={false} onClose={onBack} />}
        <span className={styles.title} />
        <ToolbarIconButton icon={X} label={t('dashboard.preview.close')} onClick={onClose} />
      </PaneToolbar>
      <LoadingStatus label={t('common.loading')} />
    </>
  )
}
