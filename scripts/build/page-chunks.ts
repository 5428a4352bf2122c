import type { Rolldown } from 'vite'

type Graph = Parameters<Rolldown.CodeSplittingNameFunction>[1]

/**
 * Every window shows its first page soon after its start, and hundreds of small files take longer than their code does. So
 * the start, what surrounds every page, and what the same pages share are one file each. Nobody loads another page's code,
 * and what is opened later keeps its own files.
 */
export function createPageChunks(entry: string): Rolldown.CodeSplittingNameFunction {
  let names: ReadonlyMap<string, string> | undefined
  return (moduleId, graph) => (names ??= nameFirstChunks(entry, graph)).get(moduleId) ?? null
}

function nameFirstChunks(entry: string, graph: Graph): ReadonlyMap<string, string> {
  const start = listStaticImports([entry], graph)
  const lazy = (id: string) => graph.getModuleInfo(id)?.dynamicallyImportedIds ?? []
  const pages = [...new Set([...start].flatMap(lazy).filter(isPage))].toSorted()
  const frame = listStaticImports([entry, ...(graph.getModuleInfo(entry)?.importedIds ?? [])].flatMap(lazy), graph)
  const users = new Map<string, string[]>()
  for (const page of pages) {
    const name = /([\w-]+)\.page\.tsx$/.exec(page)?.[1] ?? 'page'
    for (const id of listStaticImports([page], graph)) users.set(id, [...(users.get(id) ?? []), name])
  }
  const names = new Map([...users].map(([id, of]) => [id, nameShared(of)]))
  for (const id of frame) names.set(id, 'frame')
  for (const id of start) names.set(id, 'start')
  return names
}

/** The many pages of the settings count as one here, or what they share with others would lie in as many files. */
const nameShared = (pages: readonly string[]) =>
  pages.length === 1 ? pages[0]! : [...new Set(pages.map((page) => page.replace(/^settings-.*/, 'settings')))].join('.')

const isPage = (id: string) => id.endsWith('.page.tsx')

function listStaticImports(roots: readonly string[], graph: Graph): Set<string> {
  const found = new Set<string>()
  const open = [...roots]
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (found.has(id)) continue
    found.add(id)
    open.push(...(graph.getModuleInfo(id)?.importedIds ?? []))
  }
  return found
}
