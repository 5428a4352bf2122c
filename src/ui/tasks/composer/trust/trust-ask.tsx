/*
 * Two popovers put the same form to the person, which trusts a list of places through
 * useTrustResourceFolders and reports success with onTrusted. TrustAskPopover is opened from
 * outside, whenever its ask is not null, and is anchored to the launch button; TrustChip keeps its
 * own open state behind a small chip. Both note in a ref how they were left, because the focus is
 * placed later, when the content closes.
 */
import { ShieldQuestion } from 'lucide-react'
import { useRef, useState, type ReactNode } from 'react'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import { useTrustResourceFolders } from '#ui/changes/trust/use-trust-resource-folders.ts'
import { ChipButton } from '#ui/components/chips/segmented-chip.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Popover, PopoverAnchor, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { joinNames } from '#ui/tasks/launch/partial-launch.ts'
import styles from './trust.module.css'
import type { UntrustedStagedLocations } from './untrusted-locations.ts'

interface TrustFormProps {
  ask: UntrustedStagedLocations
  actionLabel: string
  onTrusted: () => void
  onCancel: () => void
}

function TrustForm({ ask: { locations, names }, actionLabel, onTrusted, onCancel }: TrustFormProps) {
  const t = useTranslation()
  // Success reaches the caller through onTrusted. A failure only adds the alert, and the form
  // stays with both its buttons.
  const { trust, state } = useTrustResourceFolders(locations, onTrusted)
  return (
    <div className={styles.ask}>
      <strong>{t('taskComposer.trust.title', { names: joinNames(t, names) })}</strong>
      <p>{t('taskComposer.trust.body')}</p>
      {state === 'failed' && (
        <p role="alert" className={styles.error}>
          {t('taskComposer.trust.failed')}
        </p>
      )}
      <div className={styles.actions}>
        <Button size="sm" data-trust-cancel="" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" variant="primary" loading={state === 'trusting'} onClick={trust}>
          {actionLabel}
        </Button>
      </div>
    </div>
  )
}

interface TrustAskPopoverProps {
  /** Null while nothing is asked. */
  ask: UntrustedStagedLocations | null
  onTrusted: () => void
  onDismiss: () => void
  /** The button that launches. */
  children: ReactNode
}

/** Asks at the launch button before a task may run the code of new places. */
export function TrustAskPopover({ ask, onTrusted, onDismiss, children }: TrustAskPopoverProps) {
  const t = useTranslation()
  const control = useRef<HTMLSpanElement>(null)
  // A ref is enough, since it is set while closing and read in onCloseAutoFocus, and nothing on
  // screen depends on it.
  const goesBack = useRef(false)
  // Cancelling leads back to the launch button, and Escape sets the same flag. Other ways out,
  // such as trusting, leave the flag alone, so the focus isn't pulled back.
  const goBack = () => {
    goesBack.current = true
    onDismiss()
  }
  return (
    <Popover open={ask !== null} onOpenChange={(open) => !open && onDismiss()}>
      <PopoverAnchor asChild>
        <span ref={control}>{children}</span>
      </PopoverAnchor>
      <PopoverContent
        side="top"
        align="end"
        aria-label={ask ? t('taskComposer.trust.title', { names: joinNames(t, ask.names) }) : undefined}
        onOpenAutoFocus={(event) => {
          // The popover's own choice of a first focus would compete with the one made below.
          event.preventDefault()
          // A key that was meant for the prompt must not trust anything.
          ;(event.currentTarget as HTMLElement).querySelector<HTMLElement>('[data-trust-cancel]')?.focus()
        }}
        onEscapeKeyDown={() => (goesBack.current = true)}
        onCloseAutoFocus={(event) => {
          // Stopped in every case, so without the flag the focus is not moved from here at all.
          event.preventDefault()
          if (goesBack.current) control.current?.querySelector('button')?.focus()
          // Cleared for the next round, or a later close after trusting would still go back to the
          // button.
          goesBack.current = false
        }}
      >
        {ask && (
          <TrustForm ask={ask} actionLabel={t('taskComposer.trust.action')} onTrusted={onTrusted} onCancel={goBack} />
        )}
      </PopoverContent>
    </Popover>
  )
}

interface TrustChipProps {
  /** A repository that nobody has trusted yet. */
  target: Pick<RepoRecord, 'id' | 'name'>
  /** The chip is gone once the repository is trusted, and the focus has to go on elsewhere. */
  restoreFocus: () => void
}

export function TrustChip({ target: { id, name }, restoreFocus }: TrustChipProps) {
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Tells a close after trusting from a cancel, which both end in the same onCloseAutoFocus.
  const written = useRef(false)
  const label = t('taskComposer.trust.chipAria', { name })
  return (
    <Popover
      open={isOpen}
      onOpenChange={(open) => {
        // A success from an earlier opening must not count when this one is cancelled.
        if (open) written.current = false
        setOpen(open)
      }}
    >
      <OptionalTooltip content={label}>
        <PopoverTrigger asChild>
          <ChipButton aria-label={label} className={styles.chip}>
            <ShieldQuestion aria-hidden />
          </ChipButton>
        </PopoverTrigger>
      </OptionalTooltip>
      <PopoverContent
        aria-label={label}
        onCloseAutoFocus={(event) => {
          // After a cancel the chip is still there, so the popover may return the focus in its
          // usual way.
          if (!written.current) return
          event.preventDefault()
          restoreFocus()
        }}
      >
        <TrustForm
          ask={{ locations: [{ kind: 'repo', id }], names: [name] }}
          actionLabel={t('taskComposer.trust.trust')}
          onCancel={() => setOpen(false)}
          onTrusted={() => {
            // Has to be set by the time the content closes, as the focus handler reads it then.
            written.current = true
            setOpen(false)
          }}
        />
      </PopoverContent>
    </Popover>
  )
}
