import type { DockviewTheme } from 'dockview-react'
import 'dockview-react/dist/styles/dockview.css'
import type { ComponentProps } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import './dock-theme.css'
import { sashSelector } from './sash-metrics.ts'

/** For the `theme` of the layout: its colours are the page's. */
export const dockTheme: DockviewTheme = { name: 'orvane', className: 'dock-theme' }

/** `<DockRoot ref={root}><DockviewReact theme={dockTheme} … /></DockRoot>`; a layout inside a panel has its own. */
export const DockRoot = ({ className, onPointerDown, ...props }: ComponentProps<'div'>) => (
  <div
    data-slot="dock-root"
    data-dock-root=""
    {...props}
    className={mergeClassNames('dock-root', className)}
    onPointerDown={(event) => {
      // A sash is a tab stop, and a press would give it the focus of whoever is typing in a panel.
      if (event.target instanceof Element && event.target.matches(sashSelector)) event.preventDefault()
      onPointerDown?.(event)
    }}
  />
)
