import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads'

/** Locks belong to the process, so its worker threads get the list too: each as it is when the thread starts. */
const ownFilesKey = 'orvane:own-files'

/** The real paths of the databases, locks and keys that no path from outside may lead to. Some may not exist. */
export const listOwnFiles = (): readonly string[] => (getEnvironmentData(ownFilesKey) as string[] | undefined) ?? []

/** Adds files to the list; the folders that they lie in must exist. Answers a function that takes them off again. */
export function protectOwnFiles(paths: readonly string[]): () => void {
  const added = paths.map((path) => join(realpathSync.native(dirname(path)), basename(path)))
  setEnvironmentData(ownFilesKey, [...listOwnFiles(), ...added])
  return () => {
    const left = [...listOwnFiles()]
    for (const path of added.splice(0)) left.splice(left.indexOf(path), 1)
    setEnvironmentData(ownFilesKey, left)
  }
}
