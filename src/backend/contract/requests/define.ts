import { firstArgumentBody, listBody } from './forms.ts'
import type { RequestDeclaration, RequestGroup, RequestMethodSpec } from './method.ts'

/** Builds one group of the contract; a method without a path of its own gets one under the group's prefix. */
export function defineRequestGroup<const Declarations extends Record<string, RequestDeclaration>>(
  group: string,
  declarations: Declarations,
): RequestGroup<Declarations> {
  const methods = Object.entries(declarations).map(([name, declaration]) => [
    name,
    defineRequestMethod({ ...declaration, path: declaration.path ?? `/${group}/${toKebabCase(name)}` }),
  ])
  return Object.fromEntries(methods) as RequestGroup<Declarations>
}

/** Attaches the operations of the declared form, so that code with a transport of its own can call them on the entry. */
export function defineRequestMethod(declaration: RequestDeclaration & { path: string }): RequestMethodSpec {
  const { body, query } = declaration
  if (query) return { ...declaration, ...query }
  if (declaration.get) return declaration
  if (body === 'first-arg') return { ...declaration, ...firstArgumentBody }
  return { ...declaration, ...(body ?? listBody) }
}

const toKebabCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
