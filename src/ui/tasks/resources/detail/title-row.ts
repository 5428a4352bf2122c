import type { ReactNode } from 'react'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'

/** The first row of a resource's header, as the pane around the resource wants it. */
export interface DetailTitleRow {
  /** The pane is labelled by the element that holds the name. */
  titleId?: string
  glyph?: ReactNode
  /** Opens from the name; without any, the name is plain text. */
  nameMenu?: readonly MenuSection[]
  /** Stands right after the name, such as what counts the resources of its kind. */
  kindAction?: ReactNode
  /** What the pane itself offers, before the glyph and after the resource's own actions. */
  leading?: ReactNode
  trailing?: ReactNode
}
