import { createContext } from 'react'

/**
 * Whether the person has come to the row, with the pointer or the focus. What only shows then takes more than all the rest of
 * a row, and is built then. Where no pointer hovers, and outside of long lists, it is there from the start.
 */
export const AttendedRowContext = createContext(true)
