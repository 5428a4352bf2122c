import { createContext, use, type ReactNode } from 'react'

interface ListEdges {
  header?: ReactNode
  footer?: ReactNode
}

/**
 * What scrolls with the rows, above the first and below the last one. It comes through a context, so that the list
 * doesn't render again when it changes.
 */
export const ListEdgesContext = createContext<ListEdges>({})

export const ListHeader = () => use(ListEdgesContext).header
export const ListFooter = () => use(ListEdgesContext).footer
