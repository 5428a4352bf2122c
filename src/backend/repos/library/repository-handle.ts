/*
 * Spares callers the path: one proxy finds the area of the provider by name, and a second binds
 * the path as the first argument of the method asked for.
 */
import type { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import type { SubProviders } from '#backend/git/providers/sub-providers.ts'

type WithPathBound<Area> = {
  [Name in keyof Area]: Area[Name] extends (path: never, ...rest: infer Rest) => infer Result
    ? (...rest: Rest) => Result
    : never
}

/** The sub-providers for one repository or worktree: `repo.branches.getBranch(name)`. */
export type RepositoryHandle = { readonly path: string } & {
  readonly [Name in keyof SubProviders]: WithPathBound<SubProviders[Name]>
}

type Operations = Record<string | symbol, ((...args: unknown[]) => unknown) | undefined>

export function bindRepository(provider: CliGitProvider, path: string): RepositoryHandle {
  // Binding happens at each access, so two reads of a method give different functions.
  const bindArea = (area: Operations) => new Proxy({}, { get: (_target, name) => area[name]?.bind(area, path) })
  return new Proxy({ path } as RepositoryHandle, {
    get: (_target, name) => {
      if (name === 'path') return path
      // Inherited names give undefined; `then` must, or awaiting a handle would call it.
      return Object.hasOwn(provider, name) ? bindArea(Reflect.get(provider, name) as Operations) : undefined
    },
  })
}
