import { createContext, useContext } from 'react'

/** Whatever groups the layers of one place, such as a window inside the page. */
export const LayerHostContext = createContext<unknown>(null)

/** Where floating layers are drawn instead of the end of the body. A full-window cover sets it to an element of its own. */
export const LayerContainerContext = createContext<HTMLElement | null>(null)

/** Closes the menu around a part; null outside of one, and while it is closed. */
export const LayerCloseContext = createContext<(() => void) | null>(null)

/** What Escape does to the innermost menu around a part. A tip on one of its items leaves the key to it. */
export const MenuEscapeContext = createContext<((event: KeyboardEvent) => void) | null>(null)

/** Tells the layer around a part that its action moves the focus, so that closing the layer doesn't take it back. */
export const FocusHandOffContext = createContext<(() => void) | null>(null)

/** Where a control stands, which sizes it: alone in a form field, or at the end of a row of settings. */
export type ControlPlace = 'field' | 'row'

/** Floating layers set it to null: a search field in a menu isn't the control of the field that the menu stands in. */
export const FieldControlContext = createContext<ControlPlace | null>(null)

export const useLayerContainer = (): HTMLElement => useContext(LayerContainerContext) ?? document.body

/** How close a floating layer comes to the edge of the window, in pixels. */
export const layerCollisionPadding = 8
