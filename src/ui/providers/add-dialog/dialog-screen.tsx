import { use, useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { BackHeader } from '#ui/components/sheet/back-header.tsx'
import { DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { useEscapeWithin } from '#ui/components/primitives/layers/use-escape-within.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-dialog.module.css'
import { KindScreenContext, PhoneKindsContext } from './phone-kinds.ts'

interface AddDialogScreenProps {
  /** Without one, it is no view of its own but a part of what stands around it. */
  label: string | undefined
  onBack?: (() => void) | undefined
  backLabel?: string | undefined
  hidden?: boolean | undefined
  /** The label of the screen's heading is also the title of the dialog. */
  titleHeading?: boolean
  /** Off where Escape is to close the dialog at once. */
  escapeBack?: boolean
  children: ReactNode
}

/** One of several views that take turns in a dialog. */
export function AddDialogScreen(props: AddDialogScreenProps) {
  const { label, onBack, backLabel, hidden = false, titleHeading = false, escapeBack = true, children } = props
  const t = useTranslation()
  const section = useRef<HTMLElement>(null)
  useEscapeWithin(section, onBack && escapeBack && !hidden ? onBack : null)
  const isView = label !== undefined
  const begin = useEffectEvent(() => {
    if (isView && !hidden) section.current?.focus({ preventScroll: true })
  })
  useEffect(() => begin(), [hidden])
  const title = titleHeading ? <DialogTitle>{label}</DialogTitle> : <h2>{label}</h2>
  return (
    <section
      ref={section}
      aria-label={label}
      tabIndex={-1}
      hidden={hidden}
      className={isView ? styles.screen : styles.part}
    >
      {isView &&
        (onBack ? (
          <BackHeader ariaLabel={label} backLabel={backLabel ?? t('common.back')} onBack={onBack} title={label} />
        ) : (
          <div className={styles.title}>{title}</div>
        ))}
      {children}
    </section>
  )
}

interface AddDialogKindScreenProps {
  hidden?: boolean
  /** Goes back inside the kind, before all kinds are shown again. */
  backFirst?: (() => void) | undefined
  children: ReactNode
}

/**
 * What one kind of resources is picked from. On a phone it has the dialog to itself. The elements are the same either way:
 * what was typed or picked must outlive a window that gets narrower.
 */
export function AddDialogKindScreen({ hidden = false, backFirst, children }: AddDialogKindScreenProps) {
  const t = useTranslation()
  const phone = use(PhoneKindsContext)
  const screen = use(KindScreenContext)
  return (
    <AddDialogScreen
      label={phone?.kindLabel}
      onBack={phone?.onBackToKinds && (backFirst ?? phone.onBackToKinds)}
      backLabel={phone?.backLabel ?? t('taskDetail.addDialog.phone.backToKinds')}
      hidden={hidden || (phone !== null && screen.hidden)}
      escapeBack={false}
    >
      {phone && screen.topSlot}
      {children}
    </AddDialogScreen>
  )
}
