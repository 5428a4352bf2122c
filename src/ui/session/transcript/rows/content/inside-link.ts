import { createContext } from 'react'

/** True inside of a link, where code must not become another link. */
export const InsideLinkContext = createContext(false)
