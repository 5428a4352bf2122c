import { ArrowLeft, X } from 'lucide-react'
import type { FocusEventHandler, ReactNode, Ref } from 'react'
import { ToolbarIconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './panes.module.css'

interface PaneButtonProps {
  attach?: Ref<HTMLButtonElement> | undefined
  /** Escape closes the pane now. */
  shortcutShown: boolean
  onClose: () => void
  onFocus?: FocusEventHandler | undefined
  onBlur?: FocusEventHandler | undefined
}

export interface PaneControl extends PaneButtonProps {
  /** The pane takes the place of its list, and leads back to it. */
  narrow: boolean
  regionFocus?: { onFocus?: FocusEventHandler; onBlur?: FocusEventHandler }
}

/** Leads from a pane that covers its list back to it. */
export function PreviewBackButton({ attach, shortcutShown, onClose, onFocus, onBlur }: PaneButtonProps) {
  const t = useTranslation()
  return (
    <ToolbarIconButton
      {...(attach && { ref: attach })}
      data-preview-pane-control
      icon={ArrowLeft}
      label={t('dashboard.preview.reader.back')}
      shortcut={shortcutShown ? 'escape' : undefined}
      onClick={onClose}
      onFocus={onFocus}
      onBlur={onBlur}
    />
  )
}

export function PreviewCloseButton({ attach, shortcutShown, onClose, onFocus, onBlur }: PaneButtonProps) {
  const t = useTranslation()
  return (
    <ToolbarIconButton
      {...(attach && { ref: attach })}
      data-preview-pane-control
      icon={X}
      label={t('dashboard.preview.pane.close')}
      shortcut={shortcutShown ? 'escape' : undefined}
      onClick={onClose}
      onFocus={onFocus}
      onBlur={onBlur}
    />
  )
}

/** The controls of a pane, as the title row of its content takes them. */
export const paneTitleParts = ({
  narrow,
  regionFocus: _region,
  ...button
}: PaneControl): { leading?: ReactNode; trailing?: ReactNode } =>
  narrow ? { leading: <PreviewBackButton {...button} /> } : { trailing: <PreviewCloseButton {...button} /> }

interface PreviewPaneRegionProps {
  id: string
  /** The id of the title. */
  labelledBy: string
  control: Pick<PaneControl, 'regionFocus'>
  children: ReactNode
}

export const PreviewPaneRegion = ({ id, labelledBy, control, children }: PreviewPaneRegionProps) => (
  <section
    {...control.regionFocus}
    id={id}
    role="region"
    aria-labelledby={labelledBy}
    tabIndex={-1}
    className={styles.region}
  >
    {children}
  </section>
)
