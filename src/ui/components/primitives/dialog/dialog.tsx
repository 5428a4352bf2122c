/*
 * Builds modal dialogs from Radix's parts, with this program's styles, layers and focus handling
 * added. `Dialog` holds the open state; `DialogContent` portals an overlay and the panel into the
 * current layer container, and the header, title, description, warning and footer go in as its
 * children. Calls to close come back through the toolkit, where `DialogContent` can still cancel
 * those that come from outside. On opening and closing, the caller's handlers work on the same
 * events as the ones here, so their order matters.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import * as Toolkit from '@radix-ui/react-dialog'
import { TriangleAlert, X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Button } from '../button/button.tsx'
import { mergeClassNames } from '../class-names.ts'
import { iconClass, type IconComponent } from '../icons/icon-class.ts'
import { useFocusReturn } from '../layers/focus-return.tsx'
import { overCovers } from '../layers/cover-marks.ts'
import { useLayerContainer } from '../layers/layer-contexts.ts'
import { LayerSurroundings } from '../layers/layer-surroundings.tsx'
import { isOnPointerShield } from '../layers/pointer-shield.ts'
import styles from './dialog.module.css'
import { IconTile, type IconTileTone } from './icon-tile.tsx'

/**
 * <Dialog open={…} onOpenChange={…}>
 *   <DialogContent>
 *     <DialogHeader>
 *       <DialogTitle>…</DialogTitle>
 *       <DialogDescription>…</DialogDescription>
 *     </DialogHeader>
 *     …
 *     <DialogFooter><Button …/></DialogFooter>
 *   </DialogContent>
 * </Dialog>
 */
export const Dialog = Toolkit.Root
/** Closes the dialog; give it a button with `asChild`. */
export const DialogClose = Toolkit.Close

/**
 * Everything else that the toolkit's content takes passes through, so callers can set `role`,
 * `style` or `onOpenAutoFocus` directly.
 */
export interface DialogContentProps extends ComponentProps<typeof Toolkit.Content> {
  showCloseButton?: boolean
  /** Off for dialogs that hold what somebody typed. */
  dismissOnInteractOutside?: boolean
  /** For questions that come while the window is covered, too. */
  showsOverCovers?: boolean
}

/** Holds the focus while it is open, and gives it back to where it was. */
export function DialogContent({
  showCloseButton = true,
  dismissOnInteractOutside = false,
  showsOverCovers = false,
  onInteractOutside,
  onCloseAutoFocus,
  className,
  ref,
  children,
  ...props
}: DialogContentProps) {
  const t = useTranslation()
  // `attach` receives the panel's element, `memory` is rendered inside the panel, and `restore`
  // gets the closing event; all three must come from this one call.
  const focusReturn = useFocusReturn()
  // Either false or a set of props. Spreading false adds nothing, and the overlay and the panel
  // get the same value so that they stay together.
  const place = showsOverCovers && overCovers
  return (
    <LayerSurroundings>
      <Toolkit.Portal container={useLayerContainer()}>
        {/* A press beside the dialog leaves the focus in it. */}
        <DialogOverlay {...place} onMouseDown={(event) => event.preventDefault()} />
        <Toolkit.Content
          {...place}
          {...props}
          ref={useComposedRefs(ref, focusReturn.attach)}
          className={mergeClassNames(styles.content, className)}
          onInteractOutside={(event) => {
            // The caller hears of it first, but can't make the dialog close: the check below still
            // applies.
            onInteractOutside?.(event)
            const isForAnotherLayer = isOnPointerShield(event.detail.originalEvent.target)
            // A prevented event keeps the dialog open. By default that holds for each press
            // outside; with `dismissOnInteractOutside` only for one on another layer's shield.
            // Escape takes another route and still closes.
            if (!dismissOnInteractOutside || isForAnotherLayer) event.preventDefault()
          }}
          onCloseAutoFocus={(event) => {
            // The caller goes first, so `restore` gets an event that may already be prevented, as
            // when `ListDialog` has chosen where the focus goes.
            onCloseAutoFocus?.(event)
            focusReturn.restore(event)
          }}
        >
          {focusReturn.memory}
          {children}
          {showCloseButton && (
            <DialogClose asChild>
              <Button variant="ghost" size="sm" iconOnly aria-label={t('common.close')} className={styles.close}>
                <X />
              </Button>
            </DialogClose>
          )}
        </Toolkit.Content>
      </Toolkit.Portal>
    </LayerSurroundings>
  )
}

/**
 * Without `scrim` only that class is left out; the overlay element is still there.
 */
export function DialogOverlay({
  scrim = true,
  className,
  ...props
}: ComponentProps<typeof Toolkit.Overlay> & { scrim?: boolean }) {
  return (
    <Toolkit.Overlay
      data-slot="dialog-overlay"
      className={mergeClassNames(styles.overlay, scrim && styles.scrim, className)}
      {...props}
    />
  )
}

export interface DialogHeaderProps extends ComponentProps<'div'> {
  icon?: IconComponent
  tone?: IconTileTone
}

/**
 * The tile appears only with an `icon`; a `tone` alone has no effect.
 */
export function DialogHeader({ icon, tone, className, children, ...props }: DialogHeaderProps) {
  return (
    <div data-slot="dialog-header" className={mergeClassNames(styles.header, className)} {...props}>
      {icon && <IconTile icon={icon} tone={tone} />}
      <div className={styles.headings}>{children}</div>
    </div>
  )
}

/**
 * The toolkit names the dialog by this title for screen readers.
 */
export function DialogTitle({ className, ...props }: ComponentProps<typeof Toolkit.Title>) {
  return <Toolkit.Title data-slot="dialog-title" className={mergeClassNames(styles.title, className)} {...props} />
}

/**
 * A dialog without one passes `aria-describedby={undefined}`, as `ListDialog` does, so that the
 * toolkit doesn't expect it.
 */
export function DialogDescription({ className, ...props }: ComponentProps<typeof Toolkit.Description>) {
  return (
    <Toolkit.Description
      data-slot="dialog-description"
      className={mergeClassNames(styles.description, className)}
      {...props}
    />
  )
}

export function DialogWarning({ className, children, ...props }: ComponentProps<'div'>) {
  return (
    <div data-slot="dialog-warning" className={mergeClassNames(styles.warning, className)} {...props}>
      <TriangleAlert aria-hidden className={iconClass()} />
      {children}
    </div>
  )
}

export function DialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dialog-footer" className={mergeClassNames(styles.footer, className)} {...props} />
}
