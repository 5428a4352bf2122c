import { useComposedRefs } from '@radix-ui/react-compose-refs'
import * as Toolkit from '@radix-ui/react-dialog'
import { X } from 'lucide-react'
import type { ComponentProps, CSSProperties } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Button } from '../primitives/button/button.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { DialogOverlay } from '../primitives/dialog/dialog.tsx'
import { useFocusReturn } from '../primitives/layers/focus-return.tsx'
import { useLayerContainer } from '../primitives/layers/layer-contexts.ts'
import { LayerSurroundings } from '../primitives/layers/layer-surroundings.tsx'
import { isOnPointerShield } from '../primitives/layers/pointer-shield.ts'
import { attachSheetGestures } from './sheet-drag.ts'
import styles from './sheet.module.css'

/**
 * A dialog at an edge of the window.
 *
 * <Sheet open={…} onOpenChange={…}>
 *   <SheetContent side="bottom" height="75dvh">
 *     <SheetGrabber label={t('common.close')} />
 *     <SheetHeader><DialogTitle>…</DialogTitle></SheetHeader>
 *     <SheetBody>…</SheetBody>
 *   </SheetContent>
 * </Sheet>
 */
export const Sheet = Toolkit.Root

export interface SheetContentProps extends ComponentProps<typeof Toolkit.Content> {
  /** At the bottom it can be dragged. */
  side?: 'bottom' | 'left' | 'right'
  /**
   * A bottom sheet's height at rest; that of its content without one. Never set it by `style`, which a drag overwrites.
   */
  height?: string
  showCloseButton?: boolean
}

export function SheetContent({
  side = 'bottom',
  height,
  showCloseButton = false,
  onInteractOutside,
  onCloseAutoFocus,
  className,
  style,
  ref,
  children,
  ...props
}: SheetContentProps) {
  const t = useTranslation()
  const focusReturn = useFocusReturn()
  return (
    <LayerSurroundings>
      <Toolkit.Portal container={useLayerContainer()}>
        <DialogOverlay />
        <Toolkit.Content
          data-slot="sheet-content"
          data-side={side}
          {...props}
          ref={useComposedRefs(ref, focusReturn.attach, side === 'bottom' ? attachSheetGestures : undefined)}
          style={{ '--sheet-height': height, ...style } as CSSProperties}
          className={mergeClassNames(styles.sheet, styles[side], className)}
          onInteractOutside={(event) => {
            onInteractOutside?.(event)
            if (isOnPointerShield(event.detail.originalEvent.target)) event.preventDefault()
          }}
          onCloseAutoFocus={(event) => {
            onCloseAutoFocus?.(event)
            focusReturn.restore(event)
          }}
        >
          {focusReturn.memory}
          {children}
          {showCloseButton ? (
            <Toolkit.Close asChild data-sheet-close="">
              <Button variant="ghost" size="sm" iconOnly aria-label={t('common.close')} className={styles.close}>
                <X />
              </Button>
            </Toolkit.Close>
          ) : (
            // A drag closes the sheet by pressing it.
            <Toolkit.Close hidden data-sheet-close="" />
          )}
        </Toolkit.Content>
      </Toolkit.Portal>
    </LayerSurroundings>
  )
}

/** The handle of a bottom sheet. Pressing it closes the sheet, for whoever can't drag. */
export const SheetGrabber = ({ label }: { label: string }) => (
  <Toolkit.Close
    data-slot="sheet-grabber"
    data-sheet-drag-region=""
    data-box-target=""
    aria-label={label}
    className={styles.grabber}
  >
    <span aria-hidden />
  </Toolkit.Close>
)

export const SheetHeader = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="sheet-header"
    data-sheet-drag-region=""
    {...props}
    className={mergeClassNames(styles.header, className)}
  />
)

/** Scrolls; from its top, a finger pulls a bottom sheet down. */
export const SheetBody = ({ className, ...props }: ComponentProps<'div'>) => (
  <div data-slot="sheet-body" {...props} className={mergeClassNames(styles.body, className)} />
)
