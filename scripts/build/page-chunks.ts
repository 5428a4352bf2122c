import type { Plugin, Rolldown } from 'vite'

type Graph = Parameters<Rolldown.CodeSplittingNameFunction>[1]

/**
 * Every window shows its first page soon after its start, and hundreds of small files take longer than their code does. So
 * the start, what surrounds every page, and what the same pages share are one file each. Nobody loads much of another page's
 * code, and what is opened later keeps its own files.
 */
export function createPageChunks(entry: string): Rolldown.CodeSplittingNameFunction {
  let names: ReadonlyMap<string, string> | undefined
  return (moduleId, graph) => (names ??= nameFirstChunks(entry, graph)).get(moduleId) ?? null
}

/** Lets the browser load what surrounds every page while the start runs. */
export const openPagesEarly = (): Plugin => ({
  name: 'orvane:open-pages-early',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(html, { bundle = {} }) {
      const frame = Object.values(bundle).find((file) => file.type === 'chunk' && file.name === 'frame')
      // A page that shows a single component has no frame.
      if (frame?.type !== 'chunk') return []
      const scripts = [frame.fileName, ...frame.imports].map((file) => ({ rel: 'modulepreload', href: `/${file}` }))
      const styles = [...(frame.viteMetadata?.importedCss ?? [])].map((file) => ({
        rel: 'preload',
        as: 'style',
        href: `/${file}`,
      }))
      return [...scripts, ...styles]
        .filter(({ href }) => !html.includes(`"${href}"`))
        .map((link) => ({ tag: 'link', attrs: { ...link, crossorigin: true }, injectTo: 'head' }))
    },
  },
})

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
  return joinSmallFiles(names, graph)
}

/** How many characters of source a small file has at most. */
const smallFile = 60_000

/** Fetching a small file takes longer than its code does. If it needs nothing but what every window has, it goes there too. */
function joinSmallFiles(names: Map<string, string>, graph: Graph): ReadonlyMap<string, string> {
  const files = Map.groupBy(names.keys(), (id) => names.get(id)!)
  const sizeOf = (ids: readonly string[]) =>
    ids.reduce((sum, id) => sum + (graph.getModuleInfo(id)?.code?.length ?? 0), 0)
  const small = new Set(
    [...files].filter(([name, ids]) => name.includes('.') && sizeOf(ids) < smallFile).map(([, ids]) => ids),
  )
  const isInEveryWindow = (id: string) => names.get(id) === 'start' || names.get(id) === 'frame'
  const findNext = () =>
    small.values().find((ids) => {
      const needed = ids.flatMap((id) => graph.getModuleInfo(id)?.importedIds ?? [])
      return needed.every((id) => ids.includes(id) || isInEveryWindow(id))
    })
  // Each one that joins may be all that another one needs.
  for (let ids = findNext(); ids; ids = findNext()) {
    for (const id of ids) names.set(id, 'frame')
    small.delete(ids)
  }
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
