import { useComposedRefs } from '@radix-ui/react-compose-refs'
import * as Toolkit from '@radix-ui/react-popover'
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../class-names.ts'
import { floatingSurface } from '../layers/anchored-layer.tsx'
import { useFocusReturn } from '../layers/focus-return.tsx'
import { layerCollisionPadding, useLayerContainer } from '../layers/layer-contexts.ts'
import { LayerSurroundings } from '../layers/layer-surroundings.tsx'
import { pointerShieldMarker, usePointerShield } from '../layers/pointer-shield.ts'
import styles from './popover.module.css'

/** <Popover><PopoverTrigger asChild><Button … /></PopoverTrigger><PopoverContent>…</PopoverContent></Popover> */
export const Popover = Toolkit.Root
export const PopoverTrigger = Toolkit.Trigger
/** Where the popover stands when that isn't its trigger. */
export const PopoverAnchor = Toolkit.Anchor
export const PopoverClose = Toolkit.Close

/**
 * A press outside closes it and presses nothing else, Escape closes it alone, and the focus goes back to where it was.
 * It closes without fading out, so that the next key already reaches the right place.
 */
export function PopoverContent({
  align = 'start',
  sideOffset = 4,
  collisionPadding = layerCollisionPadding,
  className,
  ref,
  onCloseAutoFocus,
  onInteractOutside,
  children,
  ...props
}: ComponentProps<typeof Toolkit.Content>) {
  const focusReturn = useFocusReturn()
  const shield = usePointerShield()

  return (
    <LayerSurroundings>
      <Toolkit.Portal container={useLayerContainer()}>
        <Toolkit.Content
          {...pointerShieldMarker}
          align={align}
          sideOffset={sideOffset}
          collisionPadding={collisionPadding}
          {...props}
          ref={useComposedRefs(ref, focusReturn.attach, shield.attach)}
          className={mergeClassNames(floatingSurface, styles.content, className)}
          onCloseAutoFocus={(event) => {
            onCloseAutoFocus?.(event)
            focusReturn.restore(event)
          }}
          onInteractOutside={(event) => {
            onInteractOutside?.(event)
            if (!shield.accepts(event.detail.originalEvent.target)) event.preventDefault()
          }}
        >
          {focusReturn.memory}
          {children}
        </Toolkit.Content>
      </Toolkit.Portal>
    </LayerSurroundings>
  )
}
