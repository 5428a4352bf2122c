export interface NamedRepository {
  id: string
  /** The plain name, after its remote or its folder. */
  name: string
  path: string
  /** Given by the user. */
  customName?: string | null
  /** Further names by which agents may call it. */
  aliases: readonly string[]
}

/**
 * The name under which each repository is shown, by its id: the user's own, else the plain one, else as much of the end
 * of its path as tells it from others of the same name.
 */
export function repoDisplayNames(repositories: readonly NamedRepository[]): Map<string, string> {
  const names = new Map<string, string>()
  const unnamed: NamedRepository[] = []
  for (const repository of repositories) {
    const customName = repository.customName?.trim()
    if (customName) names.set(repository.id, customName)
    else unnamed.push(repository)
  }
  for (const [name, namesakes] of Map.groupBy(unnamed, (repository) => repository.name)) {
    if (namesakes.length === 1) names.set(namesakes[0]!.id, name)
    else for (const [id, ending] of distinctPathEndings(namesakes)) names.set(id, ending)
  }
  return names
}

function distinctPathEndings(namesakes: readonly NamedRepository[]): Map<string, string> {
  const paths = namesakes.map(({ id, path }) => ({ id, path, segments: path.split(/[\\/]/).filter(Boolean) }))
  const endings = new Map<string, string>()
  const longest = Math.max(...paths.map(({ segments }) => segments.length))
  for (let length = 1; length <= longest && endings.size < paths.length; length++) {
    const sameEnding = Map.groupBy(paths, ({ segments }) => segments.slice(-length).join('/'))
    for (const [ending, members] of sameEnding) {
      const [{ id }] = members as [(typeof paths)[number]]
      if (members.length === 1 && !endings.has(id)) endings.set(id, ending)
    }
  }
  for (const { id, path } of paths) if (!endings.has(id)) endings.set(id, path)
  return endings
}

export interface AliasCollision {
  /** The name as it was offered. */
  alias: string
  /** The repository that already answers to it. */
  repoName: string
}

/** The first of the offered aliases that already means another repository or a folder. */
export function findAliasCollision(
  repositories: readonly NamedRepository[],
  id: string,
  aliases: readonly string[],
  folders: readonly { name: string }[] = [],
): AliasCollision | null {
  const displayNames = repoDisplayNames(repositories)
  const ownAliases = new Set(repositories.find((repository) => repository.id === id)?.aliases.map(comparable))
  const taken = [
    ...repositories
      .filter((repository) => repository.id !== id)
      .map((repository) => {
        const repoName = displayNames.get(repository.id)!
        return { repoName, names: [repoName, repository.path, ...repository.aliases] }
      }),
    ...folders.map(({ name }) => ({ repoName: name, names: [name] })),
  ].map(({ repoName, names }) => ({ repoName, names: new Set(names.map(comparable)) }))

  for (const alias of aliases) {
    const wanted = comparable(alias)
    if (wanted === '' || ownAliases.has(wanted)) continue
    const owner = taken.find(({ names }) => names.has(wanted))
    if (owner) return { alias, repoName: owner.repoName }
  }
  return null
}

const comparable = (name: string) => name.trim().toLowerCase()
