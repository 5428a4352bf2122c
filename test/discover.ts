import { readdirSync } from 'node:fs'

export interface Discovered {
  name: string
  /** Answers what the file exports by default. */
  load: <T>() => Promise<T>
}

/** Finds the files with this ending that lie beside the module, or those among them that are named. */
export function discover(moduleUrl: string, ending: string, names: string[] = []): Discovered[] {
  const folder = new URL('./', moduleUrl)
  const found = readdirSync(folder)
    .filter((file) => file.endsWith(ending))
    .map((file) => file.slice(0, -ending.length))
  const unknown = names.find((name) => !found.includes(name))
  if (unknown) throw new Error(`There is no ${unknown}${ending}. There are: ${found.join(', ')}.`)
  return (names.length > 0 ? names : found.toSorted()).map((name) => ({
    name,
    load: async <T>() => {
      const module = (await import(new URL(name + ending, folder).href)) as { default: T }
      return module.default
    },
  }))
}
