import { createContext } from 'react'

/** The names of the repositories, by their ids. */
export const RepoNamesContext = createContext<ReadonlyMap<string, string>>(new Map())
