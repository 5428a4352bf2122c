import { useCallback, useRef, type ReactNode } from 'react'
import { useFocusReturn } from '../primitives/layers/focus-return.tsx'
import { FocusHandOffContext, MenuEscapeContext } from '../primitives/layers/layer-contexts.ts'
import { useMenu } from './menu-root.tsx'

/** Gives the focus back when a menu closes, unless the chosen item has taken it elsewhere. */
export function useMenuFocus() {
  const { requestOpen } = useMenu()
  const escape = useCallback(() => requestOpen(false), [requestOpen])
  const focusReturn = useFocusReturn()
  const isHandedOff = useRef(false)
  const handOff = useCallback(() => {
    isHandedOff.current = true
  }, [])
  return {
    attach: focusReturn.attach,
    restore(event: Event) {
      if (isHandedOff.current) {
        event.preventDefault()
        focusReturn.handOn()
      }
      isHandedOff.current = false
      focusReturn.restore(event)
    },
    /** Stands around what the content holds. */
    provide: (children: ReactNode) => (
      <FocusHandOffContext value={handOff}>
        <MenuEscapeContext value={escape}>
          {focusReturn.memory}
          {children}
        </MenuEscapeContext>
      </FocusHandOffContext>
    ),
  }
}
