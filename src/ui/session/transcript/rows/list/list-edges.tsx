import { createContext, use, type ReactNode } from 'react'

interface ListEdges {
  header?: ReactNode
  footer?: ReactNode
}

/** What scrolls with the rows without being one. It comes past the list, which isn't drawn anew when it changes. */
export const ListEdgesContext = createContext<ListEdges>({})

export const ListHeader = () => use(ListEdgesContext).header
export const ListFooter = () => use(ListEdgesContext).footer
