import { createContext } from 'react'

/** Code in a link's text names nothing itself: the link says where a press leads. */
export const InsideLinkContext = createContext(false)
